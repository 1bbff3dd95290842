/*
 * Saves one loop in small steps: a first pass hashes the samples, the hash names the file, a
 * second pass encodes the samples, and the disk thread then commits the result. Step keeps
 * whatever state the current stage answers, and a finished or failed writer stays as it is. Hash
 * and Write share ReadLoop, its buffers and rest_. Once Finish has handed over the commit, the
 * next Step must wait until the disk thread isn't busy.
 */
#include "looper/core/gyrel_loopwriter.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

namespace {

constexpr nframes_t kFragment = 10000;

}  // namespace

DiskThread::DiskThread() {
  const auto work = [this] {
    result_ = task_();
    // Cleared after result_ is written, so whoever sees IsBusy answer false can read the result.
    busy_ = false;
  };
  if (worker_.Start("DISK", 0x20000, work)) return;
  std::puts("DISK: pthread_create failed, exiting");
  std::exit(1);
}

// The task and the flag are set before the wakeup. Otherwise the worker could finish first, and
// setting busy_ afterwards would leave it busy for good.
void DiskThread::Start(std::function<std::error_code()> task) {
  task_ = std::move(task);
  busy_ = true;
  worker_.WakeUp();
}

LoopWriter::LoopWriter(Gyrel& app, DiskThread& disk, const Loop& loop, const LoopData& its_data)
    : serial(loop.serial),
      revision(loop.revision()),
      data(its_data),
      app_(app),
      disk_(disk),
      loop_(&loop),
      place_(*loop.blocks, 0),
      rest_(loop.blocks->GetTotalLen()),
      left_(kFragment),
      right_(loop.blocks->IsStereo() ? kFragment : 0),
      saved_(its_data),
      name_{app.cfg->librarypath + "/loop", {}, loop.name} {}

LoopWriter::State LoopWriter::Step() {
  switch (state_) {
    case State::kHashing:
      return state_ = Hash();
    case State::kWriting:
      return state_ = Write();
    case State::kClosing:
      return state_ = Close();
    default:
      return state_;
  }
}

// Past kWriting the test ends before loop_ is touched, so it depends on the order of the states.
// Once this has set kFailed, Step reads nothing more.
void LoopWriter::RefDeleted(const BlockChain& chain) {
  if (state_ > State::kWriting || loop_->blocks.get() != &chain) return;
  std::puts("DISK: Blocks deleted while saving- abort!");
  state_ = State::kFailed;
}

// Answers how many frames it got, which are whole and unchanged: 0 when an overdub has begun.
nframes_t LoopWriter::ReadLoop() {
  const nframes_t n = std::min(rest_, kFragment);
  place_.CopyFragment(left_.data(), right_.data(), n);
  place_.NextFragment(n);
  rest_ -= n;
  // Compared after the copy, so that an overdub that began during it is noticed too.
  return loop_->revision() == revision ? n : 0;
}

LoopWriter::State LoopWriter::Hash() {
  constexpr int kFragments = 20;
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kFragments && rest_ > 0; ++i) {
    const nframes_t n = ReadLoop();
    if (n == 0) return State::kChanged;
    // Left and right alternate by fragment, so a longer stereo loop's hash depends on kFragment:
    // another size would give the same sound another name.
    digest_.Add(left_.data(), n * sizeof(sample_t));
    if (!right_.empty()) digest_.Add(right_.data(), n * sizeof(sample_t));
  }
  hashtime_ += std::chrono::steady_clock::now() - start;
  return rest_ > 0 ? State::kHashing : Open();
}

LoopWriter::State LoopWriter::Open() {
  std::printf("HASH TIME: %f ms\n", hashtime_.count());
  hash_ = digest_.Get();
  name_.hash = GetHashText(hash_);
  const codec format = std::max(app_.cfg->loopoutformat, codec::VORBIS);
  path_ = name_.GetFilename() + "." + kCodecNames[static_cast<size_t>(format)];
  std::printf("DISK: Opening '%s' for saving.\n", path_.c_str());
  if (IsInLibrary(format)) {
    std::puts("DISK: ERROR: MD5 collision while saving loop- file exists!");
    return Finish();
  }
  audio_.emplace(path_);
  if (audio_->error()) {
    std::puts(
        "DISK: ERROR: Couldn't open file! Does the folder exist and do you have write permission?");
    return Fail(audio_->error());
  }
  enc_ = NewFileEncoder(format, *app_.cfg, app_.srate, loop_->blocks->IsStereo());
  if (!enc_->SetupFileForWriting(audio_->descriptor())) return Fail(enc_->GetError());
  // Counts the full length again for the second pass; place_ goes on from where hashing left it.
  rest_ = loop_->blocks->GetTotalLen();
  return State::kWriting;
}

// A stump that something else has left under this name doesn't count.
bool LoopWriter::IsInLibrary(codec format) const {
  const InputFile file(path_);
  if (file.descriptor() < 0) return false;
  const auto dec = NewFileDecoder(format, file.descriptor(), app_.srate);
  return dec && dec->IsStereo() == loop_->blocks->IsStereo() &&
         dec->GetLength() == loop_->blocks->GetTotalLen();
}

LoopWriter::State LoopWriter::Write() {
  const nframes_t n = ReadLoop();
  if (n == 0) return State::kChanged;
  if (!enc_->WriteSamplesToDisk(left_.data(), right_.empty() ? nullptr : right_.data(), n))
    return Fail(enc_->GetError());
  if (rest_ > 0) return State::kWriting;
  return enc_->PrepareFileForClosing() ? Finish() : Fail(enc_->GetError());
}

// The sound comes last: whoever finds it finds all that belongs to it.
LoopWriter::State LoopWriter::Finish() {
  const std::string path = name_.GetFilename() + ".xml";
  // With a smooth old file, a pulselen of 48 stays although the new one is 96. An old 0 gives way
  // to 96, but stays if the new one is 0 too.
  const auto old = ReadLoopText(ReadSmallFile(path).value_or(""));
  // The same sound keeps its first tempo, which other scenes may need.
  if (old && old->is_smooth && (old->pulselen > 0 || data.pulselen == 0)) {
    saved_ = *old;
  } else {
    sidecar_.emplace(path);
    sidecar_->Write(GetLoopText(saved_));
  }
  // Runs in the disk thread and uses this object, which has to live until the task ends. With
  // neither a sidecar nor audio there is nothing to commit, and the empty error code counts as
  // success.
  disk_.Start([this] {
    std::error_code error = sidecar_ ? sidecar_->Commit() : std::error_code();
    return error || !audio_ ? error : audio_->Commit();
  });
  return State::kClosing;
}

LoopWriter::State LoopWriter::Close() {
  if (const std::error_code error = disk_.GetResult()) return Fail(error);
  std::puts("DISK: Close output.");
  return State::kSaved;
}

LoopWriter::State LoopWriter::Fail(std::error_code error) {
  trouble_ = error ? error.message() : "Its sound can't be written.";
  std::printf("DISK: ERROR: Loop '%s' isn't saved! %s\n", name_.GetFilename().c_str(),
              trouble_.c_str());
  return State::kFailed;
}
