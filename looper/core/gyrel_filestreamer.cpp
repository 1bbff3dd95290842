/*
 * Records the mix with two threads that share a ring of pieces. The audio thread copies the output
 * and the pulses' times into the piece at filled_ and hands it over once it holds a tenth of a
 * second; the encoder thread takes the piece at written_, writes it and gives it back. Beginnings
 * and ends travel through the ring as flags, so files open and close in the order of the commands.
 * When a file fails, the encoder thread posts the end of that recording to the audio thread. Only
 * the status for the display needs a lock.
 */
#include "looper/core/gyrel_filestreamer.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <cstdlib>
#include <system_error>
#include <utility>

#include "looper/core/gyrel_config.h"
#include "looper/events/gyrel_event.h"

namespace {

constexpr size_t kPieces = 200;  ///< that sound can fill while the disk stands still
constexpr size_t kReserve = 10;  ///< more of them, for recordings that begin and end meanwhile

constexpr char kTimingHeader[] =
    "[Mixer]\n0=1.000000\n1=1.000000\nSource Is Mute=0\nSource Is Solo=0\n\n"
    "[Markers for track 0]\n";

/// A WAV file's header counts no more bytes, so another file follows.
constexpr uint64_t kMaxWav = 0xffff'0000;

}  // namespace

FileStreamer::FileStreamer(Gyrel& app)
    : Processor(app), piecelen_(app.srate / 10), pieces_(kPieces + kReserve) {
  for (Piece& piece : pieces_) {
    // A piece is handed over only after the period that fills it, so there must be room for one
    // more period. At 48000 Hz with periods of 1024 frames, four make 4096, less than 4800, and
    // the fifth makes 5120.
    piece.left.resize(piecelen_ + app.fragmentsize);
    if (app.cfg->IsStereoMaster()) piece.right.resize(piece.left.size());
  }
  if (!encoder_.Start("FILESTREAMER", 0x20000, [this] { Encode(); })) {
    std::puts("(FILESTREAMER) pthread_create failed, exiting");
    std::exit(1);
  }
  app.emg->ListenEvent(this, nullptr, T_EV_ToggleDiskOutput);
  app.emg->ListenEvent(this, nullptr, T_EV_PulseSync);
}

FileStreamer::~FileStreamer() {
  app_.emg->UnlistenEvent(this, nullptr, T_EV_ToggleDiskOutput);
  app_.emg->UnlistenEvent(this, nullptr, T_EV_PulseSync);
  // The first wait empties the ring, so Toggle finds room for the piece that carries the end. The
  // second wait lets the encoder thread close the files with it.
  WaitForDisk();
  if (writes_) Toggle();
  WaitForDisk();
}

void FileStreamer::WaitForDisk() {
  for (uint32_t written; (written = written_) != filled_;) written_.wait(written);
}

FileStreamer::Status FileStreamer::GetStatus() const {
  const std::lock_guard lock(status_lock_);
  return status_;
}

void FileStreamer::ReceiveEvent(Event& ev, EventProducer*) {
  if (ev.GetType() == T_EV_ToggleDiskOutput) {
    if (app_.cfg->showdebug) std::puts("CORE: Received ToggleDiskOutputEvent");
    return app_.queue->Post([this] { Toggle(); });
  }
  // A pulse, in the audio thread.
  if (!writes_) return;
  ++nbeats_;
  Piece& piece = GetPiece();
  if (piece.num_marks < piece.marks.size())
    piece.marks[piece.num_marks++] = {app_.rp->samplecnt - startcnt_, nbeats_};
}

void FileStreamer::Toggle() {
  // While a recording runs, at least one piece is free, because process leaves the reserve alone
  // and only an end takes from it. So an end is never refused here, but a beginning can be.
  if (GetRoom() == 0) return;  // even the reserve is used up
  writes_ = !writes_;
  Piece& piece = GetPiece();
  if (writes_) {
    // The beginning takes no piece of its own: the mark lies on the next one to be filled. If the
    // end comes before that is full, the same piece carries both marks.
    piece.begins = true;
    ++streams_;
    startcnt_ = app_.rp->samplecnt;
    nbeats_ = 0;
    lost_ = 0;
  } else {
    piece.ends = true;
    // The unfinished tenth is dropped, with its marks and the silence due before it.
    piece.len = piece.num_marks = piece.lost = 0;
    HandOver();
  }
}

