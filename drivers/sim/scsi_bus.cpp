/*
 * Plays the target side of the bus in delayed steps. Arbitrate() gives the bus to a target that
 * was called or, through Reselect(), to a command that is ready to come back. Then Continue()
 * chooses each phase and Enter() asks for a byte; the initiator moves it with exchange() or move()
 * and calls proceed() for the next step. Tasks outlive connections: Free() hands an unfinished one
 * to its disk, and Begin() queues it in ready_ when the disk is done. Tasks are known by their
 * numbers, and 0 means none.
 */
#include "drivers/sim/scsi_bus.h"

#include <algorithm>
#include <utility>

namespace sim {
namespace {

constexpr uint8_t IS_FULL = 0x28;  // a status
enum ExtendedMessage : uint8_t { RATE = 1, WIDTH = 3 };

size_t CommandSize(uint8_t opcode) { return opcode < 0x20 ? 6 : opcode < 0xA0 ? 10 : 12; }

}  // namespace

ScsiBus::ScsiBus(ModelOptions& options, Initiator& initiator)
    : disks_(options),
      initiator_(initiator),
      is_bad_(take_text(options, "cable", "good") == "bad") {
  for (Talent& talent : talents_) {
    const auto rarely = [&] { return disks_.random(4) == 0; };
    // The braces are evaluated from left to right, so the same random numbers give the same
    // talents.
    talent = {!rarely(), !rarely(), !rarely(), rarely(), {!rarely(), uint8_t{12}, uint8_t{15}}};
    if (rarely()) talent.best = {false, 50, 8};
  }
}

/// Unless the bus is reset before.
template <typename Function>
void ScsiBus::After(uint64_t microseconds, Function function) {
  kern::after(microseconds, [this, function, resets = resets_] {
    if (resets == resets_) function();
  });
}

void ScsiBus::call(unsigned target, bool attention, uint64_t patience) {
  call_ = {target, attention, patience};
  is_calling_ = true;
  // If the bus is taken by then, is_calling_ stays set, and the Arbitrate() that Free() plans
  // makes the call.
  After(5, [this] { Arbitrate(); });
}

void ScsiBus::reset() {
  // This cuts off the steps planned by After(). last_task_ goes on counting, so a disk that
  // finishes an old command later finds no task with its number in Begin().
  ++resets_;
  scam_devices_.reset();
  connection_.reset();
  tasks_.clear();
  ready_.clear();
  agreements_ = {};
  first_ = {};
  is_calling_ = is_waiting_ = has_attention_ = false;
}

std::string ScsiBus::dump() const {
  return std::to_string(tasks_.size()) + " commands in the disks, " +
         std::to_string(ready_.size()) + " ready, " +
         (connection_ ? "phase " + std::to_string(connection_->phase) : "bus free") + "\n";
}

uint8_t ScsiBus::offered() const {
  if (!requests()) return 0;
  if (connection_->phase == MESSAGE_IN) return connection_->to_initiator.front();
  return connection_->phase == STATUS ? tasks_.at(connection_->task).status : 0;
}

std::span<uint8_t> ScsiBus::data() {
  Task& task = tasks_.at(connection_->task);
  // It starts at the first byte not yet moved, so ask for it again after move().
  return std::span(task.data).subspan(task.at, connection_->chunk);
}

void ScsiBus::move(size_t size) {
  // The size may be at most the chunk, which is unsigned.
  tasks_.at(connection_->task).at += size;
  connection_->chunk -= size;
  connection_->requests = connection_->chunk > 0;
}

void ScsiBus::Arbitrate() {
  if (connection_ || is_waiting_) return;
  // A target with an entry in first_ comes back for that command alone; its others stay in ready_
  // until Run() clears the entry.
  const auto next = std::ranges::find_if(ready_, [&](uint64_t id) {
    const uint64_t first = first_[tasks_.at(id).target];
    return first == 0 || first == id;
  });
  // If a call competes with a command that is ready, each wins half the time, and the loser keeps
  // its place for the next round.
  if (next != ready_.end() && (!is_calling_ || disks_.random(2) == 0)) {
    if (initiator_.answers()) return Reselect(next);
    return After(1000, [this] { Arbitrate(); });
  }
  if (!std::exchange(is_calling_, false)) return;
  if (disks_.at(call_.target)) {
    connection_ = Connection{call_.target};
    has_attention_ = call_.attention;
    initiator_.on_selected();
    return proceed();
  }
  is_waiting_ = true;
  After(call_.patience, [this] {
    is_waiting_ = false;
    initiator_.on_time_out();
    Arbitrate();
  });
}

void ScsiBus::Reselect(std::deque<uint64_t>::iterator next) {
  // Copied first, because erase() makes the iterator invalid.
  const uint64_t id = *next;
  ready_.erase(next);
  Task& task = tasks_.at(id);
  connection_ = Connection{task.target, id, MESSAGE_IN};
  connection_->may_disconnect = true;
  connection_->to_initiator = {IDENTIFY};
  if (task.tag >= 0) {
    // Just the tag that the initiator reads is wrong; the connection keeps the number of the real
    // task.
    const int tag = fails() ? UnusedTag() : task.tag;
    connection_->to_initiator.insert(connection_->to_initiator.end(),
                                     {TAG, static_cast<uint8_t>(tag)});
  }
  // Leave() sometimes goes without saving. With at = 512 and saved_at = 0, the initiator is told
  // to go back, and the data start again at 0.
  if (task.at != task.saved_at) connection_->to_initiator.push_back(RESTORE_POINTER);
  task.at = task.saved_at;
  initiator_.on_reselected(task.target);
  proceed();
}

int ScsiBus::UnusedTag() const {
  int tag = 1;
  while (std::ranges::any_of(tasks_, [&](const auto& task) { return task.second.tag == tag; }))
    ++tag;
  return tag;
}

void ScsiBus::Free() {
  // A command that still exists goes on in its disk. After its status or an abort it is gone, and
  // nothing begins. The number is needed here, so the connection is dropped afterwards.
  if (const auto task = tasks_.find(connection_->task); task != tasks_.end()) Begin(task->first);
  connection_.reset();
  has_attention_ = false;
  initiator_.on_free();
  After(5, [this] { Arbitrate(); });
}

uint8_t ScsiBus::exchange(uint8_t out) {
  Connection& bus = *connection_;
  uint8_t in = 0;
  switch (bus.phase) {
    case DATA_OUT:
    case DATA_IN: {
      Task& task = tasks_.at(bus.task);
      in = task.data[task.at];
      if (bus.phase == DATA_OUT) task.data[task.at] = out;
      ++task.at;
      bus.requests = --bus.chunk > 0;
      return in;
    }
    case COMMAND:
      bus.command.push_back(out);
      break;
    case STATUS:
      in = tasks_.at(bus.task).status;
      // The command ends with its status byte, so that Free() finds no task to go on with.
      tasks_.erase(bus.task);
      bus.to_initiator = {COMMAND_COMPLETE};
      bus.leaves = true;
      break;
    case MESSAGE_OUT:
      bus.from_initiator.push_back(out);
      break;
    case MESSAGE_IN:
      in = bus.to_initiator.front();
      bus.to_initiator.pop_front();
      break;
  }
  // Outside of data each byte is requested singly, and the next one needs proceed().
  bus.requests = false;
  return in;
}

bool ScsiBus::fails() {
  // Until all disks are found the cable is good.
  return is_bad_ && last_task_ > 20 && disks_.random(50) == 0;
}

void ScsiBus::proceed() {
  After(1 + disks_.random(10), [this] {
    // An extra call does no harm in the middle of data, or while the disk works, when Begin() will
    // go on.
    if (connection_ && !connection_->requests && !connection_->waits) Continue();
  });
}

void ScsiBus::Enter(Phase phase) {
  connection_->phase = phase;
  connection_->requests = true;
  initiator_.on_request();
}

void ScsiBus::Continue() {
  Connection& bus = *connection_;
  // Message bytes pile up in from_initiator as long as attention is on; they are read together
  // once it is off.
  if (has_attention_) return Enter(MESSAGE_OUT);
  if (!bus.from_initiator.empty() && !TakeMessages(std::exchange(bus.from_initiator, {})))
    return Free();
  if (!bus.to_initiator.empty()) return Enter(MESSAGE_IN);
  if (bus.leaves) return Free();
  if (bus.task == 0) {
    // The first byte tells how many follow: 0x28 asks for nine more.
    if (bus.command.empty() || bus.command.size() < CommandSize(bus.command[0]))
      return Enter(COMMAND);
    const Talent& talent = talents_[bus.target];
    if (talent.asks && bus.is_identified &&
        !std::exchange(agreements_[bus.target].has_asked, true)) {
      bus.to_initiator = {EXTENDED, 3, RATE, talent.best.period, talent.best.offset};
      bus.asks = true;
      return Enter(MESSAGE_IN);
    }
    // Negotiate() clears this when the answer comes, which has to be before the command is taken.
    if (bus.asks) kern::finding("target %u gets no answer about its rate", bus.target);
    TakeCommand();
  }
  Task& task = tasks_.at(bus.task);
  // The disk gets time before the first data and after each part of them. A command that comes
  // back from Reselect() is in MESSAGE_IN, so it passes here and moves its next part.
  if (!task.has_begun || (task.at > 0 && task.at < task.data.size() && bus.phase <= DATA_IN)) {
    task.has_begun = true;
    if (task.may_disconnect && (disks_.random(8) > 0 || first_[bus.target])) return Leave(task);
    // Until Begin() clears this, proceed() does nothing.
    bus.waits = true;
    return Begin(bus.task);
  }
  // A command that answers data has to run before they move; one that takes data runs below, after
  // their last byte.
  if (!task.has_run && !task.sends) Run(task);
  if (fails()) {  // it is simply gone
    tasks_.erase(bus.task);
    return Free();
  }
  if (const size_t rest = task.data.size() - task.at; rest > 0) {
    // A part is even and shorter than the rest: with 10 bytes left it has 2, 4, 6 or 8. More than
    // 4 left keeps the limit for random() above 0.
    bus.chunk = task.may_disconnect && rest > 4 && disks_.random(3) == 0
                    ? 2 * (1 + disks_.random(static_cast<uint32_t>(rest / 2 - 1)))
                    : rest;
    return Enter(task.sends ? DATA_OUT : DATA_IN);
  }
  if (!task.has_run) Run(task);
  Enter(STATUS);
}

void ScsiBus::TakeCommand() {
  Connection& bus = *connection_;
  uint64_t& first = first_[bus.target];
  // first_ still names the failed command, but its task went away with its status. So this is the
  // command that follows the error, and it takes over the entry.
  const bool comes_after_error = first != 0 && !tasks_.contains(first);
  for (const auto& [id, task] : tasks_) {
    // A tag belongs to one command at a time. A command without a tag may not join others, except
    // after an error, when tagged ones may still be there.
    if (task.target == bus.target && (task.tag == bus.tag || (bus.tag < 0 && !comes_after_error)))
      kern::finding("target %u gets a command with tag %d while it has one with %d", bus.target,
                    bus.tag, task.tag);
  }
  bus.task = ++last_task_;
  if (comes_after_error) first = bus.task;
  Task& task = tasks_[bus.task] = {bus.target, bus.tag, bus.may_disconnect, bus.command};
  // Shorter commands are filled up with zeros, so the disk sees 12 bytes each time.
  task.cdb.resize(12);
  task.data.resize(disks_.at(task.target)->data_out_length(task.cdb));
  task.sends = !task.data.empty();
  if (task.tag < 0 || comes_after_error || disks_.random(50) > 0) return;
  task.status = IS_FULL;
  // Marked as done and without data, it goes straight to its status and the disk never sees it.
  task.has_begun = task.has_run = true;
  task.data.clear();
}

/// Off the bus while the disk works.
void ScsiBus::Leave(Task& task) {
  connection_->to_initiator = {DISCONNECT};
  if (task.at != task.saved_at && disks_.random(4) > 0) {
    // SAVE_POINTER has to arrive before DISCONNECT. Without it saved_at stays behind, and
    // Reselect() goes back there.
    connection_->to_initiator.push_front(SAVE_POINTER);
    task.saved_at = task.at;
  }
  connection_->leaves = true;
  Enter(MESSAGE_IN);
}

/// Lets the disk work for a command.
void ScsiBus::Begin(uint64_t id) {
  disks_.schedule([this, id] {
    // An abort or a reset may have removed it meanwhile.
    if (!tasks_.contains(id)) return;
    if (connection_ && connection_->task == id) {
      connection_->waits = false;
      // Left in a data phase, Continue() would pause for the disk again instead of moving the next
      // part.
      connection_->phase = COMMAND;
      return Continue();
    }
    ready_.push_back(id);
    Arbitrate();
  });
}

void ScsiBus::Run(Task& task) {
  Disk::Outcome outcome = disks_.execute(task.target, task.cdb, task.data);
  task.status = outcome.status;
  task.has_run = true;
  if (!task.sends) task.data = std::move(outcome.data);
  // A failure claims the target for this command. A success gives the target free only if this
  // command held it; other commands leave the entry alone.
  if (task.status == CHECK_CONDITION || first_[task.target] == connection_->task)
    first_[task.target] = task.status == CHECK_CONDITION ? connection_->task : 0;
}

/// False when they end the connection.
bool ScsiBus::TakeMessages(const Bytes& messages) {
  Connection& bus = *connection_;
  for (size_t i = 0; i < messages.size(); ++i) {
    const uint8_t message = messages[i];
    // The top bit alone marks this message: 0xC0 lets the target disconnect, 0x80 doesn't.
    if (message & IDENTIFY) {
      bus.is_identified = true;
      bus.may_disconnect = message & 0x40;
    } else if ((message & 0xFC) == TAG && i + 1 < messages.size()) {
      ++i;
      if (talents_[bus.target].knows_tags) {
        bus.tag = messages[i];
      } else {
        // The tag stays -1, so the command counts as one without a tag.
        bus.to_initiator = {REJECT};
      }
    } else if (message == EXTENDED && i + 2 < messages.size()) {
      // The second byte counts those after it: a rate message with 3 there has 5 bytes, of which
      // the next line skips 4 and the loop the last.
      Negotiate({&messages[i], std::min<size_t>(messages.size() - i, 2u + messages[i + 1])});
      i += 1u + messages[i + 1];
    } else if (message == ABORT || message == RESET_DEVICE) {
      std::erase_if(tasks_, [&](const auto& entry) { return entry.second.target == bus.target; });
    } else if (message == ABORT_TAG) {
      tasks_.erase(bus.task);
    } else if (message != NO_OPERATION && message != REJECT) {
      kern::finding("target %u gets the message %#x", bus.target, message);
    }
    if (message == ABORT || message == RESET_DEVICE || message == ABORT_TAG) {
      // Arbitrate() looks up the numbers in ready_ with at(), which throws if a task is gone.
      std::erase_if(ready_, [&](uint64_t id) { return !tasks_.contains(id); });
      return false;
    }
  }
  return true;
}

/// A target takes what it is offered, takes less, or doesn't know what this is about.
void ScsiBus::Negotiate(std::span<const uint8_t> request) {
  Agreement& agreed = agreements_[connection_->target];
  const Talent& talent = talents_[connection_->target];
  std::deque<uint8_t>& answer = connection_->to_initiator;
  if (std::exchange(connection_->asks, false)) {  // this is the answer
    // An offset of 0 goes with any period. Otherwise, for a best rate of 12 and 15, the answer 25
    // and 8 is fine, but a period of 10 or an offset of 16 is not.
    if (request.size() != 5 || request[2] != RATE ||
        (request[4] > 0 && request[3] < talent.best.period) || request[4] > talent.best.offset)
      kern::finding("target %u gets a wrong answer about its rate", connection_->target);
    agreed.period = request[3];
    agreed.offset = request[4];
    return;
  }
  if (request.size() == 4 && request[2] == WIDTH && talent.knows_width) {
    // A new width sets period and offset back to 0, so the rate has to be agreed again. has_asked
    // is kept, or the target would ask a second time.
    agreed = {.is_wide = talent.best.is_wide && request[3] == 1, .has_asked = agreed.has_asked};
    answer = {EXTENDED, 2, WIDTH, agreed.is_wide};
  } else if (request.size() == 5 && request[2] == RATE && talent.knows_rate) {
    // The slower side decides: 10 and 20 against a best of 12 and 15 gives 12 and 15, while 25 and
    // 8 stays as it is.
    agreed.period = std::max(request[3], talent.best.period);
    agreed.offset = std::min(request[4], talent.best.offset);
    answer = {EXTENDED, 3, RATE, agreed.period, agreed.offset};
  } else {
    answer = {REJECT};
  }
}

}  // namespace sim
