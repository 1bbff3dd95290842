// How options are interpreted, and the global ones. Those for objects are in
// vmr-chainsetup-parser-objects.cpp.
#include "setup/vmr-chainsetup-parser.h"

#include <algorithm>
#include <string_view>

#include "audioio/audioio.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "setup/vmr-chainsetup.h"

namespace {

constexpr char kUnit[] = "vmr-chainsetup-parser";
constexpr MODULE_LOG Log(kUnit);

/// Keeps all messages back as long as it lives.
class SILENCE {
 public:
  // Depends on mask_ having been read already: a member's initialiser runs before the
  // constructor's body, so the mask that the destructor puts back is the one from before all
  // levels were disabled.
  SILENCE() { VMR_LOGGER::instance().disable_all_log_levels(); }
  ~SILENCE() { VMR_LOGGER::instance().set_level_mask(mask_); }

 private:
  const int mask_ = VMR_LOGGER::instance().level_mask();
};

/// In frames; every chain has a buffer of that size.
constexpr int kMaxBuffersize = 1 << 20;

int IntegerArgument(int n, const std::string& argu) {
  return hxu_string_to_int(hxu_get_argument(n, argu));
}

/// A missing argument or 0 means the default.
int IntegerArgument(int n, const std::string& argu, int fallback) {
  // An explicit 0 can't be told from a missing argument: both "-r" and "-r:0" give priority 50,
  // and "-z:db,0" gives 100000 frames.
  const int value = IntegerArgument(n, argu);
  return value == 0 ? fallback : value;
}

/// What an option does. `message` is for the user.
struct GLOBAL_OPTION {
  std::string_view name;
  // The lambdas in the tables capture nothing, which is what lets them convert to this plain
  // pointer.
  void (*apply)(VMR_CHAINSETUP& csetup, const std::string& argu, STRING_BUILDER& message);
};

/// By the first argument of "-z".
constexpr GLOBAL_OPTION kSwitches[] = {
    {"db",
     [](auto& csetup, auto& argu, auto& message) {
       const int frames = IntegerArgument(2, argu, 100000);
       csetup.set_double_buffer_size(frames);
       csetup.set_double_buffering(true);
       message << "Using double-buffer of " << frames << " sample frames.";
     }},
    {"nodb",
     [](auto& csetup, auto&, auto& message) {
       csetup.set_double_buffering(false);
       message << "Double-buffering disabled.";
     }},
    {"intbuf",
     [](auto& csetup, auto&, auto& message) {
       csetup.set_max_buffers(true);
       message << "Enabling extra buffering on realtime devices.";
     }},
    {"nointbuf",
     [](auto& csetup, auto&, auto& message) {
       csetup.set_max_buffers(false);
       message << "Disabling extra buffering on realtime devices.";
     }},
    {"multitrack",
     [](auto& csetup, auto& argu, auto& message) {
       // The arguments are counted, so that "-z:multitrack,0" stores 0 while plain "-z:multitrack"
       // stores -1. general_options_to_string() leaves the offset out for -1.
       csetup.multitrack_offset_rep = hxu_count_arguments(argu) > 1 ? IntegerArgument(2, argu) : -1;
       csetup.multitrack_mode_override_rep = csetup.multitrack_mode_rep = true;
       message << "Enabling multitrack-mode (override).";
     }},
    {"nomultitrack",
     [](auto& csetup, auto&, auto& message) {
       csetup.multitrack_offset_rep = 0;
       // Set here as well as in "multitrack": it records that the user has chosen, and without it
       // the choice would not be written back as an option.
       csetup.multitrack_mode_override_rep = true;
       csetup.multitrack_mode_rep = false;
       message << "Disabling multitrack-mode (override).";
     }},
    {"psr",
     [](auto& csetup, auto&, auto& message) {
       csetup.precise_sample_rates_rep = true;
       message << "Enabling precise-sample-rates with OSS audio devices.";
     }},
    {"nopsr",
     [](auto& csetup, auto&, auto& message) {
       csetup.precise_sample_rates_rep = false;
       message << "Disabling precise-sample-rates with OSS audio devices.";
     }},
    {"xruns",
     [](auto& csetup, auto&, auto& message) {
       csetup.ignore_xruns_rep = false;
       message << "Processing is stopped if an xrun occurs.";
     }},
    {"noxruns",
     [](auto& csetup, auto&, auto& message) {
       csetup.ignore_xruns_rep = true;
       message << "Ignoring xruns during processing.";
     }},
    {"mixmode",
     [](auto& csetup, auto& argu, auto& message) {
       // Only the exact word "sum" selects summing; a missing or different word gives averaging.
       const bool sum = hxu_get_argument(2, argu) == "sum";
       csetup.mixmode_rep = sum ? VMR_CHAINSETUP::mixmode_sum : VMR_CHAINSETUP::mixmode_avg;
       message << "Enabling '" << (sum ? "sum" : "avg") << "' mixmode.";
     }},
};

/// By the option's letter; what follows it doesn't matter.
constexpr GLOBAL_OPTION kGeneralOptions[] = {
    {"b",
     [](auto& csetup, auto& argu, auto& message) {
       const int frames = IntegerArgument(1, argu);
       // Sizes from 1 to 1048576 pass. Outside that range set_buffersize() isn't called, but the
       // option still counts as recognised and doesn't fail.
       if (frames < 1 || frames > kMaxBuffersize) {
         message << "Invalid buffersize given; using default value.";
         return;
       }
       csetup.set_buffersize(frames);
       message << "Setting buffersize to (samples) " << frames << ".";
     }},
    {"B",
     [](auto& csetup, auto& argu, auto& message) {
       static constexpr std::string_view modes[] = {"auto", "nonrt", "rt", "rtlowlatency"};
       const std::string name = hxu_get_argument(1, argu);
       // The position in the list is handed on as the mode's number, so the order of the names
       // matters: "rt" gives 2. For an unknown name std::find returns the end, which gives 4, and
       // mode 0 is set instead.
       const int mode = static_cast<int>(std::find(modes, std::end(modes), name) - modes);
       const bool known = mode < 4;
       csetup.set_buffering_mode(known ? mode : 0);
       if (!known)
         message << "Unknown buffering mode; 'auto' mode is used instead.";
       else if (mode == 0)
         message << "Buffering mode is selected automatically.";
       else
         message << "Buffering mode '" << name << "' selected.";
     }},
    {"r",
     [](auto& csetup, auto& argu, auto& message) {
       const int priority = IntegerArgument(1, argu, 50);
       // A negative priority is the way to switch the mode off; the writer uses "-r:-1" for it.
       if (priority < 0) {
         csetup.set_raised_priority(false);
         message << "Raised-priority mode disabled.";
         return;
       }
       csetup.set_sched_priority(priority);
       csetup.set_raised_priority(true);
       message << "Raised-priority mode enabled. (prio:" << priority << ")";
     }},
    {"n",
     [](auto& csetup, auto& argu, auto& message) {
       csetup.set_name(hxu_get_argument(1, argu));
       message << "Setting chainsetup name to \"" << csetup.name() << "\".";
     }},
    {"x",
     [](auto& csetup, auto&, auto& message) {
       csetup.output_openmode_rep = AUDIO_IO::io_write;
       message << "Truncating outputs (overwrite-mode).";
     }},
    {"X",
     [](auto& csetup, auto&, auto& message) {
       csetup.output_openmode_rep = AUDIO_IO::io_readwrite;
       message << "Updating outputs (rw-mode).";
     }},
    {"s",
     [](auto&, auto& argu, auto& message) {
       // Other options that start with "-s" leave the message empty, so they are recognised
       // without a log entry or a change.
       if (argu.starts_with("-sr"))
         message << "Option '-sr' is obsolete. Use syntax '-f:sfmt,channels,srate,ileaving' "
                    "instead.";
     }},
    {"z",
     [](auto& csetup, auto& argu, auto& message) {
       const std::string name = hxu_get_argument(1, argu);
       // A name that isn't in the table changes nothing and logs nothing, yet the option counts as
       // recognised, because interpret_general_option() goes by the letter alone.
       for (const GLOBAL_OPTION& option : kSwitches)
         if (option.name == name) option.apply(csetup, argu, message);
     }},
};

}  // namespace

