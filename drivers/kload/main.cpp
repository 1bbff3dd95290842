// Loads a kernel module into a kernel of our own, beside simulated hardware. Commands on standard
// input then use what the module drives.

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <map>

#include "basics/number_text.h"
#include "basics/own_files.h"
#include "drivers/kern/internal.h"
#include "drivers/kload/commands.h"
#include "drivers/sim/models.h"

namespace kload {

std::vector<std::unique_ptr<kern::Model>> models;

namespace {

// Collected from the models while the options are read, and loaded after the module itself.
std::vector<std::string> card_drivers;

/// Ends of the program beside 0.
constexpr int REFUSED = 1, WRONG_USE = 2, FINDING = 3;

[[noreturn]] void Usage() {
  std::fputs(
      "usage: kload [-d MODEL,key=value...]... [-i early|late] [-x N] MODULE.ko [param=value]...\n"
      "  -d  simulated hardware; with freeze=N or vanish=N it is dead after N accesses\n"
      "  -i  interrupts as early (the default) or as late as they may come\n"
      "  -x  the Nth thing that the module acquires can't be had\n",
      stderr);
  std::exit(WRONG_USE);
}

/// "key=value" apart.
std::pair<std::string, std::string> Split(const std::string& text) {
  // The first sign separates, so a value may contain more of them or be empty; a key may not.
  const size_t sign = text.find('=');
  if (sign == text.npos || sign == 0) Usage();
  return {text.substr(0, sign), text.substr(sign + 1)};
}

// Takes "NAME,key=value,..." apart. Without a comma `name_end` is the text's length and the loop
// doesn't run.
void AddModel(const std::string& text) {
  const size_t name_end = std::min(text.find(','), text.size());
  sim::ModelOptions options;
  for (size_t begin = name_end + 1; begin < text.size();) {
    const size_t end = std::min(text.find(',', begin), text.size());
    options.insert(Split(text.substr(begin, end - begin)));
    begin = end + 1;
  }
  const std::string name = text.substr(0, name_end);
  // Taken here for every model, before the model is made; UINT32_MAX means that the option wasn't
  // given.
  const uint32_t frozen_after = sim::take_number(options, "freeze", UINT32_MAX),
                 gone_after = sim::take_number(options, "vanish", UINT32_MAX);
  models.push_back(sim::make_model(name, options));
  // An option still left over at this point is one that nobody has taken, and the first of them is
  // named.
  if (!models.back() || !options.empty()) {
    std::fprintf(stderr, "kload: %s is unknown\n",
                 models.back() ? options.begin()->first.c_str() : name.c_str());
    std::exit(WRONG_USE);
  }
  if (frozen_after != UINT32_MAX)
    kern::silence(*models.back(), kern::Silence::FROZEN, frozen_after);
  if (gone_after != UINT32_MAX) kern::silence(*models.back(), kern::Silence::GONE, gone_after);
  if (const char* const driver = sim::card_driver(name)) card_drivers.emplace_back(driver);
}

/// As it is, or among the system's modules.
std::string FindModule(const std::string& path) {
  const std::string installed = OwnFile("lib/modules/" + path);
  // A file at the path itself wins. When neither exists the path stays as given, so that the load
  // is tried with the user's own name.
  return std::filesystem::exists(path) || !std::filesystem::exists(installed) ? path : installed;
}

// Finds the command by its first word and lets it read on from there. An empty answer becomes "0",
// a Refusal its negative error number, and an unknown name -ENOSYS, so a bad line never ends the
// program.
std::string Answer(const std::string& text) {
  Line line(text);
  const std::string name = line.word();
  for (const std::span<const Command> commands :
       {machine_commands(), net_commands(), scsi_commands(), serial_commands()}) {
    for (const Command& command : commands) {
      if (name != command.name) continue;
      try {
        const std::string answer = command.run(line);
        return answer.empty() ? "0" : answer;
      } catch (const Refusal& refusal) {
        return std::to_string(-refusal.error);
      }
    }
  }
  return std::to_string(-ENOSYS);
}

void ReportRest() {
  for (const std::string& note : kern::notes()) kern::finding("left behind: %s", note.c_str());
}

int Main(int argc, char** argv) {
  // The "+" stops at the first argument that is no option, the module, and leaves all that follows
  // to be its parameters.
  for (int letter; (letter = getopt(argc, argv, "+d:i:x:")) != -1;) {
    switch (letter) {
      case 'd':
        AddModel(optarg);
        break;
      case 'i':
        kern::settings.late_interrupts = std::string_view(optarg) == "late";
        if (!kern::settings.late_interrupts && std::string_view(optarg) != "early") Usage();
        break;
      case 'x':
        // Text that can't be read as a number becomes 0, which is refused below.
        kern::settings.failing_acquisition = ReadNumber<int>(optarg, 1).value_or(0);
        if (kern::settings.failing_acquisition == 0) Usage();
        break;
      default:
        Usage();
    }
  }
  if (optind == argc) Usage();
  const std::string module = FindModule(argv[optind]);
  std::map<std::string, std::string> parameters;
  // When a parameter is given twice, the first value stays.
  for (int i = optind + 1; i < argc; ++i) parameters.insert(Split(argv[i]));

  // The models exist by now, as the options have been read.
  int result = kern::load_module(module, parameters);
  for (const std::string& driver : card_drivers) {
    // After a failure the remaining drivers are skipped, and the first error is the one reported.
    if (result == 0) result = kern::load_module(FindModule(driver), {});
  }
  std::cout << "load " << result << std::endl;
  if (result == 0) {
    for (std::string line; std::getline(std::cin, line);) {
      const std::string answer = Answer(line);
      // `endl` flushes, so a program at the other end of a pipe gets each answer before it sends
      // the next command.
      if (answer != NO_ANSWER) std::cout << answer << std::endl;
    }
  }
  // Also after a failed load. It has to come before ReportRest, which counts whatever is still
  // noted as a finding.
  kern::unload_modules();
  ReportRest();
  // Findings outweigh a failed load: the exit code is then 3, not 1.
  if (kern::findings() > 0) return FINDING;
  return result == 0 ? 0 : REFUSED;
}

}  // namespace
}  // namespace kload

int main(int argc, char** argv) { return kload::Main(argc, argv); }
