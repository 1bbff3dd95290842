/*
 * Finds the user's settings file, installs or replaces it when needed, and turns its XML into the
 * program's state. Parse drives everything: it settles which file to read, checks root name and
 * version, then hands each section below the root to its own function. Those write into the
 * settings, the input matrix and the screen's help lines that ConfigFile refers to. Elements take
 * effect in document order, and some depend on earlier ones: the stereo switch of FluidSynth needs
 * the audio inputs to be set up first.
 */
#include "looper/ui/gyrel_configfile.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "basics/number_text.h"
#include "basics/safe_file.h"
#include "looper/ui/gyrel_configreader.h"

namespace {

constexpr char kFileName[] = ".gyrel.rc";
/// Of the file, not of the program: with another number, every user's own settings are set aside.
constexpr char kFormatVersion[] = "0.5.5";
constexpr int kMaxTriggers = 65536;  ///< each takes memory

std::string GetSharedFile() { return GetSharedFolder() + "/" + kFileName; }

// The version must match as text, character for character. A null root or a missing attribute
// counts as a mismatch, so callers can pass the result of xmlDocGetRootElement unchecked.
bool HasVersion(const xmlNode* root) {
  return root && GetAttribute(*root, "version") == kFormatVersion;
}

/// False when it fails, which has been said. The target is whole at any moment.
bool Copy(const std::string& from, const std::string& to) {
  std::printf("INIT: Copying '%s' to '%s'.\n", from.c_str(), to.c_str());
  const auto content = ReadFile(from);
  // The source is read completely before the target is touched, so an unreadable source leaves the
  // target as it was. Such a failure is reported as a plain I/O error, whatever its cause.
  const std::error_code error =
      content ? ReplaceFile(to, *content) : std::make_error_code(std::errc::io_error);
  if (error) std::printf("INIT: Can't copy it: %s\n", error.message().c_str());
  return !error;
}

/// Answers the file to read: the shared one when the user can't have a copy.
std::string Install(const std::string& path) {
  std::printf("INIT: Can't find configuration file '%s'.\n", path.c_str());
  const std::string folder = GetUserFolder();
  // An existing folder is the normal case and passes silently. Other errors are only printed,
  // because the steps below can still fall back to the shared file.
  if (mkdir(folder.c_str(), 0700) == 0) {
    std::printf("INIT: *** Created new config folder '%s'.\n", folder.c_str());
  } else if (errno != EEXIST) {
    std::printf("INIT: Error %d creating config folder '%s'- do you have write permission there?\n",
                errno, folder.c_str());
  }

  std::puts("INIT: Checking home folder (old place).");
  const std::string old_place = GetHomeFolder() + "/" + kFileName;
  std::printf("INIT: Moving '%s' to '%s'.\n", old_place.c_str(), path.c_str());
  // Any failure of the rename, such as there being no file at the old place, leads on to the
  // shared file.
  if (std::rename(old_place.c_str(), path.c_str()) == 0) {
    std::printf("INIT: Config file migrated to '%s'.\n", path.c_str());
  } else {
    std::puts("INIT: Checking shared folder (install place).");
    if (!FileExists(GetSharedFile())) {
      std::printf(
          "INIT: Can't find our configuration file '%s' anywhere!\n"
          "Did you run 'make install'?\n",
          kFileName);
      std::exit(1);
    }
    if (!Copy(GetSharedFile(), path)) return GetSharedFile();
    std::printf("INIT: Config file installed @ '%s'.\n", path.c_str());
  }
  std::puts("*** Please review the above change");
  return path;
}

/// Puts the installed file in the place of one of another version, and answers it. Without a backup
/// the old one stays where it is.
XmlFile Upgrade(const std::string& path, const std::string& version) {
  std::printf("INIT: ERROR: Config file version \"%s\" does not match Gyrelle version \"%s\"!\n\n",
              version.c_str(), kFormatVersion);
  std::puts("*** Installing new configuration file. I will make a backup of the old one.");
  // The installed file is parsed and checked before anything of the user's is touched, so the exit
  // below leaves the old settings in place.
  XmlFile installed = ReadXmlFile(GetSharedFile());
  if (!installed || !HasVersion(xmlDocGetRootElement(installed.get()))) {
    std::puts(
        "INIT: ERROR: Config in install dir is not up to date!\n"
        "Did you run 'make install'?");
    std::exit(1);
  }
  std::string backup;
  int n = 0;
  // Takes the first free number, so earlier backups survive: with .backup.1 and .backup.2 present,
  // the new one becomes .backup.3.
  do {
    backup = path + ".backup." + std::to_string(++n);
  } while (FileExists(backup));
  std::printf("Backing up your old configuration to: %s\n", backup.c_str());
  // The order matters: the user's file is overwritten only once its backup exists. If either copy
  // fails, this run still uses the installed settings, and the mismatch turns up again at the next
  // start.
  if (Copy(path, backup)) Copy(GetSharedFile(), path);
  std::puts("Reading new config...");
  return installed;
}

// A variable reaches the input matrix before the bindings that stand below its declaration,
// because nodes are handled one by one in document order.
void ConfigureEventBindings(const xmlNode& events, ConfigFile& config) {
  for (const xmlNode* node = events.children; node; node = node->next) {
    CheckForHelp(*node, config.screen);
    if (IsElement(*node, "declare")) config.im.CreateVariable(*node);
    if (IsElement(*node, "binding")) config.im.CreateBinding(*node);
  }
}

// The position in kCodecNames is cast straight to the enum, so the table and the enum must keep
// the same order. Case is ignored.
codec GetCodecFromName(const std::string& name) {
  for (size_t i = 0; i < kCodecNames.size(); ++i) {
    if (strcasecmp(name.c_str(), kCodecNames[i]) == 0) return static_cast<codec>(i);
  }
  return codec::UNKNOWN;
}

void SetCodec(codec& setting, const std::string& name, const char* title, const char* what) {
  // An unknown name overwrites the earlier setting too. The name table is indexed only in the
  // other branch, where the value came from that table.
  setting = GetCodecFromName(name);
  if (setting == codec::UNKNOWN) {
    PrintWarning("CONFIG: Invalid %s output format: %s\n", what, name.c_str());
  } else {
    std::printf("CONFIG: %s out format is: %s\n", title, kCodecNames[static_cast<int>(setting)]);
  }
}

/// A factor that isn't negative, shown in percent.
void SetFactor(float& setting, float value, float fallback, const char* what) {
  // Zero is kept; only negative values give way to the fallback. A threshold of -1 with the
  // fallback 0.9 stores 0.9 and is shown as 90 percent.
  setting = value < 0 ? fallback : value;
  std::printf("CONFIG: %s set to %s%%.\n", what, NumberText(setting * 100, 2).c_str());
}

void SetLibraryPath(std::string& setting, std::string path) {
  if (path.starts_with('~')) path.replace(0, 1, GetHomeFolder());
  // One trailing slash goes, but a path that is just "/" stays. With the home folder /home/user,
  // "~/loops/" ends up as /home/user/loops.
  if (path.size() > 1 && path.ends_with('/')) path.pop_back();
  std::printf("CONFIG: Library path: '%s'\n", path.c_str());
  if (mkdir(path.c_str(), 0700) == 0) {
    std::printf("DISK: Created new library @ '%s'\n", path.c_str());
  } else if (errno != EEXIST) {
    std::printf(
        "DISK: Error %d creating library folder '%s'- do you have write permission there?\n", errno,
        path.c_str());
  }
  // The path is stored even when the folder could not be created.
  setting = std::move(path);
}

// Each letter describes one external input, and one more entry for the internal input follows
// them. "MS" gives three entries: mono, stereo, internal. An empty text still gives one external
// input, which stays mono.
void SetInputs(const std::string& kinds, ConfigFile& config) {
  const size_t count = std::max<size_t>(kinds.size(), 1);
  std::printf(
      "CONFIG: Starting with %zu external audio input(s)\n"
      "        and %d internal audio input(s)--\n",
      count, 1);
  std::vector<bool>& inputs = config.settings.ms_inputs;
  inputs.assign(count + 1, false);
  for (size_t i = 0; i < kinds.size(); ++i) {
    const char kind = kinds[i];
    inputs[i] = kind == 'S' || kind == 's';
    // An unknown letter needs no further handling, since its entry is already false, meaning mono.
    if (!inputs[i] && kind != 'M' && kind != 'm') {
      PrintWarning(
          "*** INIT: WARNING: I don't understand input #%zu = %c\n"
          "Assuming input is mono.\n",
          i + 1, kind);
    } else {
      std::printf("CONFIG: Input #%zu is %s\n", i + 1, inputs[i] ? "stereo" : "mono");
    }
  }
  inputs.back() = config.settings.fsstereo && config.settings.IsStereoMaster();
  // The variables count from 1 and include the internal input: "MS" creates SYSTEM_in_1_volume up
  // to SYSTEM_in_3_peak, nine in all.
  for (size_t i = 1; i <= inputs.size(); ++i) {
    for (const char* const value : {"_volume", "_record", "_peak"}) {
      config.im.AddEmptyVariable("SYSTEM_in_" + std::to_string(i) + value);
    }
  }
}

// One element sets one value: the first attribute found in the order of this chain wins, and
// others on the same element are ignored.
void ConfigureVar(const xmlNode& var, ConfigFile& config) {
  GyrConfig& settings = config.settings;
  if (const auto number = GetNumber<int>(var, "numloopids")) {
    // 0 becomes 1, and 100000 becomes 65536.
    settings.num_triggers = std::clamp(*number, 1, kMaxTriggers);
    std::printf("CONFIG: Starting with %d triggers.\n", settings.num_triggers);
  } else if (const auto path = GetAttribute(var, "librarypath")) {
    SetLibraryPath(settings.librarypath, *path);
  } else if (const auto volume = GetNumber<float>(var, "maxplayvol")) {
    SetFactor(settings.maxplayvol, *volume, 1, "Maximum play volume");
  } else if (const auto gain = GetNumber<float>(var, "maxlimitergain")) {
    SetFactor(settings.maxlimitergain, *gain, 1, "Maximum limiter gain");
  } else if (const auto threshhold = GetNumber<float>(var, "limiterthreshhold")) {
    SetFactor(settings.limiterthreshhold, *threshhold, 0.9f, "Limiter threshhold");
  } else if (const auto rate = GetNumber<float>(var, "limiterreleaserate")) {
    SetFactor(settings.limiterreleaserate, *rate, 0.00002f, "Limiter release rate");
  } else if (const auto format = GetAttribute(var, "loopoutformat")) {
    SetCodec(settings.loopoutformat, *format, "Loop", "loop");
  } else if (const auto stream = GetAttribute(var, "streamoutformat")) {
    SetCodec(settings.streamoutformat, *stream, "Stream", "stream");
  } else if (const auto quality = GetNumber<float>(var, "oggquality")) {
    // Zero or less leaves the earlier quality untouched.
    if (*quality > 0) {
      settings.vorbis_encode_quality = *quality;
      std::printf("CONFIG: OGG Quality: %f\n", *quality);
    } else {
      PrintWarning("CONFIG: Invalid OGG quality: %f\n", *quality);
    }
  } else if (const auto outputs = GetNumber<int>(var, "midiouts")) {
    settings.midiouts = std::max(*outputs, 1);
    std::printf("CONFIG: Config sets %d MIDI outputs.\n", int{settings.midiouts});
  } else if (const auto synced = GetAttribute(var, "midisyncouts")) {
    settings.msouts = ExtractArray<int>(*synced);
    std::printf("CONFIG: Set %zu MIDI sync outputs: ", settings.msouts.size());
    // The file counts outputs from 1, the program from 0. The number is printed as written and
    // then changed in place: 3 becomes 2, while 0 and negative numbers become -1.
    for (int& output : settings.msouts) {
      std::printf("%d ", output);
      output = std::max(output, 0) - 1;
    }
    std::puts("");
  } else if (const auto kinds = GetAttribute(var, "externalaudioinputs")) {
    SetInputs(*kinds, config);
  }
}

void ConfigureFluidSynth(const xmlNode& element, GyrConfig& settings) {
  if (const auto name = GetAttribute(element, "param")) {
    // The attribute that carries the value decides the type stored with the parameter. A parameter
    // without one of the three is dropped.
    if (const auto whole = GetNumber<int>(element, "setint")) {
      settings.fsparam.push_back({*name, *whole});
    } else if (const auto number = GetNumber<double>(element, "setnum")) {
      settings.fsparam.push_back({*name, *number});
    } else if (const auto text = GetAttribute(element, "setstr")) {
      settings.fsparam.push_back({*name, *text});
    }
  } else if (const auto font = GetAttribute(element, "soundfont")) {
    // A bare file name is looked for in the shared folder; a name with a slash is used as it
    // stands.
    const bool is_path = font->find('/') != font->npos;
    settings.fsfont.push_back(is_path ? *font : GetSharedFolder() + "/" + *font);
  } else if (const auto interpolation = GetNumber<int>(element, "interpolation")) {
    settings.fsinterp = *interpolation;
  } else if (const auto channel = GetNumber<int>(element, "channel")) {
    settings.fschannel = *channel;
  } else if (const auto stereo = GetNumber<int>(element, "stereo")) {
    // Stored before the check below, so that SetInputs can still take it into account if the
    // inputs are configured later.
    settings.fsstereo = *stereo != 0;
    if (settings.GetExtAudioIns() == 0) {
      PrintWarning(
          "*** INIT: WARNING: FluidSynth stereo can't be set before externalaudioinputs "
          "is set- check config!\n");
      return;
    }
    // The last entry is the internal input, which SetInputs puts behind the external ones.
    settings.ms_inputs.back() = *stereo != 0;
    std::printf("CONFIG: FluidSynth running in %s\n", *stereo ? "stereo" : "mono");
  }
}

void ConfigureGeneral(const xmlNode& general, ConfigFile& config) {
  for (const xmlNode* node = general.children; node; node = node->next) {
    CheckForHelp(*node, config.screen);
    if (IsElement(*node, "var")) ConfigureVar(*node, config);
    if (IsElement(*node, "fluidsynth")) ConfigureFluidSynth(*node, config.settings);
  }
  // Printed after the loop, because the elements above can still change the answer.
  std::printf(
      "CONFIG: Gyrelle is running in %s",
      config.settings.IsStereoMaster()
          ? "stereo.\n        * Please be aware, this significantly increases memory usage. "
            "*\n"
          : "mono.\n");
}

}  // namespace

