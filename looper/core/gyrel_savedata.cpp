/*
 * Turns loops and scenes into XML text and back, and loads such text from disk. Each reader has
 * libxml2 build a tree, copies what it needs into plain structs and frees the tree on return.
 * Loops and scenes share GetPulseText for writing and ReadLoopData for reading, so the attribute
 * names in these two must match.
 */
#include "looper/core/gyrel_savedata.h"

#include <libxml/parser.h>
#include <unistd.h>

#include <array>
#include <cstdio>

#include "basics/number_text.h"
#include "looper/core/gyrel_filenames.h"
#include "looper/core/gyrel_xml.h"

namespace {

// Null when libxml2 can't make a document of it, without a message of its own; nothing is fetched
// from the network. The cast to int holds for text from ReadSmallFile, which stops at 16 MiB.
XmlFile ReadXml(const std::string& text) {
  return XmlFile(xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr, nullptr,
                               XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_NONET));
}

/// Also for what is no number, and for a missing attribute.
template <typename Number, typename... Least>
std::optional<Number> ReadAttribute(const xmlNode& element, const char* name, Least... least) {
  return ReadNumber<Number>(GetAttribute(element, name).value_or(""), least...);
}

std::string GetPulseText(const LoopData& loop) {
  return " nbeats=\"" + std::to_string(loop.nbeats) + "\" pulselen=\"" +
         std::to_string(loop.pulselen) + "\"";
}

// GetLoopText writes a version, so its loops come back smooth; GetSceneText writes none, so a
// scene's loops come back with is_smooth false.
LoopData ReadLoopData(const xmlNode& element) {
  return {.nbeats = ReadAttribute<int32_t>(element, "nbeats", 0).value_or(0),
          .pulselen = ReadAttribute<nframes_t>(element, "pulselen").value_or(0),
          .is_smooth = ReadAttribute<int32_t>(element, "version", 1).has_value()};
}

}  // namespace

std::optional<std::string> ReadSmallFile(const std::string& path) {
  constexpr size_t kMaxSize = 1 << 24;
  const InputFile file(path);
  if (file.descriptor() < 0) return {};
  std::string text;
  std::array<char, 4096> piece;
  ssize_t count;
  while ((count = read(file.descriptor(), piece.data(), piece.size())) > 0) {
    text.append(piece.data(), count);
    // Checked after each piece, so that a file without end stops too, at most 4096 bytes past the
    // limit.
    if (text.size() > kMaxSize) return {};
  }
  // A failed read drops what came before it, so half a file doesn't pass for a whole one.
  if (count < 0) return {};
  return text;
}

std::string GetLoopText(const LoopData& loop) {
  return "<?xml version=\"1.0\"?>\n<loop version=\"1\"" + GetPulseText(loop) + "/>\n";
}

std::optional<LoopData> ReadLoopText(const std::string& text) {
  const XmlFile xml = ReadXml(text);
  const xmlNode* const root = xml ? xmlDocGetRootElement(xml.get()) : nullptr;
  if (!root || !IsElement(*root, "loop")) return {};
  return ReadLoopData(*root);
}

std::string GetSceneText(const std::vector<SceneLoop>& loops) {
  std::string text = "<?xml version=\"1.0\"?>\n<scene";
  if (loops.empty()) return text + "/>\n";
  text += ">\n";
  for (const SceneLoop& loop : loops) {
    // Each loop must have its loopid here, as an empty optional may not be dereferenced.
    text += "  <loop loopid=\"" + std::to_string(*loop.loopid) + "\" hash=\"" + loop.hash +
            "\" volume=\"" + NumberText(loop.volume, 5) + "\"" +
            (loop.data.pulselen > 0 ? GetPulseText(loop.data) : "") + "/>\n";
  }
  return text + "</scene>\n";
}

std::optional<std::vector<SceneLoop>> ReadSceneText(const std::string& text,
                                                    const std::string& filename) {
  const XmlFile xml = ReadXml(text);
  const xmlNode* const root = xml ? xmlDocGetRootElement(xml.get()) : nullptr;
  if (!root) {
    std::printf("DISK: ERROR: Scene data '%s' invalid or missing!\n", filename.c_str());
    return {};
  }
  if (!IsElement(*root, "scene")) {
    std::printf("DISK: ERROR: Scene data '%s' bad format!\n", filename.c_str());
    return {};
  }
  std::vector<SceneLoop> loops;
  for (const xmlNode* node = root->children; node; node = node->next) {
    // Line breaks and indentation are nodes too, and are passed over.
    if (!IsElement(*node, "loop")) continue;
    loops.push_back({ReadAttribute<int32_t>(*node, "loopid"),
                     GetAttribute(*node, "hash").value_or(""),
                     ReadAttribute<float>(*node, "volume", 0).value_or(1), ReadLoopData(*node)});
  }
  return loops;
}
