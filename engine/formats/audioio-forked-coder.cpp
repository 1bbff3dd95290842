/*
 * Moves samples between the engine and a child program. open() checks the file, settles the format
 * and tries the encoder; the real program starts with the first read_samples() or write_samples().
 * From then on stream_position_ tells where the child has got to, and reading compares it with the
 * wanted position to choose between dropping sound and starting anew. triggered_rep, finished_rep
 * and complete_rep carry the state between transfers, seeks and flush().
 */
#include "formats/audioio-forked-coder.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

AUDIO_IO_FORKED_CODER::~AUDIO_IO_FORKED_CODER() {
  // The derived part is already gone here, so the call names this class's version outright.
  if (is_open()) AUDIO_IO_FORKED_CODER::close();
}

void AUDIO_IO_FORKED_CODER::log_start_failure(const std::string& command,
                                              const std::string& hint) const {
  kind_.log(kind_.start_failure_level, "Can't start process \"", command, "\". ", hint,
            "Please check your ~/.volmira/volmirarc.");
}

void AUDIO_IO_FORKED_CODER::set_integer_format(int bits, int endianness) {
  set_sample_format_string(hxu_number_to_string(bits));
  set_sample_endianness(endianness);
}

std::string AUDIO_IO_FORKED_CODER::valid_bitrate(const std::string& text) {
  const int bitrate = hxu_string_to_int(text);
  return hxu_number_to_string(bitrate > 0 ? bitrate : 128000);
}

void AUDIO_IO_FORKED_CODER::examine_input() {
  std::error_code error;
  // With an error_code, exists() answers false instead of throwing when the path can't be queried,
  // so that case ends in the same SETUP_ERROR.
  if (!std::filesystem::exists(file_name(), error) && !is_url())
    throw SETUP_ERROR(SETUP_ERROR::io_mode,
                      std::string(kind_.error_prefix) + "Can't open file " + file_name() + ".");
}

/// The encoder would tell only at its end.
void AUDIO_IO_FORKED_CODER::examine_output() const {
  const std::filesystem::path path = file_name(), folder = path.parent_path();
  std::error_code ignored;
  // An existing file is tested itself. For a new one its folder counts: "a/b.ogg" tests "a", and
  // "b.ogg" tests ".".
  const std::filesystem::path place = std::filesystem::exists(path, ignored) ? path
                                      : folder.empty()                       ? "."
                                                                             : folder;
  if (access(place.c_str(), W_OK) != 0)
    throw SETUP_ERROR(SETUP_ERROR::io_mode, std::string(kind_.error_prefix) + "Can't open file " +
                                                file_name() + " for writing.");
}

/// Encodes a moment of silence into a file of its own: some encoders empty the old take before they
/// refuse its format. That file exists when the take does, since others refuse any that exists.
/// Without memory for it, the take itself has to show it.
void AUDIO_IO_FORKED_CODER::try_encoder() {
  // The trial file keeps the real ending, as an encoder may choose its format by it.
  const std::string ending = std::filesystem::path(file_name()).extension();
  std::string file = "/dev/shm/volmira-XXXXXX" + ending;
  const int descriptor = mkstemps(file.data(), static_cast<int>(ending.size()));
  if (descriptor < 0) return;
  constexpr off_t kRoom = 1 << 20;
  // Reserving 1 MiB and giving it back shows that there is room, so that a full memory disk isn't
  // taken for a refused format.
  const bool has_room = posix_fallocate(descriptor, 0, kRoom) == 0 && ftruncate(descriptor, 0) == 0;
  ::close(descriptor);
  std::error_code ignored;
  if (!std::filesystem::exists(file_name(), ignored)) unlink(file.c_str());
  if (has_room) {
    start_coder(file);
    constexpr size_t kFrames = 1024;
    stream_.write_bytes(std::string(kFrames * frame_size(), '\0').data(), kFrames * frame_size());
    // Closes the pipe and waits for the encoder, so that its exit status has reached take_error()
    // below.
    stream_.clean_child();
  }
  unlink(file.c_str());
  if (const std::string error = stream_.take_error(); !error.empty())
    throw SETUP_ERROR(SETUP_ERROR::sample_format,
                      std::string(kind_.error_prefix) + "Can't open file " + file_name() +
                          " for writing: " + hxu_replace_all(error, file, file_name()) + ".");
}

void AUDIO_IO_FORKED_CODER::open() {
  // Without %f the command doesn't name the file, so both the check and the trial are left out.
  const bool writes_file =
      io_mode() != io_read && kind_.output_command.find("%f") != std::string::npos;
  if (io_mode() == io_read) {
    examine_input();
    if (is_url())
      kind_.log(VMR_LOGGER::OBJECTS, "Found url; protocol '",
                file_name().substr(0, file_name().find("://")), "'.");
  }
  if (writes_file) examine_output();
  // Has to come before the trial, since start_coder() puts bits, channels and rate into the
  // command.
  adapt_format();
  if (writes_file) try_encoder();
  set_interleaved_channels(true);
  triggered_rep = finished_rep = complete_rep = false;
  if (io_mode() != io_read) set_length_in_samples(0);
  AUDIO_IO_BUFFERED::open();
}

