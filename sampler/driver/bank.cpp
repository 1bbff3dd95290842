/*
 * Writes the patches to a bank, an XML document with the root "beef", and reads such a bank back
 * in place of the patches there were. Tables give each element its name, writer and reader, and
 * `each_element` walks them in one order for both directions. Writing builds the whole document in
 * memory before `save` replaces the file. Reading checks the document first, then makes a patch
 * for each "patch" element, collects its texts, applies the settings and asks for the sample last.
 */
#include "sampler/driver/bank.h"

#include <fcntl.h>
#include <glib.h>
#include <libxml/chvalid.h>
#include <libxml/parser.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <climits>
#include <cstdio>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>

#include "basics/number_text.h"
#include "basics/safe_file.h"
#include "sampler/engine/patch.h"

namespace {

using Document = std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)>;

// ---- Values as text

const xmlChar* xml(const std::string& text) {
  // Valid only as long as `text`: a temporary argument lasts until the end of the caller's full
  // expression.
  return reinterpret_cast<const xmlChar*>(text.c_str());
}

/// Converted by GLib, or nothing when that text can't be.
std::optional<std::string> convert(const std::string& text, const char* to, const char* from) {
  const std::unique_ptr<char, decltype(&g_free)> result(
      g_convert(text.data(), text.size(), to, from, nullptr, nullptr, nullptr), g_free);
  if (!result) return {};
  return result.get();
}

/// What XML can hold. The bytes of a path that isn't UTF-8 become the characters of those numbers.
std::string to_xml(const std::string& text) {
  if (!g_utf8_validate(text.data(), text.size(), nullptr)) {
    return to_xml(*convert(text, "UTF-8", "ISO-8859-1"));
  }
  std::string legal;
  for (const char* at = text.c_str(); *at;) {
    const char* const next = g_utf8_next_char(at);
    // Control characters such as 0x01 are dropped: XML forbids them, and the bank couldn't be
    // parsed again.
    if (xmlIsCharQ(g_utf8_get_char(at))) legal.append(at, next);
    at = next;
  }
  return legal;
}

struct Text {
  static std::string write(const std::string& value) { return to_xml(value); }
  static std::optional<std::string> read(const std::string& text) { return text; }
};

/// What a text begins with; 0 when that is no number, and nothing without a text.
template <typename Number>
std::optional<Number> read_number(std::string text) {
  std::replace(text.begin(), text.end(), ',', '.');  // older banks have the user's decimal sign
  const char* at = text.c_str();
  while (g_ascii_isspace(*at)) ++at;
  if (*at == '+') ++at;
  Number value = 0;
  // "+2,5 dB" gives 2.5, or 2 for an int; "abc" leaves the 0; 99999999999 is out of range for an
  // int and gives nothing.
  const std::errc error = std::from_chars(at, text.c_str() + text.size(), value).ec;
  if (text.empty() || error == std::errc::result_out_of_range) return {};
  return value;
}

struct Integer {
  static std::string write(int value) { return std::to_string(value); }
  static std::optional<int> read(const std::string& text) { return read_number<int>(text); }
};

struct Real {
  static std::string write(float value) { return NumberText(value, 6); }
  static std::optional<float> read(const std::string& text) { return read_number<float>(text); }
};

struct Flag {
  static std::string write(int value) { return value ? "yes" : "no"; }
  // Anything but "yes" is off, even an empty text, so a flag that is present gets set either way.
  static std::optional<int> read(const std::string& text) { return text == "yes"; }
};

struct Shape {
  // The index is the number that the patch keeps, so the order matters.
  static constexpr std::array<const char*, 4> names = {"sine", "triangle", "saw", "square"};
  // A number outside the list is written as "sine".
  static std::string write(int value) { return names[value >= 0 && value < 4 ? value : 0]; }
  static std::optional<int> read(const std::string& text) {
    const auto name = std::find(names.begin(), names.end(), text);
    if (name == names.end()) return {};
    return static_cast<int>(name - names.begin());
  }
};

// ---- Elements of a patch

/// `type` is the parameter, for those that each of them has. What belongs to the sample is read by
/// `read_sample` and has no `read`.
struct Element {
  const char* name;
  std::string (*write)(int id, int type);
  void (*read)(int id, int type, const std::string& text);
};

template <typename Format, auto get, auto set>
constexpr Element setting(const char* name) {
  // The accessors are template arguments, so these lambdas capture nothing and turn into the plain
  // pointers of Element.
  return {name, [](int id, int) { return Format::write(get(id)); },
          [](int id, int, const std::string& text) {
            // A text that can't be read leaves the patch as it is.
            if (const auto value = Format::read(text)) set(id, *value);
          }};
}

