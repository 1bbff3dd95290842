#pragma once

#include "core/driver.h"

/// The graph's start and end: the engine connects every active client after and before it. In
/// freewheel mode it is the master and runs one cycle after the other, as fast as the clients can.
class JackFreewheelDriver : public JackDriver {
 public:
  JackFreewheelDriver(JackEngine* engine, JackSynchro** table)
      : JackDriver("freewheel", engine, table) {}

  int Process() override;
};
