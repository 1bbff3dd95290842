// What the parts of the kernel and the loader share. Neither drivers nor models include this.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "drivers/kern/place.h"

namespace kern {

struct Settings {
  bool late_interrupts = false;  ///< as late as they may come, instead of as early
  int failing_acquisition = 0;   ///< this one of the module's fails; 0: none
};
extern Settings settings;

// What the module holds. All of it must be gone after it.

/// True for the one acquisition that shall fail. Asked once at the begin of every one.
bool acquisition_fails();
/// `kind` is a word such as "irq"; `what` says more to people.
void take_note(const char* kind, uint64_t key, std::string what, Place place);
/// Giving back what isn't held is a finding, and answers false.
bool drop_note(const char* kind, uint64_t key);
bool has_note(const char* kind, uint64_t key);
/// The key of what has an address.
inline uint64_t key_of(const void* object) { return reinterpret_cast<uintptr_t>(object); }
/// Everything that is held, one a line, with the place where it was taken.
std::vector<std::string> notes();

int findings();
/// For what leaves no way on: ends the program with status 3.
[[noreturn, gnu::format(printf, 1, 2)]] void fatal_finding(const char* format, ...);
std::string text_of(Place place);

// Time, interrupts and processes.

/// What the machine's one processor does.
struct Processor {
  bool interrupts_on = true;
  bool serving = false;   ///< an interrupt or a timer
  bool in_model = false;  ///< a device does something
  int spin_locks = 0;
  /// Whether interrupts may come now.
  bool is_free() const { return interrupts_on && !serving && !in_model; }
};
extern Processor processor;

/// All interrupts and timers that wait, if they may come now.
void run_interrupts();
/// Its first half: the handlers of all lines that wait.
void serve_lines();

/// Moves the clock. Devices and interrupts do what is due.
void advance(uint64_t microseconds);
/// A point where an interrupt may come.
void checkpoint();
/// A finding when the caller may not sleep: it holds a spin lock or serves an interrupt.
void check_sleep(const char* what, Place place);
constexpr uint64_t FOR_EVER = UINT64_MAX;
/// Sleeps until the condition holds; false after that many microseconds. What can't come true any
/// more ends the run.
bool sleep_until(const std::function<bool()>& condition, uint64_t microseconds, const char* what,
                 Place place);
/// Work of another process, which may sleep itself. It runs when this one sleeps.
void start_process(std::function<void()> work);

// Devices that stop answering.

class Model;

/// How its registers read then: as they did last, or all ones.
enum class Silence { FROZEN, GONE };
/// The device is dead after so many more accesses: its pin falls, and it does nothing any more.
void silence(const Model& device, Silence how, uint64_t accesses);
bool is_silent(const Model& device);
/// Its interrupt pins fall.
void release_pins(const Model& device);

/// For a block in which a device does something: what it plans there ends with it.
class AtWork {
 public:
  explicit AtWork(const Model* device);
  ~AtWork();
  AtWork(const AtWork&) = delete;
  AtWork& operator=(const AtWork&) = delete;

 private:
  const Model* const before_;
};

// Modules.

/// 0, or a negative error number: the file can't be loaded, doesn't know a parameter, or refuses.
/// The modules that it needs are loaded before, from the same folder.
int load_module(const std::string& path, const std::map<std::string, std::string>& parameters);
/// All of them, the last one first.
void unload_modules();
/// Unclaimed ports may be used as long as this is true.
bool is_module_loading();

/// The log since the last call.
std::string take_log();
/// How often a driver has used a port or device memory since the last call.
uint64_t take_access_count();

// Memory.

/// Any memory of the heap that isn't `allocate`d, for `bus_address` and the checks, until
/// forgotten.
void remember_memory(void* memory, size_t size);
void forget_memory(void* memory);

// What programs see.

/// Beside the files of modules: reads the whole text, and takes what a program writes (may be
/// null).
void add_proc_text(const std::string& path, std::function<std::string()> read,
                   std::function<int(const std::string&)> write);
void remove_proc_text(const std::string& path);
/// Negative error numbers, or 0.
int read_proc(const std::string& path, std::string& text);
int write_proc(const std::string& path, const std::string& text);
/// Opens the device file of the module and makes one call, with the record in the program's memory.
int control_device(unsigned command, std::string& record);

// Disks.

struct ScsiAddress {
  int host;
  unsigned channel, id, lun;
};

struct ScsiOutcome {
  uint32_t result;
  std::vector<uint8_t> sense, data;
};
/// Sends one command that reads up to `length` bytes, and waits for it. 0, or -ENODEV.
int send_scsi(const ScsiAddress& address, const std::vector<uint8_t>& cdb, uint32_t length,
              ScsiOutcome& outcome);

/// Reads (into `data`, of that size) or writes whole sectors through many commands at a time, and
/// tries again what fails. It has begun when this answers; `finish` gets the last error's result,
/// or 0. 0, or -ENODEV.
int start_block_io(const ScsiAddress& address, bool writes, uint32_t sector,
                   std::vector<uint8_t>& data, std::function<void(uint32_t result)> finish);

/// Heads, sectors and cylinders as the driver tells the BIOS's users. 0, or a negative error
/// number.
int disk_geometry(const ScsiAddress& address, uint32_t sectors, int geometry[3]);

// Network interfaces, by their names. All answer 0 or a negative error number.

int change_interface(const std::string& name, bool up);
/// A line for the address, the flags, the queue's length and each counter.
int describe_interface(const std::string& name, std::string& text);
int set_interface_address(const std::string& name, const std::vector<uint8_t>& address);
int set_interface_multicast(const std::string& name,
                            const std::vector<std::vector<uint8_t>>& addresses, uint32_t flags);
/// A frame waits as long as the queue is stopped.
int send_on_interface(const std::string& name, const std::vector<uint8_t>& frame);
/// What came since the last call.
int take_received(const std::string& name, std::vector<std::vector<uint8_t>>& frames);

// Terminals on serial ports, by their line. All answer 0 or a negative error number.

struct SerialSettings;

struct SerialCharacter {
  uint8_t character;
  uint8_t flag;  ///< a CharacterFlag
};

int open_terminal(int line);
/// Waits until what was written is sent.
int close_terminal(int line);
int set_terminal(int line, const SerialSettings& settings);
int write_terminal(int line, const std::string& text);
/// What came since the last call.
int read_terminal(int line, std::vector<SerialCharacter>& characters);

}  // namespace kern
