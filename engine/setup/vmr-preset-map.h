#pragma once

#include <memory>
#include <string>
#include <vector>

#include "setup/vmr-object-map.h"

/// The effect presets of the installed and the user's preset files. Their names are known from the
/// start; a preset is built when it is first looked up, so only the control thread may do that.
class VMR_PRESET_MAP : public VMR_OBJECT_MAP {
 public:
  VMR_PRESET_MAP();
  ~VMR_PRESET_MAP() override;

  void register_object(const std::string& keyword, const std::string& expr,
                       std::unique_ptr<VMR_OBJECT> object) override;
  void unregister_object(const std::string& keyword) override;

  /// A PRESET, or none when the name is unknown or its definition can't be used.
  const VMR_OBJECT* object(const std::string& keyword) override;
  /// Compares the name as it is.
  const VMR_OBJECT* object_expr(const std::string& text) override;
  const std::vector<std::string>& registered_objects() const override;
  bool has_keyword(const std::string& keyword) const override;

 private:
  std::vector<std::string> preset_names_rep;
};