void AUDIO_IO_FORKED_CODER::close() {
  stop_coder();
  AUDIO_IO_BUFFERED::close();
}

void AUDIO_IO_FORKED_CODER::flush(bool ended) {
  if (!ended || !triggered_rep) return;
  stop_coder();
  // finished_rep is set if the encoder failed, now or in an earlier write, so only a file written
  // without an error can be begun again by seeking.
  complete_rep = !finished_rep;
}

void AUDIO_IO_FORKED_CODER::start_coder(const std::string& file) {
  const bool reads = io_mode() == io_read;
  // Filling a field replaces it in the stream's copy, so each start needs a fresh copy of the
  // template.
  stream_.set_fork_command(reads ? kind_.input_command : kind_.output_command);
  fill_fields(stream_);
  if (reads) kind_.log(VMR_LOGGER::OBJECTS, stream_.fork_command());
  stream_.set_fork_file_name(file);
  stream_.set_fork_field("%E", sample_endianness() == se_little ? "little" : "big");
  stream_.set_fork_field("%I", sample_coding() == sc_unsigned ? "unsigned" : "signed");
  stream_.set_fork_bits(bits());
  stream_.set_fork_channels(channels());
  stream_.set_fork_samples_per_second(samples_per_second());
  stream_.set_fork_pipe_name();
  if (reads)
    stream_.fork_child_for_read();
  else
    stream_.fork_child_for_write();
}

void AUDIO_IO_FORKED_CODER::end_coder() {
  if (stream_.pid_of_child() != 0)
    kind_.log(VMR_LOGGER::OBJECTS, kind_.cleaning_child, stream_.pid_of_child(), ".");
  stream_.clean_child();
  const std::string error = stream_.take_error();
  // A decoder's message is taken and dropped here, because read_samples() reports its errors
  // itself.
  if (io_mode() == io_read || error.empty()) return;
  finished_rep = true;
  report_transfer_error(error);
}

void AUDIO_IO_FORKED_CODER::stop_coder() {
  end_coder();
  // Lets the next transfer start a new program, which end_coder() alone doesn't.
  triggered_rep = false;
}

void AUDIO_IO_FORKED_CODER::seek_position() {
  if (io_mode() != io_read) {
    if (complete_rep && position_in_samples() == 0) finished_rep = false;
    if (triggered_rep) follow_position(stream_position_);
    return;
  }
  finished_rep = false;
  if (!is_url()) return;  // the next read goes there
  stop_coder();
  set_position_in_samples(0);
}

int AUDIO_IO_FORKED_CODER::read_samples(unsigned char* target, int frames) {
  if (frames == 0) return 0;
  const int64_t start = decoder_start();
  // A new decoder is needed when none runs, when the position lies behind the stream, or when a
  // fresh one would begin further on than the present one is. With the stream at 1000, the
  // position at 5000 and a start at 3000, restarting drops 2000 frames instead of 4000.
  if (!triggered_rep || position_in_samples() < stream_position_ || stream_position_ < start) {
    stop_coder();
    start_coder(file_name());
    triggered_rep = true;
    stream_position_ = start;
  }
  const size_t wanted = static_cast<size_t>(frames) * frame_size();
  // In bytes: 4800 frames ahead in 16-bit stereo are 19200 bytes to drop. If the sound ends within
  // them, count is 0 and the branch for the end follows.
  const int64_t ahead = (position_in_samples() - stream_position_) * frame_size();
  const size_t count = stream_.skip_bytes(ahead) ? stream_.read_bytes(target, wanted) : 0;
  const int read = static_cast<int>(count / frame_size());
  if (count < wanted) {
    const bool is_empty = read == 0 && position_in_samples() == 0;
    if (is_empty) log_start_failure(decoder_description());
    // The exit status is known only once the child has ended; without this wait take_error() could
    // miss a failure.
    stream_.wait_for_end();
    if (const std::string error = stream_.take_error(); !error.empty())
      report_transfer_error(error);
    else if (is_empty)
      report_transfer_error("there is no sound in it");
    finished_rep = true;
    triggered_rep = false;
  }
  // Counted from the wanted position, because the dropped part is behind the decoder, too.
  stream_position_ = position_in_samples() + read;
  return read;
}

void AUDIO_IO_FORKED_CODER::write_samples(const unsigned char* source, int frames) {
  if (frames == 0 || finished_rep) return;
  if (complete_rep && position_in_samples() != 0) {
    finished_rep = true;
    return report_transfer_error("it is complete, and only its beginning can be written anew");
  }
  if (!triggered_rep) {
    if (kind_.encoder)
      kind_.log(VMR_LOGGER::INFO, "Starting to encode ", label(), " with ", kind_.encoder, ".");
    stop_coder();
    start_coder(file_name());
    triggered_rep = true;
    complete_rep = false;
    stream_position_ = position_in_samples();
  }
  if (encode(source, frames)) {
    stream_position_ += frames;
    return;
  }
  report_write_failure();
  end_coder();
  // end_coder() sets finished_rep when it has reported the child's own reason, so the general
  // message appears only when there was none.
  if (!finished_rep) report_transfer_error("its encoder has ended");
  finished_rep = true;
}
