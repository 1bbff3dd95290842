// Shared by the source files of VMR_CHAINSETUP only.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "audioio/audioio-db-client.h"
#include "audioio/audioio-db-server.h"
#include "audioio/audioio-loop.h"
#include "audioio/audioio-manager.h"
#include "audioio/audioio-repeat.h"
#include "audioio/audioio.h"
#include "audioio/midi-server.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-audio-format.h"
#include "base/vmr-logger.h"
#include "operators/audio-stamp.h"
#include "setup/vmr-buffering-parameters.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-chainsetup.h"

static constexpr char kUnit[] = "vmr-chainsetup";
static constexpr MODULE_LOG Log(kUnit);

/// What others needn't see. Members are destroyed from the last to the first: the servers outlive
/// what they serve.
class VMR_CHAINSETUP_IMPL {
 public:
  VMR_AUDIO_FORMAT default_audio_format;
  AUDIO_STAMP_SERVER stamp_server;
  AUDIO_IO_DB_SERVER db_server;
  MIDI_SERVER midi_server;

  VMR_BUFFERING_PARAMETERS active, override;
  /// The audio server's period while it drives this chain setup: nothing else can count then.
  std::optional<int> server_buffersize;
  VMR_BUFFERING_PARAMETERS nonrt, rt, rtlowlatency;

  /// The objects of both direct lists, but for the loop devices.
  std::vector<std::unique_ptr<AUDIO_IO>> audio_objects;
  /// By the object that they stand in front of.
  std::map<const AUDIO_IO*, std::unique_ptr<AUDIO_IO_REPEAT>> repeats;
  std::vector<std::unique_ptr<AUDIO_IO_DB_CLIENT>> db_clients;

  std::vector<std::string> told_losses;  ///< by take_errors()

  std::vector<std::unique_ptr<AUDIO_IO_MANAGER>> managers;
  std::map<std::string, std::string> manager_options;
};

/// The inputs or the outputs, for what is done alike with both.
struct AUDIO_SIDE {
  const char* name;
  const char* removed_contract;
  std::vector<AUDIO_IO*> VMR_CHAINSETUP::*objects;
  std::vector<AUDIO_IO*> VMR_CHAINSETUP::*direct;
  std::vector<double> VMR_CHAINSETUP::*start_pos;
  std::vector<VMR_AUDIO_FORMAT> VMR_CHAINSETUP::*formats;
  int (CHAIN::*connected)() const;
  void (CHAIN::*connect)(int);
  void (CHAIN::*disconnect)();

  /// Whether the chain uses that object. A loop device may stand in several places.
  bool joins(const VMR_CHAINSETUP& csetup, const CHAIN& chain, const AUDIO_IO* object) const {
    const int index = (chain.*connected)();
    const std::vector<AUDIO_IO*>& list = csetup.*objects;
    return index >= 0 && index < static_cast<int>(list.size()) && list[index] == object;
  }
};

static constexpr AUDIO_SIDE kInputs = {"input",
                                       "oldsize == inputs.size() + 1",
                                       &VMR_CHAINSETUP::inputs,
                                       &VMR_CHAINSETUP::inputs_direct_rep,
                                       &VMR_CHAINSETUP::input_start_pos_rep,
                                       &VMR_CHAINSETUP::input_formats_rep,
                                       &CHAIN::connected_input,
                                       &CHAIN::connect_input,
                                       &CHAIN::disconnect_input};
static constexpr AUDIO_SIDE kOutputs = {"output",
                                        "oldsize == outputs.size() + 1",
                                        &VMR_CHAINSETUP::outputs,
                                        &VMR_CHAINSETUP::outputs_direct_rep,
                                        &VMR_CHAINSETUP::output_start_pos_rep,
                                        &VMR_CHAINSETUP::output_formats_rep,
                                        &CHAIN::connected_output,
                                        &CHAIN::connect_output,
                                        &CHAIN::disconnect_output};
