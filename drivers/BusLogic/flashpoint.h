// The SCCB manager of FlashPoint adapters: it runs the SCSI protocol itself, by the adapter's
// ports. A command's SCCB is the driver's CCB.
#pragma once

#include <cstdint>

namespace buslogic {

struct Ccb;

/// A card, as its settings say.
struct FPT_CardInfo {
  uint32_t base;  ///< the first port
  bool present;
  uint8_t irq, scsi_id, lun;
  uint16_t firmware_revision;
  // A bit for each target.
  uint16_t synchronous_permitted, fast_permitted, ultra_permitted, disconnect_permitted,
      wide_permitted;
  uint16_t flags;  ///< of FPT_CardFlag
  uint8_t family, bus_type;
  char model[3];
  uint8_t relative_number;
  uint8_t translation[4];
};
enum FPT_CardFlag : uint16_t {
  FPT_PARITY = 0x0001,
  FPT_WIDE = 0x0002,  ///< 16 targets, 32 LUNs
  FPT_SOFT_RESET = 0x0004,
  FPT_EXTENDED_TRANSLATION = 0x0008,
  FPT_LOW_TERMINATED = 0x0010,
  FPT_HIGH_TERMINATED = 0x0020,
  FPT_REPORTS_UNDERRUNS = 0x0040,
  FPT_SCAM = 0x0080,
  FPT_SCAM_LEVEL_2 = 0x0100
};

/// What the manager knows of a command.
struct FPT_SccbState {
  uint8_t completion;  ///< 0: in progress
  uint32_t remaining, accumulated;
  uint16_t segment;
  bool is_connected;  ///< while it is selected once more
  uint8_t pending_message, tag, bus_state, identify;
  Ccb *next, *previous;  ///< in the queue of its target
  uint32_t saved_accumulated;
  uint8_t saved_cdb[6], saved_cdb_length;
  uint8_t transfer_state;
  uint8_t surplus_parts;  ///< of data that nobody has room for
  uint32_t segment_rest;  ///< bytes still to move in the current segment
};

using FPT_CardHandle = uint32_t;
constexpr FPT_CardHandle FPT_BAD_CARD = UINT32_MAX;

/// Fills the record of a card whose base and line are known. False when none answers, or when there
/// are too many.
bool FPT_ProbeCard(FPT_CardInfo& info);
/// Resets the card; the bus too, unless `soft` and no command is under way. Makes it ready for
/// commands. `info` must stay until the card is released, or moves with this. FPT_BAD_CARD when it
/// no longer answers; a card that was in use is then still to be released.
FPT_CardHandle FPT_ResetCard(FPT_CardInfo& info, bool soft);
void FPT_MoveCardInfo(FPT_CardHandle card, FPT_CardInfo& info);
/// Its interrupts stay off from then on.
void FPT_ReleaseCard(FPT_CardHandle card);

/// With the host's lock, like all that follow. The command ends with BusLogic_QueueCompletedCCB,
/// perhaps at once.
void FPT_StartSccb(FPT_CardHandle card, Ccb* sccb);
bool FPT_InterruptPending(FPT_CardHandle card);
enum class FPT_Event { NONE, EXTERNAL_BUS_RESET, INTERNAL_ERROR };
FPT_Event FPT_HandleInterrupt(FPT_CardHandle card);

}  // namespace buslogic
