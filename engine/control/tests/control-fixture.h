#pragma once

#include <mutex>
#include <thread>

#include "control/vmr-control-objects.h"
#include "setup/tests/setup-fixture.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-engine.h"
#include "setup/vmr-session.h"

/// Opens what derived classes use.
class TEST_CONTROL : public VMR_CONTROL_OBJECTS {
 public:
  using VMR_CONTROL_OBJECTS::resume_after_edit;
  using VMR_CONTROL_OBJECTS::stop_for_edit;
  using VMR_CONTROL_OBJECTS::VMR_CONTROL_OBJECTS;

  /// Waits until the engine has carried out everything.
  void settle() { resume_after_edit(stop_for_edit()); }
};

/// Keeps what the control and the engine say, from all threads.
class MESSAGES : public VMR_LOGGER_INTERFACE {
 public:
  static MESSAGES& install() {
    auto logger = std::make_unique<MESSAGES>();
    MESSAGES& installed = *logger;
    VMR_LOGGER::attach_logger(std::move(logger));
    installed.set_level_mask(VMR_LOGGER::INFO);
    return installed;
  }
  /// What has come since the last call.
  std::string take() {
    const std::lock_guard guard(lock_);
    return std::exchange(text_, {});
  }

 protected:
  void output_message(int level, const std::string& module, const std::string& message) override {
    const std::lock_guard guard(lock_);
    const bool is_ours = module.starts_with("vmr-control") || module == "vmr-engine";
    if (is_ours && is_enabled(level)) text_ += message + "\n";
  }

 private:
  std::mutex lock_;
  std::string text_;
};

class CONTROL_TEST : public SETUP_TEST {
 protected:
  ~CONTROL_TEST() override { VMR_LOGGER::detach_logger(); }

  /// A chain setup with one input and one output for all chains, which are selected.
  void add(const std::string& name, const std::string& input = "null",
           const std::string& output = "null", const std::vector<std::string>& chains = {"1"}) {
    control.add_chainsetup(name);
    control.add_chains(chains);
    control.add_audio_input(input);
    control.add_audio_output(output);
  }
  void wait_until_running() {
    while (!control.is_running()) std::this_thread::yield();
  }
  /// What an operation has logged.
  template <typename Act>
  std::string logged(Act act) {
    log.take();
    act();
    return log.take();
  }

  MESSAGES& log = MESSAGES::install();
  VMR_SESSION session;
  TEST_CONTROL control{&session};
};