void FileStreamer::HandOver() {
  // From here on the piece is the encoder thread's, and GetPiece answers the next one.
  ++filled_;
  encoder_.WakeUp();
}

void FileStreamer::process(bool pre, nframes_t len, AudioBuffers& ab) {
  if (pre || !writes_) return;
  if (GetRoom() <= kReserve) {
    lost_ += len;
    return;
  }
  Piece& piece = GetPiece();
  // What was lost belongs before the first frame of a piece, so it is noted only when the piece is
  // still empty. The encoder thread puts silence there, and later sound and marks keep their
  // places in time.
  if (piece.len == 0) piece.lost = std::exchange(lost_, 0);
  std::copy_n(ab.out.left, len, piece.left.data() + piece.len);
  if (ab.out.right) std::copy_n(ab.out.right, len, piece.right.data() + piece.len);
  piece.len += len;
  if (piece.len >= piecelen_) HandOver();
}

void FileStreamer::Encode() {
  while (written_ != filled_) {
    Piece& piece = pieces_[written_ % pieces_.size()];
    if (piece.begins) {
      ++opened_;
      fileofs_ = 0;
      Open();
    }
    // Without an encoder, after a failure, pieces still pass through and are given back unwritten
    // until one begins another recording.
    if (enc_) Write(piece);
    if (enc_ && piece.ends) Close(true);
    // The piece must be blank before written_ is raised, since the audio thread may fill it right
    // afterwards.
    piece.begins = piece.ends = false;
    piece.len = piece.num_marks = piece.lost = 0;
    ++written_;
    written_.notify_all();
  }
}

void FileStreamer::Open() {
  const GyrConfig& cfg = *app_.cfg;
  if (cfg.librarypath.empty()) {
    std::puts("CORE: ERROR: Library path not set in configuration!");
  } else if (const std::string name = OpenFiles(); name.empty()) {
    std::puts("DISK: Error writing output file.");
  } else {
    std::puts("DISK: Initialize streamer.");
    Show({name});
    wholesize_ = 0;
    WriteTiming(kTimingHeader);
    enc_ = NewFileEncoder(cfg.streamoutformat, cfg, app_.srate, cfg.IsStereoMaster());
    if (enc_->SetupFileForWriting(fileno(outfd_.get()))) return;
    return Close(false);
  }
  GiveUp();
  Show({.trouble = "The show isn't recorded: its file can't be opened"});
}

/// Answers the sound file's name; empty when there can be none.
std::string FileStreamer::OpenFiles() {
  // The x makes fopen fail with EEXIST instead of overwriting a file. That error leads to the next
  // number; any other one ends the search.
  const auto create = [](const std::string& path) { return File(std::fopen(path.c_str(), "wbx")); };
  const auto format = static_cast<size_t>(std::max(app_.cfg->streamoutformat, codec::VORBIS));
  for (;; ++writenum_) {
    const std::string live = app_.cfg->librarypath + "/live" + std::to_string(writenum_);
    std::string name = live + "." + kCodecNames[format];
    std::printf("DISK: Opening '%s' for streaming.\n", name.c_str());
    outfd_ = create(name);
    if (!outfd_ && errno != EEXIST) return {};
    if (!outfd_) {
      std::puts("DISK: File exists, trying another.");
      continue;
    }
    timingfd_ = create(live + ".wav.usx");
    if (timingfd_) return name;
    // Closing and removing the sound file can change errno, so it is looked at first. The sound
    // file goes because both files must have the same number.
    const bool exists = errno == EEXIST;
    outfd_.reset();
    std::remove(name.c_str());
    if (!exists) return {};
    std::puts("DISK: Timing file exists, trying another.");
  }
}

