// Hands objects to programs of the user's choice and waits for them.
#include <sys/wait.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "audioio/audioio.h"
#include "base/private-temp-directory.h"
#include "base/vmr-error.h"
#include "control/vmr-control-objects-impl.h"
#include "setup/vmr-session.h"

namespace {

/// The editor's text is a part of a shell command; the file is one word, whatever its name.
std::string Command(const std::string& editor, const std::string& file) {
  // A quote in the name closes the word, adds an escaped quote and opens the word again: it's.vmc
  // becomes 'it'\''s.vmc'. The editor stays unquoted, so it may bring arguments of its own.
  return editor + " '" + hxu_replace_all(file, "'", "'\\''") + "'";
}

/// The exit status, 127 when the command can't be started.
int Run(const std::string& command) {
  const int status = std::system(command.c_str());
  if (status == -1) return 127;
  // A shell that can't find the command exits with 127 itself, so both ways to fail give one
  // number. A signal gives 128 plus its number: 9 becomes 137.
  return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

std::string TextEditor(const VMR_CONTROL_BASE& control) {
  const char* editor = std::getenv("EDITOR");
  // EDITOR counts when it isn't empty and the resource is exactly "true"; otherwise the editor
  // comes from the resource file.
  if (editor && *editor && control.resource_value("ext-cmd-text-editor-use-getenv") == "true")
    return editor;
  return control.resource_value("ext-cmd-text-editor");
}

void Fail(VMR_CONTROL_BASE& control, const std::string& error) {
  Log(VMR_LOGGER::INFO, error);
  control.set_last_error(error);
}

}  // namespace

void VMR_CONTROL_OBJECTS::wave_edit_audio_object() {
  if (!require_audio_object()) return;
  const std::string editor = resource_value("ext-cmd-wave-editor");
  if (editor.empty() || Run(Command(editor, selected_audio_object_repp->label())) == 127)
    Fail(*this, "Can't edit; unable to open wave editor \"" + editor + "\".");
}

void VMR_CONTROL_OBJECTS::edit_chainsetup() {
  DBC_REQUIRE(!selected_chainsetup().empty(), "selected_chainsetup().empty() != true");
  if (!require_selected()) return;
  const bool was_connected = session_repp->connected_chainsetup() == selected_chainsetup_repp;
  // Asked before the editor opens, so that a refusal costs the user no edited text.
  if (was_connected && !require_reconnectable()) return;

  const char* user = std::getenv("USER");
  const std::string directory_name = std::string("volmira-") + (user ? user : "");
  PRIVATE_TEMP_DIRECTORY directory;
  if (user) directory.create_directory(directory_name);
  const std::string file = directory.new_file_name("cs-edit-tmp", ".vmc");
  if (file.empty())
    return Fail(*this, "WARNING: Unable to create temporary directory \"" + directory_name + "\".");
  const std::string editor = TextEditor(*this);
  if (editor.empty()) return Fail(*this, "Can't edit; no text editor specified/available.");

  VMR_CHAINSETUP& old = *selected_chainsetup_repp;
  // Copies, because the old chain setup gets another file name and another name below, and is gone
  // when the position is needed.
  const std::string name = old.name(), filename = old.filename();
  const int64_t position = old.position_in_samples();
  const bool was_running = was_connected && is_running();
  save_chainsetup(file);
  // Saving counts as done when the chain setup has taken the temporary file's name. The user's
  // file name is put back in either case, so that a later save doesn't go to the temporary file.
  const bool saved = old.filename() == file;
  old.set_filename(filename);
  if (!saved) return;

  // The old chain setup stays until the new one is there, and the file when that fails.
  const auto fail = [&](const std::string& reason) {
    Fail(*this, "Can't edit; " + reason + " The chainsetup is unchanged, the edited text is in \"" +
                    file + "\".");
  };
  const std::string command = Command(editor, file);
  const int status = Run(command);
  if (status == 127) return fail("unable to open file in text editor \"" + command + "\".");
  if (status != 0)
    return fail("the text editor failed with status " + hxu_number_to_string(status) + ".");

  // On a full disk many editors leave just this.
  std::error_code error;
  // A file that can't be examined gives the largest number instead of 0, so it passes here and is
  // left to the loading below.
  if (std::filesystem::file_size(file, error) == 0) return fail("the edited text is empty.");

  std::unique_ptr<VMR_CHAINSETUP> loaded;
  try {
    loaded = std::make_unique<VMR_CHAINSETUP>(file);
  } catch (const VMR_ERROR& error) {
    return fail(error.message());
  }
  if (!loaded->interpret_result()) return fail(loaded->interpret_result_verbose());
  VMR_CHAINSETUP& edited = *loaded;
  // Without a name in the text it has got the file's.
  if (was_connected || edited.name().empty() || edited.name() == file) edited.set_name(name);
  edited.set_filename(filename);

  if (was_connected) close_chainsetup();
  const std::string old_name = file + ".old";
  // The old chain setup gives up its name first, since the edited one usually wants the same. When
  // the session refuses the edited one, the old one is selected again and gets its name back.
  old.set_name(old_name);
  if (!session_repp->add_chainsetup(std::move(loaded))) {
    session_repp->select_chainsetup(old_name);
    old.set_name(name);
    return fail("another chainsetup has the new name.");
  }
  // Deleted only now, because the messages of fail() promise that the edited text is still there.
  std::remove(file.c_str());

  // remove_chainsetup() takes no name but works on the selection, so the old one has to be
  // selected for it.
  session_repp->select_chainsetup(old_name);
  remove_chainsetup();
  select_chainsetup(edited.name());
  edited.seek_position_in_samples(position);
  if (!was_connected) return;
  if (is_valid()) connect_chainsetup();
  if (!is_connected())
    Log(VMR_LOGGER::INFO, "Can't connect; edited chainsetup is not valid.");
  else if (was_running)
    start();
}
