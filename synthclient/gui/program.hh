// The windows' long-lived objects, who owns what, and which thread does what.
//
// Owners. The engine may destroy anything in any order, a patch before what is in it, too.
//
//   main             what `program` points to
//   PeloGtkApp       a PatchController for each patch, the main window and its dialogs
//   PatchController  its canvas, its patch window with that one's dialogs, its control window and
//                    the control panel that the main window may show
//   canvas           modules and lines; a subpatch's module is on its parent's canvas
//   module           ports; a node's control window; the rename dialog
//   model records    shared by all who show them, so none is freed under anybody's hands
//
// All others borrow from what owns them, which lives longer. Only two pairs don't own one another:
// a subpatch's module and its PatchController, and a patch's two control panels. Whichever goes
// first clears the other's pointer. Destructors send nothing to the engine and ask PeloGtkApp
// nothing.
//
// Threads.
//
//   GTK       all widgets, all live models; it calls everything in this folder and never waits
//   listener  the engine's notices: builds records and queues them as events (gui/events.hh)
//   loader    looks for the engine, replays patch files to it and waits for its answers; its models
//             are its own
//   saver     writes copies that the GTK thread made; never waits for the engine
//
// No window may run a main loop of its own (Dialog::run) and use itself afterwards: the engine may
// have destroyed it meanwhile. It connects to the dialog's response.
#pragma once

#include "synthclient/library/model.hh"

namespace PeloGtk {

using namespace LibPeloClient;  // the models

class Controller;
class GladeFactory;
class PeloGtkApp;
class StateManager;

/// `main` makes these in this order, and deletes the shell, the controller, the settings and the
/// window descriptions in that order. Null before and after.
struct Program {
  GladeFactory* glade = nullptr;
  Controller* controller = nullptr;
  StateManager* settings = nullptr;
  PeloGtkApp* app = nullptr;
};
inline Program program;

/// On a patch's canvas. 0, 0 stands for none.
struct ModulePosition {
  int x = 0, y = 0;
  bool operator==(const ModulePosition&) const = default;
};

/// What shows one object of the engine, and takes its metadata.
class PeloGtkObject {
 public:
  virtual ~PeloGtkObject() = default;
  virtual void metadata_update(const MetadataModel& metadata) = 0;
};

}  // namespace PeloGtk
