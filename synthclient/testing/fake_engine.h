#pragma once

#include <chrono>
#include <initializer_list>
#include <memory>
#include <string>
#include <variant>
#include <vector>

/// Stands in for the synthesizer engine: answers the client's requests and notifies it of their
/// effects, as the engine would. It keeps patches, nodes, ports, connections and metadata, and
/// tells a new client of them. It lives on a thread of its own; every call may come from any
/// thread.
class FakeEngine {
 public:
  /// Port 0: any free one.
  explicit FakeEngine(int port = 0);
  ~FakeEngine();
  FakeEngine(const FakeEngine&) = delete;
  FakeEngine& operator=(const FakeEngine&) = delete;

  std::string url() const;

  struct Request {
    int id;            ///< -1 of a message without one
    std::string text;  ///< path and arguments, as "/pelo/synth/set_port_value /a/osc/freq 0.500000"
  };
  /// In the order in which they came, since the start or the last `forget_requests`. Pings, which
  /// may come at any time, are answered but not listed.
  std::vector<Request> requests() const;
  /// Answers those that it forgets.
  std::vector<Request> forget_requests();
  /// Waits for a request with this text, for as long as only a fault takes.
  bool wait_for(const std::string& text) const;

  /// Requests whose text begins like this get an error for an answer, and have no effect.
  void refuse(const std::string& text);
  /// Such requests have their effect, but their answers are lost.
  void lose_answers(const std::string& text);
  /// Such requests take that long each, as those for a slow plug-in do. What comes meanwhile has to
  /// wait in the kernel, which keeps only some hundred datagrams.
  void slow_down(const std::string& text, std::chrono::milliseconds time);
  /// Like an engine that died: takes no requests, answers nothing.
  void set_silent(bool silent);
  /// Like one that has ended: what is sent to it comes back. Nobody else gets its port meanwhile.
  void close_port();
  void open_port();
  /// Like one that was started anew: it has no patches, and knows no clients.
  void forget_everything();

  using Argument = std::variant<int, float, std::string>;
  /// Sends all registered clients a message, whether it makes sense or not.
  void notify(const std::string& path, std::initializer_list<Argument> arguments = {});
  /// Waits until the clients have taken from the kernel what was sent to them. It keeps only some
  /// hundred datagrams for each.
  void wait_until_taken() const;

  /// Tells of the patch's end first, then of its subpatches', then of their nodes' removal: the
  /// order that is hardest on a client. The request does the same.
  void destroy_patch(const std::string& path);

 private:
  class State;
  const std::unique_ptr<State> state_;
};
