#include "looper/core/gyrel_savedata.h"

#include <libxml/parser.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstring>
#include <memory>

#include "basics/number_text.h"
#include "looper/core/gyrel_filenames.h"

namespace {

using XmlText = std::unique_ptr<xmlDoc, void (*)(xmlDoc*)>;

XmlText ReadXml(const std::string& text) {
  return {xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr, nullptr,
                        XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_NONET),
          xmlFreeDoc};
}

bool IsElement(const xmlNode* node, const char* name) {
  return node && node->type == XML_ELEMENT_NODE &&
         std::strcmp(reinterpret_cast<const char*>(node->name), name) == 0;
}

/// Empty when it is missing.
std::string GetAttribute(const xmlNode* node, const char* name) {
  const std::unique_ptr<xmlChar, void (*)(void*)> value(
      xmlGetNoNsProp(node, reinterpret_cast<const xmlChar*>(name)), xmlFree);
  return value ? reinterpret_cast<const char*>(value.get()) : "";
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
    if (text.size() > kMaxSize) return {};
  }
  if (count < 0) return {};
  return text;
}

std::string GetLoopText(const LoopData& loop) {
  return "<?xml version=\"1.0\"?>\n<loop version=\"1\" nbeats=\"" + std::to_string(loop.nbeats) +
         "\" pulselen=\"" + std::to_string(loop.pulselen) + "\"/>\n";
}

std::optional<LoopData> ReadLoopText(const std::string& text) {
  const XmlText xml = ReadXml(text);
  const xmlNode* const root = xml ? xmlDocGetRootElement(xml.get()) : nullptr;
  if (!IsElement(root, "loop")) return {};
  return {{.nbeats = ReadNumber<int32_t>(GetAttribute(root, "nbeats"), 0).value_or(0),
           .pulselen = ReadNumber<nframes_t>(GetAttribute(root, "pulselen")).value_or(0),
           .is_smooth = ReadNumber<int32_t>(GetAttribute(root, "version"), 1).has_value()}};
}

std::string GetSceneText(const std::vector<SceneLoop>& loops) {
  std::string text = "<?xml version=\"1.0\"?>\n<scene";
  if (loops.empty()) return text + "/>\n";
  text += ">\n";
  for (const SceneLoop& loop : loops) {
    text += "  <loop loopid=\"" + std::to_string(*loop.loopid) + "\" hash=\"" + loop.hash +
            "\" volume=\"" + NumberText(loop.volume, 5) + "\"/>\n";
  }
  return text + "</scene>\n";
}

std::optional<std::vector<SceneLoop>> ReadSceneText(const std::string& text,
                                                    const std::string& filename) {
  const XmlText xml = ReadXml(text);
  const xmlNode* const root = xml ? xmlDocGetRootElement(xml.get()) : nullptr;
  if (!root) {
    std::printf("DISK: ERROR: Scene data '%s' invalid or missing!\n", filename.c_str());
    return {};
  }
  if (!IsElement(root, "scene")) {
    std::printf("DISK: ERROR: Scene data '%s' bad format!\n", filename.c_str());
    return {};
  }
  std::vector<SceneLoop> loops;
  for (const xmlNode* node = root->children; node; node = node->next) {
    if (!IsElement(node, "loop")) continue;
    loops.push_back({ReadNumber<int32_t>(GetAttribute(node, "loopid")), GetAttribute(node, "hash"),
                     ReadNumber<float>(GetAttribute(node, "volume"), 0).value_or(1)});
  }
  return loops;
}
