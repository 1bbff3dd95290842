#pragma once

#include "setup/vmr-engine-driver.h"

/// Runs one period after the other without a pause: the inputs and outputs set the pace.
class VMR_ENGINE_DEFAULT_DRIVER : public VMR_ENGINE_DRIVER {
 public:
  int exec(VMR_ENGINE* engine, VMR_CHAINSETUP* csetup) override;
  void start() override;
  void stop() override;
  void exit() override;

 private:
  VMR_ENGINE* engine_repp = nullptr;
  bool exit_request_rep = false;
};
