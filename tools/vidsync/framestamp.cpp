// Writes 150 pictures that show their frame number and timecode, and a closing one. Made into a
// film, they show whether a player keeps in time.

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "tools/common/program.h"
#include "tools/vidsync/stamped_frame.h"
#include "tools/vidsync/timecode.h"

namespace {

// Also the number of the closing picture, as the stamped ones run from 0 to 149.
constexpr int FRAMES = 150;
// Values for text_element::xpos; 0 centres because it is neither -1 nor -3.
constexpr int LEFT = -1, CENTRED = 0;

int usage(const char* program) {
  std::printf(
      "%s -   render time stamps on tiff frames\n"
      "usage: %s <base-path>\n"
      "\n"
      "  This is work in progres. it generates a tiff image sequence\n"
      "  with the frame number and SMPTE rendered on a black tiff.\n"
      "    mkdir /tmp/sequence/ \n"
      "    %s /tmp/sequence/\n"
      "  use with .../vidlume/trunk/contrib/framestamp/reelmarker.sh\n",
      program, program, program);
  return 1;
}

// One write bit of owner, group or others is enough: mode 0755 passes, 0555 doesn't.
bool test_dir(const char* path) {
  struct stat status;
  return stat(path, &status) == 0 && S_ISDIR(status.st_mode) && (status.st_mode & 0222);
}

// Leading zeros keep the names in the order of the pictures. Even the longest int, 11 characters
// with its sign, fits into `name`.
std::string frame_path(const std::string& folder, int frame) {
  char name[32];
  std::snprintf(name, sizeof name, "/frame_%07i.tif", frame);
  return folder + name;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return usage(argv[0]);
  const std::string folder = argv[1];
  if (!test_dir(argv[1])) fail("directory %s does not exist\n", argv[1]);

  std::printf("writing %s -> %s\nwaiting 5 sec. press CTRL-C to interrupt.",
              frame_path(folder, 0).c_str(), frame_path(folder, FRAMES).c_str());
  // The text has no newline at its end, so without this it could stay unseen during the wait.
  std::fflush(stdout);
  sleep(5);
  signal_setup();  // from here on a picture that was begun is finished

  const Timecode timecode;
  bool complete = true;
  for (int i = 0; complete && i < FRAMES; ++i) {
    // Looked at only between pictures; an interrupted run gets no closing picture.
    if (end_signal() != 0) return 1;
    const std::string path = frame_path(folder, i);
    std::printf(" file: %s\r", path.c_str());
    std::fflush(stdout);
    const text_element elements[] = {{"Frame: " + std::to_string(i), CENTRED, 5},
                                     {timecode.frame_to_smptestring(i, false), CENTRED, 98}};
    complete = render_frame(path, elements);
  }
  const text_element credits[] = {{"Frame", LEFT, 5},
                                  {"stamp", LEFT, 30},
                                  {"text by FreeType", LEFT, 80},
                                  {"files by libtiff", LEFT, 100}};
  // render_frame() stands before &&, so the closing picture is tried even after another has
  // failed; the status is 0 only when all were written.
  return render_frame(frame_path(folder, FRAMES), credits) && complete ? 0 : 1;
}