// Global options are applied in the first pass and once more in the second, so applying one twice
// must give the same as applying it once. Errors of the first pass aren't looked at; they turn up
// again in the second, which decides the outcome.
void VMR_CHAINSETUP_PARSER::interpret_options(const std::vector<std::string>& options) {
  interpret_result_rep = true;
  interpret_result_verbose_rep.clear();

  // Each recognised option should count once. With "-b:512", "-a:1" and "-i:a.wav" the first pass
  // counts only "-b", the second the other two, and 1 + 2 matches the size of the list.
  size_t globals = 0, objects = 0;
  for (const std::string& option : options) {
    interpret_global_option(option);
    // Chains are selected in both passes and counted in the second.
    if (interpret_match_found() && !option.starts_with("-a")) ++globals;
  }
  // Has to stand between the passes: the "-a" options have been interpreted by now, and the
  // objects of the second pass need a chain even when no option has named one.
  if (csetup_repp->chains.empty()) csetup_repp->add_default_chain();

  interpret_entry();
  for (const std::string& option : options) {
    interpret_object_option(option);
    if (interpret_match_found()) {
      ++objects;
    } else {
      // The first pass has logged what this option does. It is interpreted again just to learn
      // whether it is known and whether it failed.
      SILENCE silence;
      interpret_global_option(option);
    }
    // Replaces the general text that interpret_with() left for an unknown option.
    if (!interpret_match_found()) fail("Invalid argument, unable to parse: '" + option + "'");
    // Going on would lose the failure, since the next option starts with a fresh outcome. What
    // earlier options have changed stays changed.
    if (!interpret_result()) break;
  }
  if (objects + globals != options.size())
    Log(VMR_LOGGER::INFO, "WARNING: Only ", objects, "+", globals, " of the expected ",
        options.size(), " parameters were recognized succesfully.");
}