void FileStreamer::Write(Piece& piece) {
  const bool is_wav =
      app_.cfg->streamoutformat == codec::WAV || app_.cfg->streamoutformat == codec::AU;
  // The size is worked out before writing, with the silence included. With samples of 4 bytes in
  // stereo, a frame has 8 bytes, so a file takes up to 536862720 frames, about three hours at
  // 48000 Hz.
  const uint64_t bytes =
      (status_.frames + piece.lost + piece.len) * sizeof(sample_t) * (piece.right.empty() ? 1 : 2);
  if (is_wav && bytes > kMaxWav) {
    // This must precede Close, whose call of Show sets the frames back to 0.
    fileofs_ += status_.frames;
    Close(true);
    Open();
    if (!enc_) return;
  }
  if (!WriteSamples(piece)) return Close(false);
  std::string marks;
  for (size_t i = 0; i < piece.num_marks; ++i) {
    // Marks count from the beginning of the recording, but the file needs its own frames. With
    // 1000000 frames in earlier files, a mark at 1004800 is written as 4800.
    marks += std::to_string(piece.marks[i].markofs - fileofs_) + "=4 0 0.000000 lb" +
             std::to_string(piece.marks[i].number) + "\n";
  }
  WriteTiming(marks);
}

bool FileStreamer::WriteSamples(Piece& piece) {
  const auto write = [this](const sample_t* left, const sample_t* right, nframes_t n) {
    if (!enc_->WriteSamplesToDisk(left, right, n)) return false;
    struct stat file;
    if (fstat(fileno(outfd_.get()), &file) == 0) wholesize_ = file.st_size;
    const std::lock_guard lock(status_lock_);
    status_.frames += n;
    return true;
  };
  sample_t* const right = piece.right.empty() ? nullptr : piece.right.data();
  if (piece.lost > 0) {
    std::printf("DISK: WARNING: The disk was too slow, so there are %" PRIu64
                " frames of silence.\n",
                piece.lost);
    const std::vector<sample_t> silence(piecelen_);
    // Silence goes out in bits of at most one piece: 10000 lost frames become 4800, 4800 and 400.
    for (uint64_t left = piece.lost; left > 0;) {
      const nframes_t n = std::min<uint64_t>(left, piecelen_);
      if (!write(silence.data(), right ? silence.data() : nullptr, n)) return false;
      left -= n;
    }
  }
  if (piece.len == 0) return true;
  enc_->Preprocess(piece.left.data(), right, piece.len);
  return write(piece.left.data(), right, piece.len);
}

void FileStreamer::WriteTiming(const std::string& text) {
  if (!timingfd_ ||
      (std::fputs(text.c_str(), timingfd_.get()) >= 0 && std::fflush(timingfd_.get()) == 0))
    return;
  std::printf("DISK: ERROR: Couldn't write the pulses' times: %s\n",
              std::generic_category().message(errno).c_str());
  // The sound goes on without the timing file; later calls return at once.
  timingfd_.reset();
}

void FileStreamer::Close(bool whole) {
  std::puts("DISK: Closing streamer.");
  whole = whole && enc_->PrepareFileForClosing();
  // The error must be fetched while the encoder exists, and the encoder goes before the file that
  // it writes to.
  std::error_code error = enc_->GetError();
  enc_.reset();
  const int descriptor = fileno(outfd_.get());
  // Of what was written last, only a part may have got there.
  if (!whole) (void)!ftruncate(descriptor, wholesize_);
  if (fsync(descriptor) != 0) {
    whole = false;
    error.assign(errno, std::generic_category());
  }
  outfd_.reset();
  timingfd_.reset();
  ++writenum_;
  if (whole) {
    Show({});
    return void(std::puts("DISK: ..done"));
  }
  GiveUp();  // before anybody sees that it has ended, and starts another one
  const std::string reason = error ? error.message() : "its sound can't be written";
  const Status done = Show({.trouble = "The show isn't recorded: " + reason});
  std::printf("DISK: ERROR: '%s' ends after %" PRIu64 " frames! %s\n", done.name.c_str(),
              done.frames, reason.c_str());
}

/// Ends a recording that can't go on, so that the next command begins another one.
void FileStreamer::GiveUp() {
  // The number tells whether that recording still runs. If the third one fails but the musician
  // has already begun the fourth, streams_ is 4 and nothing is stopped.
  app_.queue->Post([this, stream = opened_] {
    if (writes_ && streams_ == stream) Toggle();
  });
}

/// Answers what was shown before.
FileStreamer::Status FileStreamer::Show(Status status) {
  const std::lock_guard lock(status_lock_);
  return std::exchange(status_, std::move(status));
}
