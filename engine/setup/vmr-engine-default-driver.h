#pragma once

#include "audioio/vmr-engine-driver.h"

/// Runs one period after the other without a pause: the inputs and outputs set the pace.
class VMR_ENGINE_DEFAULT_DRIVER : public VMR_ENGINE_DRIVER {
 public:
  int exec(VMR_DRIVEN_ENGINE* engine) override;
  void start() override;
  void stop() override;
  void exit() override;

 private:
  VMR_DRIVEN_ENGINE* engine_repp = nullptr;
  bool exit_request_rep = false;
};