void VMR_CHAINSETUP_PARSER::interpret_option(const std::string& argu) {
  // An option that is known here but has a bad value counts as a match, so it isn't tried as an
  // object option and its error stays.
  interpret_global_option(argu);
  if (!interpret_match_found()) interpret_object_option(argu);
}

void VMR_CHAINSETUP_PARSER::interpret_global_option(const std::string& argu) {
  Log(VMR_LOGGER::SYSTEM, "Interpreting global option \"", argu, "\".");
  interpret_with({&VMR_CHAINSETUP_PARSER::interpret_general_option,
                  &VMR_CHAINSETUP_PARSER::interpret_processing_control,
                  &VMR_CHAINSETUP_PARSER::interpret_chains},
                 argu);
}

void VMR_CHAINSETUP_PARSER::interpret_object_option(const std::string& argu) {
  Log(VMR_LOGGER::SYSTEM, "Interpreting object option \"", argu, "\".");
  interpret_with(
      {&VMR_CHAINSETUP_PARSER::interpret_chains, &VMR_CHAINSETUP_PARSER::interpret_audio_format,
       &VMR_CHAINSETUP_PARSER::interpret_audio_objects,
       &VMR_CHAINSETUP_PARSER::interpret_manager_option, &VMR_CHAINSETUP_PARSER::interpret_midi,
       &VMR_CHAINSETUP_PARSER::interpret_chain_operator,
       &VMR_CHAINSETUP_PARSER::interpret_controller},
      argu);
}

