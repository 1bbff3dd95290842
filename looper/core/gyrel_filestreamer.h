// Records the finished mix to a sound file, beside a file with the times of all pulses.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "looper/core/gyrel_coders.h"
#include "looper/core/gyrel_processor.h"
#include "looper/events/gyrel_thread.h"

/// Starts and stops by ToggleDiskOutputEvent, however fast they come; each recording has files of
/// its own. It ends with the last whole tenth of a second. While the disk stands still, 20 seconds
/// wait in memory; what comes then becomes silence.
class FileStreamer : public Processor, public EventListener {
 public:
  explicit FileStreamer(Gyrel& app);
  /// Finishes the files first.
  ~FileStreamer() override;

  void process(bool pre, nframes_t len, AudioBuffers& ab) override;
  void ReceiveEvent(Event& ev, EventProducer* from) override;

  struct Status {
    std::string name = {};     ///< the sound file's path; empty while none is written
    uint64_t frames = 0;       ///< written so far
    std::string trouble = {};  ///< why the last recording isn't whole; until the next one begins
  };
  /// For the display.
  Status GetStatus() const;

 private:
  struct Mark {
    uint64_t markofs;  ///< frames since the recording began
    int number;        ///< from 1
  };
  /// A tenth of a second, on its way from the audio thread to the encoder thread.
  struct Piece {
    bool begins = false;  ///< a recording, before this piece
    bool ends = false;    ///< it, behind this piece
    uint64_t lost = 0;    ///< frames before this piece that had no room
    nframes_t len = 0;
    std::vector<sample_t> left, right;
    size_t num_marks = 0;
    std::array<Mark, 50> marks;
  };
  struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  using File = std::unique_ptr<std::FILE, CloseFile>;

  // The audio thread's.

  Piece& GetPiece() { return pieces_[filled_ % pieces_.size()]; }
  /// How many pieces can be filled.
  size_t GetRoom() const { return pieces_.size() - (filled_ - written_); }
  void HandOver();
  void Toggle();

  const nframes_t piecelen_;
  bool writes_ = false;
  uint32_t streams_ = 0;  ///< how many recordings have begun
  uint64_t startcnt_ = 0, lost_ = 0;
  int nbeats_ = 0;

  std::vector<Piece> pieces_;  ///< a ring
  std::atomic<uint32_t> filled_ = 0, written_ = 0;

  // The encoder thread's.

  void Encode();
  void Open();
  std::string OpenFiles();
  void Write(Piece& piece);
  bool WriteSamples(Piece& piece);
  void WriteTiming(const std::string& text);
  void Close(bool whole);
  void GiveUp();
  Status Show(Status status);
  void WaitForDisk();

  int writenum_ = 1;       ///< in the names of the next files
  uint32_t opened_ = 0;    ///< like streams_
  uint64_t fileofs_ = 0;   ///< frames of this recording that are in earlier files
  int64_t wholesize_ = 0;  ///< the sound file's, after the last write that went well
  File outfd_, timingfd_;
  std::unique_ptr<iFileEncoder> enc_;  ///< null while nothing is written

  mutable std::mutex status_lock_;
  Status status_;
  Worker encoder_;
};
