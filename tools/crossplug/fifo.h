#pragma once

#include <string>

/// A named pipe that the plug-in writes to. It exists as long as this object.
class Fifo {
 public:
  /// The program ends when there can't be one.
  Fifo();
  ~Fifo();
  Fifo(const Fifo&) = delete;
  Fifo& operator=(const Fifo&) = delete;

  const std::string& path() const { return path_; }
  int descriptor() const { return descriptor_; }

  /// After the plug-in has closed its end: waits for it again. Until then the pipe stays readable.
  void reopen();

 private:
  int open_reader() const;

  std::string path_ = "/tmp/rplugin_gui_XXXXXX";
  int descriptor_;
};