// A handler that knows the option sets istatus_rep, and may then still call fail() for a bad
// value. An option can therefore be recognised and wrong at once, as "-t:-5" is.
void VMR_CHAINSETUP_PARSER::interpret_with(std::initializer_list<HANDLER> handlers,
                                           const std::string& argu) {
  DBC_REQUIRE(argu.size() > 0, "argu.size() > 0");
  DBC_REQUIRE(argu.starts_with('-'), "argu[0] == '-'");
  interpret_entry();
  // Without the dash it is no option, whatever its second letter is.
  if (argu.starts_with('-')) {
    for (const HANDLER handler : handlers) {
      (this->*handler)(argu);
      if (istatus_rep) break;
    }
  }
  // A handler's own message is kept. The general one is for options that nobody knew and for
  // failures that came without a reason.
  if (!istatus_rep || (!interpret_result_rep && interpret_result_verbose_rep.empty()))
    fail("Interpreting option \"" + argu + "\" failed.");
}

void VMR_CHAINSETUP_PARSER::interpret_entry() {
  // Starts as unknown but not failed; handlers only have to report what differs from that.
  istatus_rep = false;
  interpret_result_rep = true;
  interpret_result_verbose_rep.clear();
}

void VMR_CHAINSETUP_PARSER::fail(const std::string& message) {
  interpret_result_rep = false;
  interpret_result_verbose_rep = message;
}

void VMR_CHAINSETUP_PARSER::preprocess_options(std::vector<std::string>& options) {
  for (std::string& option : options) {
    // An empty string is left as it is. It has no dash, so interpret_with() later reports it as
    // failed.
    if (option.empty() || option[0] == '-') continue;
    Log(VMR_LOGGER::INFO, "Note! Interpreting option ", option, " as -i:", option, ".");
    option.insert(0, "-i:");
  }
}

void VMR_CHAINSETUP_PARSER::interpret_general_option(const std::string& argu) {
  DBC_REQUIRE(csetup_repp->is_enabled() != true, "csetup_repp->is_enabled() != true");
  // For a lone "-" this is an empty string, which matches no table entry. An empty argument would
  // make substr() throw, but interpret_with() calls handlers only when there is a leading dash.
  const std::string letter = argu.substr(1, 1);
  for (const GLOBAL_OPTION& option : kGeneralOptions) {
    if (option.name != letter) continue;
    // Set before the option is applied, so a rejected value, such as a buffersize of 0, still
    // counts as recognised.
    istatus_rep = true;
    STRING_BUILDER message;
    option.apply(*csetup_repp, argu, message);
    if (!message.text().empty()) Log(VMR_LOGGER::INFO, message);
  }
}

void VMR_CHAINSETUP_PARSER::interpret_processing_control(const std::string& argu) {
  // The size is checked first because argu[2] is read below. Any third character other than ':'
  // and 'l' is recognised but has no effect.
  if (argu.size() < 3 || argu[1] != 't') return;
  istatus_rep = true;
  if (argu[2] == ':') {
    const double seconds = hxu_string_to_double(hxu_get_argument(1, argu));
    // Lets -1 through as well, which takes back a processing length set earlier.
    if (!VMR_CHAINSETUP_POSITION::is_possible_length(seconds)) {
      fail("The processing length in \"" + argu + "\" is negative.");
      return;
    }
    csetup_repp->set_max_length_in_seconds(seconds);
    Log(VMR_LOGGER::INFO, "Set processing time to ",
        hxu_number_to_string(csetup_repp->max_length_in_seconds(), 2), ".");
  } else if (argu[2] == 'l') {
    // "-tl" and "-t:" may come in either order, since loop_length() looks at both values only when
    // it is asked. The text below just tells how things stand at this option.
    csetup_repp->set_looping(true);
    Log(VMR_LOGGER::INFO, "Looping enabled.",
        csetup_repp->max_length_is_set()
            ? ""
            : " Length of input objects will be used to set the loop point.");
  }
}