template <typename Format, typename Value, int (*get)(int, int, Value*),
          int (*set)(int, int, Value)>
constexpr Element param_setting(const char* name) {
  return {name,
          [](int id, int type) {
            Value value{};
            get(id, type, &value);
            return Format::write(value);
          },
          [](int id, int type, const std::string& text) {
            if (const auto value = Format::read(text)) set(id, type, *value);
          }};
}

template <int PatchPoints::*which>
constexpr Element point(const char* name) {
  return {name,
          [](int id, int) {
            // Not used here; `write_patch` stores the rate once for the whole patch.
            int rate = 0;
            return Integer::write(patch_get_points(id, &rate).*which);
          },
          nullptr};
}

// In the order of the file. Older programs need the sample before its points, and the loop last.
constexpr Element settings[] = {
    setting<Text, patch_get_name, patch_set_name>("name"),
    {"file", [](int id, int) { return to_xml(patch_get_sample_name(id)); }, nullptr},
    setting<Integer, patch_get_channel, patch_set_channel>("channel"),
    setting<Integer, patch_get_note, patch_set_note>("note"),
    setting<Real, patch_get_volume, patch_set_volume>("volume"),
    setting<Real, patch_get_panning, patch_set_panning>("pan"),
    setting<Integer, patch_get_play_mode, patch_set_play_mode>("play_mode"),
    setting<Integer, patch_get_cut, patch_set_cut>("cut"),
    setting<Integer, patch_get_cut_by, patch_set_cut_by>("cut_by"),
    setting<Integer, patch_get_range, patch_set_range>("range"),
    setting<Integer, patch_get_lower_note, patch_set_lower_note>("lower_note"),
    setting<Integer, patch_get_upper_note, patch_set_upper_note>("upper_note"),
    point<&PatchPoints::sample_start>("sample_start"),
    point<&PatchPoints::sample_stop>("sample_stop"),
    point<&PatchPoints::loop_start>("loop_start"),
    point<&PatchPoints::loop_stop>("loop_stop"),
    setting<Real, patch_get_cutoff, patch_set_cutoff>("cutoff"),
    setting<Real, patch_get_resonance, patch_set_resonance>("resonance"),
    setting<Real, patch_get_pitch, patch_set_pitch>("pitch"),
    setting<Integer, patch_get_pitch_steps, patch_set_pitch_steps>("pitch_steps"),
    setting<Flag, patch_get_portamento, patch_set_portamento>("portamento"),
    setting<Real, patch_get_portamento_time, patch_set_portamento_time>("portamento_time"),
    setting<Flag, patch_get_monophonic, patch_set_monophonic>("monophonic"),
    setting<Flag, patch_get_legato, patch_set_legato>("legato"),
};

// The index is the `type` for the patch functions, so these must follow the order of the patch's
// parameters. Joined with the table below they give names such as "cutoff_env_on".
constexpr const char* params[PATCH_PARAM_COUNT] = {"volume_", "panning_", "cutoff_", "resonance_",
                                                   "pitch_"};
constexpr Element param_settings[] = {
    param_setting<Real, float, patch_get_env_attack, patch_set_env_attack>("a"),
    param_setting<Flag, int, patch_get_env_on, patch_set_env_on>("env_on"),
    param_setting<Real, float, patch_get_env_amt, patch_set_env_amt>("amt"),
    param_setting<Real, float, patch_get_env_decay, patch_set_env_decay>("d"),
    param_setting<Real, float, patch_get_env_sustain, patch_set_env_sustain>("s"),
    param_setting<Real, float, patch_get_env_release, patch_set_env_release>("r"),
    param_setting<Real, float, patch_get_env_delay, patch_set_env_delay>("delay"),
    param_setting<Real, float, patch_get_env_hold, patch_set_env_hold>("hold"),
    param_setting<Real, float, patch_get_lfo_amt, patch_set_lfo_amt>("lfo_amt"),
    param_setting<Flag, int, patch_get_lfo_on, patch_set_lfo_on>("lfo_on"),
    param_setting<Real, float, patch_get_vel_amount, patch_set_vel_amount>("vel_amt"),
    param_setting<Real, float, patch_get_lfo_attack, patch_set_lfo_attack>("lfo_a"),
    param_setting<Real, float, patch_get_lfo_delay, patch_set_lfo_delay>("lfo_delay"),
    param_setting<Real, float, patch_get_lfo_beats, patch_set_lfo_beats>("lfo_beats"),
    param_setting<Real, float, patch_get_lfo_freq, patch_set_lfo_freq>("lfo_freq"),
    param_setting<Flag, int, patch_get_lfo_global, patch_set_lfo_global>("lfo_global"),
    param_setting<Flag, int, patch_get_lfo_sync, patch_set_lfo_sync>("lfo_sync"),
    param_setting<Flag, int, patch_get_lfo_positive, patch_set_lfo_positive>("lfo_positive"),
    param_setting<Shape, int, patch_get_lfo_shape, patch_set_lfo_shape>("lfo_shape"),
};

