#pragma once

#include <chrono>
#include <initializer_list>

#include "tools/common/liblo.h"
#include "tools/crossplug/fifo.h"

/// The GUI's end of two lines: one to the DSSI host, one to the plug-in itself.
class Bridge {
 public:
  /// The host knows the plug-in by this URL.
  explicit Bridge(const OscUrl& host);

  /// Answers when the host, the plug-in or a signal says so.
  void run();

 private:
  template <class... Values>
  void send(const char* method, const char* types, Values... values) const {
    lo_send(hostaddr_.get(), (host_.path + method).c_str(), types, values...);
  }

  /// Handles what the host says. Waits at most that long until one of the sources has something.
  void serve_host(std::initializer_list<int> sources, int milliseconds);
  /// To be called while nothing comes from the plug-in: ends the program when it never made
  /// contact.
  void miss_plugin();
  int osc_message_handler(std::string_view path, std::string_view types, lo_arg** arguments);
  void readFromPlugin();

  const OscUrl host_;
  const LoAddress hostaddr_;
  const LoServer oscserver_;
  Fifo fifo_;
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  int controls_ = 0;    // messages of that kind so far
  bool ready_ = false;  // the plug-in has made contact
  bool exiting_ = false;
};