// Collects user help from XML comments of the form HELP:key:description. "HELP:F1:Show help" gives
// "F1" and "Show help"; without a second colon the description stays empty. Only spaces may stand
// before HELP.
void CheckForHelp(const xmlNode& node, GyrScreen& screen) {
  if (node.type != XML_COMMENT_NODE || !node.content) return;
  std::string_view text(reinterpret_cast<const char*>(node.content));
  // When nothing is found, the search returns npos. Limiting it to the size keeps remove_prefix
  // within the text, so a comment of spaces becomes empty. The two limits below serve the same end
  // for the colon.
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  if (!text.starts_with("HELP:")) return;
  text.remove_prefix(5);
  const size_t middle = std::min(text.find(':'), text.size());
  GyrHelpLine& line = screen.help.emplace_back();
  line.str = text.substr(0, middle);
  line.str2 = text.substr(std::min(middle + 1, text.size()));
  std::printf(" add user help: %s:%s\n", line.str.c_str(), line.str2.c_str());
}

void ConfigFile::Parse() {
  std::string path = GetUserFolder() + "/" + kFileName;
  if (!FileExists(path)) path = Install(path);
  XmlFile file = ReadXmlFile(path);
  if (!file) {
    std::puts("INIT: Error parsing config file.");
    std::exit(1);
  }
  const xmlNode* root = xmlDocGetRootElement(file.get());
  // Checked before the version, so a file with another root is neither backed up nor replaced.
  // Parse then returns with no setting applied.
  if (!root || !IsElement(*root, "gyrelle")) {
    std::puts("INIT: Config file format invalid-- bad XML root name");
    return;
  }
  if (!HasVersion(root)) {
    file = Upgrade(path, GetAttribute(*root, "version").value_or(""));
    // The root belongs to the document, and assigning a new one to file frees the old tree. It has
    // to be fetched again before the loop; Upgrade has already made sure that it exists.
    root = xmlDocGetRootElement(file.get());
  }
  for (const xmlNode* node = root->children; node; node = node->next) {
    if (IsElement(*node, "general")) ConfigureGeneral(*node, *this);
    if (IsElement(*node, "video")) ConfigureVideo(*node, *this);
    if (IsElement(*node, "events")) ConfigureEventBindings(*node, *this);
  }
}