/// Calls work(name, element, type) for all elements of a patch, in the file's order.
template <typename Work>
void each_element(Work work) {
  for (const Element& element : settings) work(element.name, element, 0);
  for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
    for (const Element& element : param_settings) {
      const std::string name = std::string(params[type]) + element.name;
      // The volume is the only parameter without this element; one found in a bank is ignored.
      if (name != "volume_amt") work(name, element, type);
    }
  }
}

// ---- The file

/// The rate that the points belong to. It stands behind the patches, and in each one whose sample
/// wasn't loaded at that rate. It is an instruction, which programs that don't know it skip; older
/// banks have none.
constexpr const char* RATE = "samplerate";

// The node belongs to no tree yet; the caller has to link it into one, which then frees it.
xmlNode* new_rate(int rate) { return xmlNewPI(xml(RATE), xml(std::to_string(rate))); }

int read_rate(const xmlNode* node, int otherwise) {
  int rate = 0;
  for (; node; node = node->next) {
    if (node->type == XML_PI_NODE && node->content && xmlStrEqual(node->name, xml(RATE))) {
      // The last one counts, and one without a readable number resets the rate to 0, which leads
      // to `otherwise`.
      rate = Integer::read(reinterpret_cast<const char*>(node->content)).value_or(0);
    }
  }
  return rate > 0 ? rate : otherwise;
}

void write_patch(xmlNode* root, int id) {
  xmlNode* const patch = xmlNewChild(root, nullptr, xml("patch"), nullptr);
  each_element([&](const std::string& name, const Element& element, int type) {
    const std::string text = element.write(id, type);
    // xmlNewTextChild escapes characters such as & in the text, which xmlNewChild would take for
    // the start of an entity. A patch without a sample gets no "file", and `read_sample` then
    // loads nothing.
    if (name != "file" || !text.empty()) xmlNewTextChild(patch, nullptr, xml(name), xml(text));
  });
  int rate = 0;
  patch_get_points(id, &rate);
  // If the points were counted at 44100 and the engine now runs at 96000, the patch needs its own
  // rate; otherwise the one behind the patches holds for it.
  if (rate != patch_get_samplerate()) xmlAddChild(patch, new_rate(rate));
}

using Texts = std::map<std::string, std::string>;

/// Entities that the file declares itself are left out: they could be endless.
Texts read_texts(const xmlNode* patch) {
  Texts texts;
  for (const xmlNode* node = patch->children; node; node = node->next) {
    if (node->type != XML_ELEMENT_NODE) continue;
    std::string& text = texts[reinterpret_cast<const char*>(node->name)];
    // Of elements with the same name the last one counts; without this their texts would be
    // joined.
    text.clear();
    for (const xmlNode* part = node->children; part; part = part->next) {
      if (part->type != XML_TEXT_NODE && part->type != XML_CDATA_SECTION_NODE) continue;
      text += reinterpret_cast<const char*>(part->content);
    }
  }
  return texts;
}

void read_settings(int id, const Texts& texts) {
  // Goes by the tables, not by the file: the order of the elements in the bank doesn't matter,
  // unknown ones are ignored, and missing ones leave the new patch's own values.
  each_element([&](const std::string& name, const Element& element, int type) {
    const auto text = texts.find(name);
    if (text != texts.end() && element.read) element.read(id, type, text->second);
  });
}

/// The text itself, or else the bytes that it may stand for.
std::string find_file(const std::string& text) {
  // The second try undoes `to_xml`: the bytes c3 a9 become the single byte e9. A text with
  // characters beyond ISO-8859-1 has no such second form.
  for (const auto& path : {std::optional(text), convert(text, "ISO-8859-1", "UTF-8")}) {
    std::error_code ignored;
    if (path && std::filesystem::is_regular_file(*path, ignored)) return *path;
  }
  return text;
}

/// The file, and what is played of it; all of it where the bank says nothing.
void read_sample(int id, const Texts& texts, int rate) {
  const auto file = texts.find("file");
  if (file == texts.end() || file->second.empty()) return;
  // A missing, empty or overflowing text gives `otherwise`; one that is no number gives 0.
  const auto point = [&texts](const char* name, int otherwise) {
    const auto text = texts.find(name);
    return text == texts.end() ? otherwise : Integer::read(text->second).value_or(otherwise);
  };
  const int start = point("sample_start", 0), stop = point("sample_stop", INT_MAX);
  // A stop before the start, say 100 with a start of 500, counts as none, and the sample is played
  // to its end.
  const PatchPoints points = {start, stop < start ? INT_MAX : stop, point("loop_start", 0),
                              point("loop_stop", INT_MAX)};
  patch_sample_load_later(id, find_file(file->second), points, rate);
}

