/*
 * Loads one loop from the library: the constructor finds and opens the sound file and reads the
 * data file beside it, Step decodes the sound into a BlockChain, and GetLoop wraps that chain in a
 * Loop. A null blocks_ marks failure for the later calls, and trouble_ then holds the reason. The
 * digest is dropped when a read fails or the length doesn't fit, so that such a loop comes out
 * unsaved.
 */
#include "looper/core/gyrel_loopreader.h"

#include <array>
#include <cstdio>
#include <limits>
#include <utility>

LoopReader::LoopReader(Gyrel& app, const std::string& filename) : app_(app) {
  const std::string base = app.cfg->librarypath + "/loop";
  const auto found = FindFile(base, filename, kCodecNames);
  if (!found) {
    std::printf("DISK: ERROR: Couldn't open loop '%s'!\n", filename.c_str());
    trouble_ = "its file is missing";
    return;
  }
  const char* const type = kCodecNames[found->extension];
  const std::string path = found->filename + "." + type;
  std::printf("DISK: Open loop '%s'\nDISK: Looptype: %s\n", path.c_str(), type);
  file_.emplace(path);
  int rate = 0;
  dec_ =
      NewFileDecoder(static_cast<codec>(found->extension), file_->descriptor(), app.srate, &rate);
  if (!dec_) {
    // blocks_ stays null on this path, so Step answers false and GetLoop null. The default reason
    // gives way to one that names both rates when those differ.
    if (rate > 0 && rate != static_cast<int>(app.srate))
      trouble_ = "recorded at " + std::to_string(rate) + " Hz, and the audio server has " +
                 std::to_string(app.srate) + " Hz";
    return;
  }
  ReadData(base, found->filename);
  blocks_ = std::make_unique<BlockChain>(*app.pre_audioblock, dec_->IsStereo(),
                                         app.cfg->loop_peaksavgs_chunksize);
}

LoopReader::~LoopReader() {
  if (blocks_) std::puts("DISK: Close input.");
}

void LoopReader::ReadData(const std::string& base, const std::string& filename) {
  constexpr const char* kExtension = "xml";
  const auto found = FindFile(base, filename, {&kExtension, 1});
  const auto text = found ? ReadSmallFile(found->filename + ".xml") : std::nullopt;
  const auto data = text ? ReadLoopText(*text) : std::nullopt;
  // Without data the defaults stand: no name, no digest, and is_smooth false, so GetLoop smooths
  // the chain and the loop counts as unsaved.
  if (!data) {
    std::printf("DISK: WARNING: Loop data '%s' %s!\nI will load just the raw audio.\n",
                filename.c_str(), text ? "invalid" : "missing");
    return;
  }
  data_ = *data;
  if (!data_.is_smooth)
    std::printf("DISK: Old format loop '%s'- loading with length fix.\n", filename.c_str());
  if (const auto parts = SplitFilename(base, filename)) {
    hash_ = ReadHashText(parts->hash);
    name_ = parts->name;
  } else {
    std::printf("DISK: Loop filename '%s' missing hash!\n", filename.c_str());
  }
}

// One call decodes at most 100 times 2048, that is 204800 frames, and then returns to its thread.
bool LoopReader::Step() {
  constexpr int kReads = 100;
  constexpr nframes_t kFrames = 2048;
  if (!blocks_) return false;
  std::array<sample_t, kFrames> left, right;
  for (int i = 0; i < kReads; ++i) {
    const int count = dec_->ReadSamples(left.data(), right.data(), kFrames);
    if (count == 0) return false;
    if (count < 0) {
      std::puts("BlockReadManager: Stream read error!");
      // The sound may no longer match its digest. The failed read still uses up one of this call's
      // turns.
      hash_.reset();
      continue;
    }
    if (blocks_->GetTotalLen() > std::numeric_limits<int32_t>::max()) return false;
    if (!blocks_->AppendWithWait(left.data(), right.data(), count)) {
      std::puts("DISK: ERROR: Not enough memory for this loop!");
      trouble_ = "there isn't enough memory";
      blocks_.reset();
      return false;
    }
  }
  return true;
}

std::unique_ptr<Loop> LoopReader::GetLoop(float vol, const LoopData& tempo) {
  if (!blocks_ || blocks_->GetTotalLen() == 0) {
    std::puts("DISK: ERROR: .. during load!");
    return nullptr;
  }
  if (dec_->GetLength() != blocks_->GetTotalLen()) {
    std::puts("DISK: WARNING: This loop's file is damaged. I have loaded what is left.");
    hash_.reset();
  }
  if (data_.is_smooth)
    std::printf("blen: %d\n", static_cast<int>(blocks_->GetTotalLen()));
  else
    blocks_->Smooth();
  // This empties blocks_, so a second call would answer null, and the destructor prints nothing.
  auto loop = std::make_unique<Loop>(app_, std::move(blocks_), vol);
  loop->name = name_;
  // Older versions could save a tempo before its beats were counted.
  if (data_.nbeats == 0 && data_.pulselen > 0)
    data_.nbeats = static_cast<int32_t>(loop->blocks->GetTotalLen() / data_.pulselen);
  // Takes the file's own tempo, so it must come before the scene's values replace it. GetPulseLen
  // answers the replaced one.
  loop->saved = {data_.nbeats, data_.pulselen};
  if (tempo.pulselen > 0) data_.pulselen = tempo.pulselen;
  if (tempo.nbeats > 0) data_.nbeats = tempo.nbeats;
  loop->nbeats = data_.nbeats;
  if (hash_) {
    loop->savehash = *hash_;
    loop->savestatus = SAVE_DONE;
  }
  return loop;
}
