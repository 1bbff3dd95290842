/*
 * Plays or records a section of another audio object, the child, as a file of settings describes
 * it. open() creates the child and reads the offset, start position and length; the position then
 * runs through silence up to the offset and through the child's sound after it. `child_active_`
 * tells whether the child is in use: the buffer methods set it after bringing the child to the
 * right place, and the section's end or a seek before the offset clears it. Recording saves the
 * settings at its first buffer and again in close().
 */
#include "formats/audioio-vwf.h"

#include <algorithm>
#include <cmath>

#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"

namespace {

constexpr int kMaxNesting = 8;
// Keeps the product with the sample rate far inside 64 bits, whatever number the file holds.
constexpr double kMaxSeconds = 1e9;

constexpr MODULE_LOG Log("audioio-vwf");

/// A wrapper may stand for another one, but not for itself. Counts those inside one another.
class NESTING {
 public:
  NESTING() { ++depth_; }
  ~NESTING() { --depth_; }
  NESTING(const NESTING&) = delete;
  NESTING& operator=(const NESTING&) = delete;

  bool is_too_deep() const { return depth_ > kMaxNesting; }

 private:
  static thread_local int depth_;
};

// Nesting follows the call stack, so threads must count apart.
thread_local int NESTING::depth_ = 0;

}  // namespace

VWFFILE::~VWFFILE() {
  if (is_open()) close();
}

void VWFFILE::open() {
  // Lives until open() returns, so a wrapper opened as the child counts one deeper. One that names
  // itself is thus refused at the ninth level instead of calling itself without end.
  const NESTING nesting;
  if (nesting.is_too_deep())
    throw SETUP_ERROR(SETUP_ERROR::unexpected,
                      "AUDIOIO-VWF: Too many wave wrappers inside one another.");
  child_active_ = write_failed_ = false;
  vwf_file_ = RESOURCE_FILE(label());
  source_ = source_in(vwf_file_);
  if (source_.empty()) throw VMR_ERROR("AUDIOIO-VWF", "Invalid file name; unable to open file.", 1);
  looping_ = vwf_file_.resource_is_true("looping");

  std::unique_ptr<AUDIO_IO> object = factory_(source_);
  if (!object)
    throw SETUP_ERROR(SETUP_ERROR::unexpected, "AUDIOIO-VWF: Couldn't open child object.");
  Log(VMR_LOGGER::OBJECTS, "AUDIOIO-VWF: Opening vwf-child:", object->label(), ".");
  set_child(std::move(object));
  pre_child_open();
  child()->open();
  post_child_open();

  // Only possible now: read_time() needs the rate of the opened child.
  offset_ = read_time("offset");
  start_ = read_time("start-position");
  length_ = read_time("length");
  // Streams of unknown length have 0 here.
  const int64_t rest = std::max<int64_t>(child()->length_in_samples() - start_.samples(), 0);
  // With 1000 samples in the child and a start at 200, 800 are left: a length of 0 or 900 becomes
  // 800, and 500 stays. If nothing is known to be left, the given length stays.
  if (length_.samples() == 0 || (rest > 0 && rest < length_.samples())) length_.set_samples(rest);
  set_length_in_samples(offset_.samples() + length_.samples());
  part_.set_number_of_channels(child()->channels());
  part_.set_length_in_samples(child()->buffersize());
  AUDIO_IO::open();
}

void VWFFILE::close() {
  AUDIO_IO_PROXY::close();
  // Must come before the flag is cleared, as an old length is reset only while the child is
  // active.
  if (io_mode() != io_read) write_vwf_data();
  child_active_ = false;
}

/// Without a source, "folder/take.1.vwf" stands for "folder/take.wav"; one without a dot for
/// nothing.
std::string VWFFILE::source_in(const RESOURCE_FILE& file) const {
  const std::string source = file.resource("source");
  if (!source.empty()) return source;
  const size_t name = label().rfind('/') + 1;  // 0 without a folder
  // The search begins at the name, because a folder may have a dot too: "a.b/take" stands for
  // nothing.
  const size_t dot = label().find('.', name);
  return dot == label().npos ? "" : hxu_escape_argument(label().substr(0, dot) + ".wav");
}

std::string VWFFILE::file_name() const {
  if (is_open()) return child()->file_name();
  const NESTING nesting;
  const std::string source = source_in(RESOURCE_FILE(label()));
  // The object made below may be a wrapper that asks its own source in turn, so the depth counts
  // here as well.
  if (source.empty() || nesting.is_too_deep()) return "";
  const std::unique_ptr<AUDIO_IO> object = factory_(source);
  return object ? object->file_name() : "";
}

/// To the nearest sample of the child: what was written comes back as it was.
VMR_AUDIO_TIME VWFFILE::read_time(const std::string& key) const {
  const double seconds = hxu_string_to_double(vwf_file_.resource(key));
  const int rate = child()->samples_per_second();
  // At 44100 samples per second, 0.000023 seconds make 1.0143, which is sample 1. Negative times
  // become 0.
  return {std::llround(std::clamp(seconds, 0.0, kMaxSeconds) * rate), rate};
}

/// Settings that don't apply are only written over old ones.
void VWFFILE::write_vwf_data() {
  const auto write = [this](const char* key, bool applies, const std::string& value) {
    if (applies || vwf_file_.has(key)) vwf_file_.set_resource(key, value);
  };
  const auto write_time = [&write](const char* key, const VMR_AUDIO_TIME& time) {
    write(key, time.samples() != 0, hxu_number_to_string(time.seconds(), 6));
  };
  vwf_file_.set_resource("source", source_);
  write_time("offset", offset_);
  write_time("start-position", start_);
  // A recording counts up to its end.
  if (child_active_) write_time("length", {});
  write("looping", looping_, looping_ ? "true" : "false");
  vwf_file_.save();
  // Changes that are still pending after save() mean that it failed.
  if (vwf_file_.is_modified()) report_error("Unable to write \"" + label() + "\".");
}

