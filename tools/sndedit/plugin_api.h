// What the sound editor and its plug-in objects know of each other.
//
// An object exports `plugin`. The editor offers the procedures that its `init` lists, lets a
// procedure suggest values for its parameters, and applies it to a sound. Procedures work through
// the services at the end, which the editor exports.
#pragma once

#include <glib.h>

extern "C" {

struct SoundFormat {
  int channels, sample_rate;
};

/// Frames, the last one included.
struct SelectedRegion {
  gint64 first, last;
};

struct SoundData {
  SoundFormat format;
  gint64 frames;
  float* samples;          ///< interleaved
  GArray* selection;       ///< of SelectedRegion, in order
  GMutex selection_mutex;  ///< guards `selection`; see `sounddata_lock_selection`
};

/// A value of Sample::edit_state: the user has cancelled the operation.
constexpr int EDIT_STATE_CANCEL = 4;

struct Sample {
  SoundData* sounddata;
  /// Held by an operation while it changes a part of the sound. It is free now and then, so that
  /// the editor can set `edit_state`.
  GMutex ops_mutex;
  int edit_state;
};

enum ParameterType { PARAMETER_BOOLEAN, PARAMETER_INTEGER, PARAMETER_FLOAT };

union ParameterValue {
  gint64 integer;  ///< also of booleans: 0 or 1
  double real;
};
static_assert(sizeof(ParameterValue) == 8);

enum ParameterConstraint { CONSTRAINT_NONE = 0, CONSTRAINT_RANGE = 2 };

/// What an editor should offer. Procedures take any value.
struct ParameterRange {
  enum { LOWER = 1, UPPER = 2, STEP = 4 };
  int valid;  ///< which of the others count
  ParameterValue lower, upper, step;
};

struct Parameter {
  const char *name, *description;
  ParameterType type;
  ParameterConstraint constraint;
  const ParameterRange* range;  ///< null without a constraint
};

struct Procedure {
  const char *name, *description, *author, *copyright, *url;
  const char* identifier;  ///< its place in the menus
  unsigned shortcut_key, shortcut_modifiers;
  int parameter_count;
  const Parameter* parameters;
  /// Sets a value for each parameter.
  void (*suggest)(Sample* sample, ParameterValue* values, void* custom_data);
  /// Answers the sample, or null when it could not be done.
  Sample* (*apply)(Sample* sample, const ParameterValue* values, void* custom_data);
  void* custom_data;
};

struct Plugin {
  /// A list of Procedure. The caller frees the list; the procedures stay until `cleanup`.
  GList* (*init)();
  void (*cleanup)();  ///< may be null
};

// The editor's services.

SoundData* sample_get_sounddata(Sample* sample);
void sample_set_progress_percent(Sample* sample, int percent);

gint64 frames_to_samples(const SoundFormat* format, gint64 frames);
gint64 frames_to_bytes(const SoundFormat* format, gint64 frames);

gint64 sounddata_selection_nr_frames(SoundData* data);
void sounddata_lock_selection(SoundData* data);
void sounddata_unlock_selection(SoundData* data);
/// These two are for who has locked it. Regions are added in order.
void sounddata_clear_selection(SoundData* data);
void sounddata_add_selection_1(SoundData* data, gint64 first, gint64 last);

/// Run `operation` where the editor runs what takes long, and answer what `apply` shall answer.
/// `name` tells the user what is going on.
Sample* perform_filter_op(Sample* sample, const char* name,
                          Sample* (*operation)(Sample*, const ParameterValue*, void* custom_data),
                          const ParameterValue* values, void* custom_data);
Sample* perform_selection_op(Sample* sample, const char* name,
                             void (*operation)(Sample*, const ParameterValue*),
                             const ParameterValue* values);
}
