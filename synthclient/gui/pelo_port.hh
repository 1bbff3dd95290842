#pragma once

#include <memory>
#include <string>

#include "synthclient/gui/canvas/patch_bay.hh"
#include "synthclient/gui/program.hh"

namespace PeloGtk {

class ControlPanel;
class PeloModule;

/// A port of an engine node or patch on the canvas. Where its control is shown, that follows.
class PeloPort : public PatchBay::Port, public PeloGtkObject {
 public:
  PeloPort(PeloModule& module, std::shared_ptr<PortModel> model);

  const std::shared_ptr<PortModel>& model() const { return model_; }

  /// The engine has set its value.
  void set_control(float value);
  /// The engine has renamed it.
  void set_name(const std::string& name) override;
  /// Takes the range that the user chose.
  void metadata_update(const MetadataModel& metadata) override;
  /// Whether lines end here decides who sets the value: they or the user.
  void update_connected();

 private:
  /// Null when this port has no control, or it was never shown.
  ControlPanel* panel() const;

  PeloModule& module_;
  const std::shared_ptr<PortModel> model_;
};

}  // namespace PeloGtk