int64_t VWFFILE::child_position() const {
  // With a start at 100 and an offset of 50, position 60 is the child's sample 110.
  return start_.samples() + position_in_samples() - offset_.samples();
}

void VWFFILE::read_buffer(SAMPLE_BUFFER* buffer) {
  const int64_t end = offset_.samples() + length_.samples();
  const bool has_end = length_.samples() > 0;
  // Checked once per buffer. With an offset of 1000 and buffers of 512, the first two are silent;
  // the child joins at 1024, sought to 24 samples behind its start, and so keeps in step with the
  // position.
  if (!child_active_ && position_in_samples() >= offset_.samples() &&
      (!has_end || position_in_samples() < end)) {
    Log(VMR_LOGGER::OBJECTS, "(audioio-vwf) child-object activated", label());
    child_active_ = true;
    child()->seek_position_in_samples(child_position());
  }
  const bool reaches_end = has_end && position_in_samples() + buffersize() >= end;
  if (!child_active_) {
    buffer->set_number_of_channels(channels());
    buffer->set_length_in_samples(buffersize());
    buffer->silence();
  } else if (reaches_end && looping_) {
    read_around_loop(buffer);
    return;
  } else {
    child()->read_buffer(buffer);
  }
  move_position_in_samples(buffer->length_in_samples());
  if (child_active_ && reaches_end) {
    child_active_ = false;
    // The child knows nothing of the section's end, so what it delivered beyond that is silenced:
    // with the end at 1000, a buffer of 512 read at 600 reaches 1112, and its samples from 400 on
    // become silent.
    const int64_t excess = std::max<int64_t>(position_in_samples() - end, 0);
    const int length = buffer->length_in_samples();
    buffer->silence_range(static_cast<int>(std::max<int64_t>(length - excess, 0)), length);
  }
}

/// The loop may be shorter than the buffer.
void VWFFILE::read_around_loop(SAMPLE_BUFFER* buffer) {
  // Fills the buffer piece by piece, none of which crosses the loop's end. With a loop of 300, a
  // buffer of 512 and a position 200 into the loop, the pieces are 100, 300 and 112.
  const int wanted = buffersize();
  const int64_t end = offset_.samples() + length_.samples();
  buffer->set_number_of_channels(channels());
  buffer->set_length_in_samples(wanted);
  int filled = 0;
  for (bool at_start = false; filled < wanted;) {
    const int part =
        static_cast<int>(std::min<int64_t>(wanted - filled, end - position_in_samples()));
    child()->set_buffersize(part);
    child()->read_buffer(&part_);
    const int count = part_.length_in_samples();
    // Nothing to read even at the loop's start: without this, the jumps back would never end.
    if (count == 0 && at_start) break;
    buffer->copy_range(part_, 0, count, filled);
    filled += count;
    move_position_in_samples(count);
    // A child that gives less than was asked for also goes back to the start, before the nominal
    // end.
    at_start = count < part || position_in_samples() >= end;
    if (!at_start) continue;
    child()->seek_position_in_samples(start_.samples());
    set_position_in_samples(offset_.samples());
  }
  // The pieces changed the child's buffer size, on which its later reads depend. The result is
  // shorter than wanted only if the loop gave nothing.
  child()->set_buffersize(wanted);
  buffer->set_length_in_samples(filled);
}

void VWFFILE::write_buffer(SAMPLE_BUFFER* buffer) {
  if (!child_active_) {
    if (child()->length_in_samples() == 0) {
      // An empty child has no place yet: the recording begins where the position is, and this must
      // be known before child_position() is used.
      offset_ = position();
      Log(VMR_LOGGER::OBJECTS, "(audioio-vwf) found child_offset_rep ", offset_.seconds(), ".");
    }
    // Before the offset there is no place in the child for the sound. finished() is then true
    // until another try, at or behind the offset, clears the flag.
    write_failed_ = position_in_samples() < offset_.samples();
    if (write_failed_) {
      report_error("Unable to record before the beginning of \"" + child()->label() + "\".");
      return;
    }
    child_active_ = true;
    child()->seek_position_in_samples(child_position());
    write_vwf_data();  // the recording keeps its place also when this program is killed
  }
  child()->write_buffer(buffer);
  move_position_in_samples(buffer->length_in_samples());
  // Recording over the middle of old sound must not shorten the whole.
  set_length_in_samples(std::max(length_in_samples(), position_in_samples()));
}

bool VWFFILE::finished() const {
  if (child()->finished() || write_failed_) return true;
  // A loop has no end of its own, and without a length only the child can tell the end.
  if (io_mode() != io_read || looping_ || length_.samples() == 0) return false;
  return position_in_samples() > offset_.samples() + length_.samples();
}

void VWFFILE::seek_position() {
  // Before a recording's first buffer the child can stay where it is, since write_buffer() seeks
  // it when it starts.
  if (!is_open() || (io_mode() != io_read && !child_active_)) return;
  const int64_t offset = offset_.samples(), length = length_.samples();
  // Folds the position back into the loop: with an offset of 100 and a length of 300, 850 is 750
  // behind the offset, 150 into the loop, and becomes 250.
  if (looping_ && length > 0 && position_in_samples() >= offset + length)
    set_position_in_samples(offset + (position_in_samples() - offset) % length);
  if (position_in_samples() < offset) {
    // Makes read_buffer() give silence again and seek the child anew once the offset is reached.
    child_active_ = false;
    child()->seek_position_in_samples(start_.samples());
  } else {
    child()->seek_position_in_samples(child_position());
  }
}
