// The one way out of trouble: the whole adapter is reset and initialised again.

#include "drivers/BusLogic/buslogic.h"
#include "drivers/kern/time.h"

namespace buslogic {

// The caller holds the host's lock. Initialisation runs only after a successful reset, and if
// either fails the adapter is marked dead and its CCBs stay as they are.
int BusLogic_ResetHostAdapter(Adapter& adapter, bool hard) {
  adapter.is_dead = false;
  if (!BusLogic_HardwareResetHostAdapter(adapter, hard) ||
      !BusLogic_InitializeHostAdapter(adapter)) {
    adapter.is_dead = true;
    BusLogic_Message(ERROR, &adapter, "Resetting %s Failed\n", adapter.full_model_name);
    return -1;
  }
  // The mid-layer's time-out ends their commands.
  for_each_ccb(adapter, [](Ccb& ccb) {
    if (ccb.status == CCB_ACTIVE) BusLogic_DeallocateCCB(&ccb);
  });
  if (hard) {
    // The wait can take many seconds (a settle time of 2 gives 2000 milliseconds), so the lock is
    // given up for it and taken again at the end of the block.
    const kern::UnlockedIrq unlocked(*adapter.host->lock);
    kern::delay_milliseconds(adapter.bus_settle_time * 1000u);
  }
  for (int target = 0; target < adapter.max_targets; ++target) {
    adapter.last_reset_attempted[target] = adapter.last_reset_completed[target] = kern::ticks();
  }
  return kern::SCSI_SUCCESS;
}

int BusLogic_host_reset(ScsiCommand* command) {
  Adapter& adapter = adapter_of(command->device->host);
  const kern::LockedIrq locked(*adapter.host->lock);
  count_saturating(adapter.statistics[command->device->id].adapter_resets_requested);
  // A soft reset, so this path skips the settle time.
  return BusLogic_ResetHostAdapter(adapter, false);
}

}  // namespace buslogic
