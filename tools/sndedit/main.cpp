// Applies a procedure of the sound editor's plug-in objects to a WAV file, without the editor.

#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "basics/number_text.h"
#include "tools/common/program.h"
#include "tools/sndedit/editor.h"

namespace {

// Callers rely on this not returning: `set_parameter` would go on with a sign that isn't there.
void usage() {
  fail(
      "Usage: editor-shell OBJECT [PROCEDURE IN.wav OUT.wav [PARAMETER=VALUE]...]\n"
      "With an object alone it prints the names of its procedures.\n"
      "A procedure that selects prints the first and the last frame of each selection.\n");
}

// Sets `value` only on success. The type chooses the member of the union: `real` for floats,
// `integer` for the rest, booleans included.
bool read_value(ParameterType type, std::string_view text, ParameterValue& value) {
  if (type == PARAMETER_FLOAT) {
    const auto real = ReadNumber<double>(text);
    if (real) value.real = *real;
    return real.has_value();
  }
  if (type == PARAMETER_BOOLEAN && (text == "true" || text == "false")) {
    value.integer = text == "true";
    return true;
  }
  const auto integer =
      type == PARAMETER_BOOLEAN ? ReadNumber<gint64>(text, 0, 1) : ReadNumber<gint64>(text);
  if (integer) value.integer = *integer;
  return integer.has_value();
}

/// `assignment` is "PARAMETER=VALUE"; the name may have the sign, too.
void set_parameter(const Procedure& procedure, std::string_view assignment,
                   std::vector<ParameterValue>& values) {
  // The last sign divides, because a name may have one and a number doesn't: "a=b=3" sets "a=b" to
  // 3.
  const size_t sign = assignment.rfind('=');
  if (sign == assignment.npos) usage();
  for (int i = 0; i < procedure.parameter_count; ++i) {
    const Parameter& parameter = procedure.parameters[i];
    if (parameter.name != assignment.substr(0, sign)) continue;
    if (!read_value(parameter.type, assignment.substr(sign + 1), values[i])) {
      // Printing with %s needs a null character at the end of the view; it has one, being a whole
      // program argument.
      fail("%s: This is no value for the parameter.\n", assignment.data());
    }
    return;
  }
  std::string names;
  for (int i = 0; i < procedure.parameter_count; ++i) {
    names += std::string("  ") + procedure.parameters[i].name + "\n";
  }
  fail("%s: There is no such parameter. \"%s\" has these:\n%s", assignment.data(), procedure.name,
       names.c_str());
}

// `arguments` are the input, the output, then the assignments. `suggest` comes first and needs the
// loaded sound; an assignment then replaces the value of its own parameter alone. When the
// procedure fails, nothing is written.
void apply(const Procedure& procedure, char** arguments, int count) {
  Sound sound(arguments[0]);
  std::vector<ParameterValue> values(procedure.parameter_count);
  procedure.suggest(sound.sample(), values.data(), procedure.custom_data);
  for (int i = 2; i < count; ++i) set_parameter(procedure, arguments[i], values);
  if (!procedure.apply(sound.sample(), values.data(), procedure.custom_data)) {
    fail("\"%s\" has failed.\n", procedure.name);
  }
  sound.write(arguments[1]);
}

}  // namespace

void sample_set_progress_percent(Sample*, int) {}

// Plug-in objects call this, so it stays outside the unnamed namespace. The operation simply runs
// at once, in the caller's thread.
Sample* perform_filter_op(Sample* sample, const char*,
                          Sample* (*operation)(Sample*, const ParameterValue*, void*),
                          const ParameterValue* values, void* custom_data) {
  return operation(sample, values, custom_data);
}

Sample* perform_selection_op(Sample* sample, const char*,
                             void (*operation)(Sample*, const ParameterValue*),
                             const ParameterValue* values) {
  // `select_by_energy` takes the selection's lock itself, so it isn't held around the call.
  operation(sample, values);
  const GArray* const selection = sample->sounddata->selection;
  for (guint i = 0; i < selection->len; ++i) {
    const auto& region = g_array_index(selection, SelectedRegion, i);
    // The last frame belongs to the region: "0 99" means 100 frames.
    std::printf("%" G_GINT64_FORMAT " %" G_GINT64_FORMAT "\n", region.first, region.last);
  }
  return sample;
}

int main(int argc, char** argv) {
  // `argc` is tested first, as there may be no `argv[1]`. With 3 or 4 there is a procedure without
  // both of its files.
  if (argc < 2 || argc == 3 || argc == 4 || argv[1][0] == '-') usage();
  // Has to outlive the use of its procedures, which come from the loaded object.
  const PluginObject object(argv[1]);
  if (argc == 2) {
    for (const Procedure* const procedure : object.procedures()) std::puts(procedure->name);
  } else {
    const Procedure* const procedure = object.find(argv[2]);
    if (!procedure) fail("%s: %s has no such procedure.\n", argv[2], argv[1]);
    apply(*procedure, argv + 3, argc - 3);
  }
  // Output is buffered, so a full disk may show only when it is flushed; `ferror` tells of earlier
  // failures.
  if (std::fflush(stdout) != 0 || std::ferror(stdout)) fail("editor-shell: %m\n");
}