Document parse(const std::string& path, int options = 0) {
  std::error_code ignored;  // A pipe might never end.
  const bool is_file = std::filesystem::is_regular_file(path, ignored);
  const int file = is_file ? open(path.c_str(), O_RDONLY | O_CLOEXEC) : -1;
  // Null for a file that can't be opened, as for one that can't be parsed. XML_PARSE_NONET keeps
  // libxml2 from fetching anything over the network.
  Document document(
      file < 0 ? nullptr : xmlReadFd(file, nullptr, nullptr, XML_PARSE_NONET | options),
      xmlFreeDoc);
  // xmlReadFd leaves the descriptor open.
  if (file >= 0) close(file);
  return document;
}

bool is_beef(const xmlNode* root) { return root && xmlStrEqual(root->name, xml("beef")); }

/// Such as a recording, which lies beside its bank, one wrong click away.
bool holds_something_else(const std::string& path) {
  std::error_code ignored;
  // A file that can't be read or parsed counts as something else, so a damaged bank isn't
  // overwritten either. An empty file or a bank may be replaced.
  return std::filesystem::is_regular_file(path, ignored) &&
         !std::filesystem::is_empty(path, ignored) && !beef_is_bank(path);
}

std::error_code save(const std::string& path, const xmlChar* text, int size) {
  if (!text) return std::make_error_code(std::errc::not_enough_memory);
  if (holds_something_else(path)) return std::make_error_code(std::errc::file_exists);
  return ReplaceFile(path, {reinterpret_cast<const char*>(text), static_cast<size_t>(size)});
}

int refuse(const std::string& reason) {
  std::fprintf(stderr, "beef_read: %s\n", reason.c_str());
  return -1;
}

}  // namespace

bool beef_is_bank(const std::string& path) {
  // Not being a bank is an ordinary answer here, so libxml2 is kept from printing its messages;
  // `beef_read` lets them through.
  const Document document = parse(path, XML_PARSE_NOERROR | XML_PARSE_NOWARNING);
  return document && is_beef(xmlDocGetRootElement(document.get()));
}

// Returns the size of the bank in bytes, or -1 after a message.
int beef_write(const std::string& path) {
  const Document document(xmlNewDoc(xml("1.0")), xmlFreeDoc);
  xmlNode* const root = xmlNewNode(nullptr, xml("beef"));
  xmlDocSetRootElement(document.get(), root);
  for (const int id : patch_dump()) write_patch(root, id);
  // Becomes a sibling of the root, on the top level, where `beef_read` looks for it. The root has
  // to be in the document by then.
  xmlAddNextSibling(root, new_rate(patch_get_samplerate()));

  xmlChar* text = nullptr;
  int size = 0;
  xmlDocDumpFormatMemory(document.get(), &text, &size, 1);
  // The dump hands its buffer over, to be freed with xmlFree on both ways out.
  const std::unique_ptr<xmlChar, void (*)(void*)> owner(text, xmlFree);
  const std::error_code error = save(path, text, size);
  if (!error) return size;
  std::fprintf(stderr, "beef_write: %s: %s\n", path.c_str(), error.message().c_str());
  return -1;
}

// The checks all come before the patches are destroyed, so a file that is refused leaves them as
// they were. Returns 0 for a bank that was read and -1 for one refused.
int beef_read(const std::string& path) {
  const Document document = parse(path);
  if (!document) return refuse("Failed to parse " + path);
  const xmlNode* const root = xmlDocGetRootElement(document.get());
  if (!root) return refuse(path + " is empty");
  if (!is_beef(root)) return refuse(path + " is not a valid 'beef' file");

  // A bank without a rate is taken to be at the engine's present one.
  const int rate = read_rate(document->children, patch_get_samplerate());
  patch_destroy_all();
  for (const xmlNode* node = root->children; node; node = node->next) {
    if (node->type != XML_ELEMENT_NODE || !xmlStrEqual(node->name, xml("patch"))) continue;
    const int id = patch_create("Loading...");
    // No more patches can be made: the rest of the bank is left out, and the result is still 0.
    if (id < 0) break;
    const Texts texts = read_texts(node);
    read_settings(id, texts);
    // The patch's own rate wins over the bank's: with 44100 behind the patches and 96000 in this
    // one, its points count at 96000.
    read_sample(id, texts, read_rate(node->children, rate));
  }
  return 0;
}
