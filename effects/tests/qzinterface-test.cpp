/*
 * Runs the window against the engine, with files, a pipe and an audio server. A test sets names
 * and effects through the widgets or the window's setters, presses buttons by their text, and
 * turns the event loop itself until the status bar says what it waits for. Message boxes block the
 * call that opens them, so a Reader has to live before that call. WindowInAStudio adds a second
 * JACK client, which moves the transport and measures what the effect plays.
 */
#include "qzinterface.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <jack/jack.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QApplication>
#include <QDropEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QMimeData>
#include <QPushButton>
#include <QStatusBar>
#include <QTabWidget>
#include <QTimer>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "support/audio_server.h"
#include "support/command.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;
using testing::Not;

namespace {

using Samples = std::vector<int16_t>;

// Opened at the end, so that tellg() gives the size. For a file that cannot be opened it gives -1,
// and -1 / 2 is 0 samples, so a missing output compares as empty.
Samples Read(const std::string& path) {
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  Samples samples(file.tellg() / 2);
  file.seekg(0).read(reinterpret_cast<char*>(samples.data()), samples.size() * 2);
  return samples;
}

class Window : public testing::Test {
 protected:
  void Press(const QString& text) {
    for (auto* button : window_.findChildren<QPushButton*>())
      if (button->text() == text) return button->click();
    FAIL() << "no button " << text.toStdString();
  }

  // Has no time limit, and returns at once when the bar already shows the text. Between checks it
  // sleeps until Qt has an event.
  void WaitForStatus(const QString& status) {
    const auto* bar = window_.findChild<QStatusBar*>("qsbar");
    while (!bar->currentMessage().contains(status))
      QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
  }

  /// While it lives, message boxes are read and closed.
  class Reader {
   public:
    // A modal box runs an event loop of its own inside the call that opened it. The timer still
    // fires there, and accept() lets that call return.
    Reader() {
      QObject::connect(&timer_, &QTimer::timeout, [this] {
        if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
          text = box->text().toStdString();
          reason = box->informativeText().toStdString();
          box->accept();
        }
      });
      timer_.start(10);
    }
    std::string text, reason;

   private:
    QTimer timer_;
  };

  void Choose(const QString& effect) {
    auto* list = window_.findChild<QTabWidget*>("maptab")->widget(0)->findChild<QListWidget*>();
    list->setCurrentItem(list->findItems(effect, Qt::MatchExactly).value(0));
  }
  void SetValue(const QString& text) {
    auto* field = window_.findChild<QLineEdit*>("value1");
    field->setText(text);
    Q_EMIT field->returnPressed();
  }

  // Declared before window_, and so destroyed after it: the window's files have their folder to
  // the end.
  house::ScratchFolder folder_;
  QZInterface window_;
};

TEST_F(Window, SendsAFileThroughTheChosenEffect) {
  // Raw files have two channels of 16 bits. The comma is part of the name.
  const std::string in = folder_.path("take 1, loud.raw"), out = folder_.path("out.raw");
  // All samples are even, as i * 14 and 60000 are, so halving them is exact. Values above 32767
  // wrap to negative ones: 40000 becomes -25536. The 50001 frames don't divide into buffers of an
  // even length, so the end of the file is tested too.
  Samples samples(100002), half;
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<int16_t>(i * 14 % 60000);
  for (const int16_t sample : samples) half.push_back(sample / 2);
  std::ofstream(in, std::ios::binary)
      .write(reinterpret_cast<const char*>(samples.data()), samples.size() * 2);
  window_.findChild<QLineEdit*>("inputrow_name")->setText(QString::fromStdString(in));
  window_.findChild<QLineEdit*>("outputrow_name")->setText(QString::fromStdString(out));

  Press("Start");
  WaitForStatus("finished");
  Press("Stop");
  WaitForStatus("not started");
  EXPECT_TRUE(Read(out) == samples);

  Choose("Amplify");
  window_.findChild<QLineEdit*>("value1")->setText("50");
  Press("Start");
  WaitForStatus("finished");
  Press("Stop");
  EXPECT_TRUE(Read(out) == half);

  // Another song is chosen, then this one after all: it begins anew.
  Press("Start");
  // With the file gone, only an output opened anew can bring it back. That the input has the same
  // name as at the last start must not be enough to go on with the old run.
  std::filesystem::remove(out);
  for (const std::string& name : {std::string("null"), in})
    window_.set_input_name(QString::fromStdString(name));
  Press("Start");
  EXPECT_TRUE(std::filesystem::exists(out));
}

TEST_F(Window, ADroppedFileTakesThePlaceOfTheName) {
  QMimeData file;
  file.setUrls({QUrl::fromLocalFile("/takes/schön 1.wav")});
  QDragEnterEvent enter({5, 5}, Qt::CopyAction, &file, Qt::LeftButton, Qt::NoModifier);
  QDropEvent drop({5, 5}, Qt::CopyAction, &file, Qt::LeftButton, Qt::NoModifier);
  for (QEvent* event : std::initializer_list<QEvent*>{&enter, &drop}) {
    QCoreApplication::sendEvent(window_.findChild<QLineEdit*>("inputrow_name"), event);
    EXPECT_TRUE(event->isAccepted());
  }
  EXPECT_EQ(window_.input_name(), "/takes/schön 1.wav");
}

TEST_F(Window, SaysWhyItCannotStart) {
  Reader message;
  window_.set_output_name("null");
  for (const char* name : {"missing.wav", "unknown.kind"}) {
    window_.set_input_name(QString::fromStdString(folder_.path(name)));
    Press("Start");
    EXPECT_EQ(message.text, "Unable to start processing!");
    EXPECT_THAT(message.reason, HasSubstr(name));
    EXPECT_THAT(message.reason, Not(HasSubstr("aio-register"))) << "nobody can type it here";
  }

  // Files of different rates. The comma is part of the name.
  const std::string in = folder_.path("take,1.wav"), out = folder_.path("out.wav");
  house::Run("sox -n -b 16 -r 44100 " + in + " trim 0 1; sox -n -b 16 -r 48000 " + out +
             " trim 0 1");
  window_.set_input_name(QString::fromStdString(in));
  window_.set_output_name(QString::fromStdString(out));
  Press("Start");
  EXPECT_THAT(message.reason, HasSubstr("write resample,auto,FILE as the input"));
  EXPECT_THAT(message.reason, HasSubstr("give the new one another name"));

  // The next start takes the new names, and both pieces of advice help.
  message.text.clear();
  window_.set_input_name(QString::fromStdString("resample,auto," + in));
  window_.set_output_name(QString::fromStdString(folder_.path("new.wav")));
  Press("Start");
  ASSERT_EQ(message.text, "") << message.reason;
  WaitForStatus("finished");
}

TEST_F(Window, TellsOfAFullDisk) {
  const std::string out = folder_.path("out.raw");
  // Opening /dev/full succeeds, but each write to it fails with ENOSPC, so the error comes while
  // the engine runs.
  std::filesystem::create_symlink("/dev/full", out);
  window_.set_input_name("null");
  window_.set_output_name(QString::fromStdString(out));
  // The status bar tells of the error first, and the box comes when the run is ended: by Stop in
  // the first round, by closing the window in the second.
  for (const bool quits : {false, true}) {
    WaitForStatus("not started");
    Press("Start");
    WaitForStatus("error, ");
    WaitForStatus("No space left on device");
    Reader message;
    quits ? void(window_.close()) : Press("Stop");
    EXPECT_THAT(message.reason, HasSubstr("out.raw"));
  }
}

TEST_F(Window, ATakeGoesOnWhenItsSlowDiskIsBack) {
  const std::string out = folder_.path("out.raw");
  mkfifo(out.c_str(), 0600);
  // Without O_NONBLOCK, open() would wait for a writer. Nothing is read yet, so the pipe fills up
  // and the engine's writing gets stuck.
  const int disk = open(out.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  window_.set_input_name("rtnull");
  window_.set_output_name(QString::fromStdString(out));
  Press("Start");
  // Until more has come than the pipe and the engine's buffer hold.
  const auto* bar = window_.findChild<QStatusBar*>("qsbar");
  // Cuts out the number between "running, " and "sec". Other texts give 0, and the loop goes on.
  while (bar->currentMessage().section("running, ", 1).section("sec", 0, 0).toDouble() < 1)
    QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
  {
    Reader message;
    Press("Start");
    EXPECT_EQ(message.reason, "The engine does not stop.");
  }

  // Now read() waits for sound instead of failing at once, and the thread doesn't spin.
  fcntl(disk, F_SETFL, 0);
  std::atomic<bool> is_closed = false, has_ended = false;
  // read() gives 0 only when no writer has the pipe open, so is_closed tells that the engine let
  // go of the output. After Stop it gives 0 at once, which lets the loop see has_ended and join()
  // return.
  std::thread writing([&] {
    for (char sound[4096]; !has_ended;)
      if (read(disk, sound, sizeof sound) == 0) is_closed = true;
  });
  for (const std::string& name : {out + "x", out})  // a slip of the finger
    window_.set_output_name(QString::fromStdString(name));
  Press("Start");
  WaitForStatus("running");
  EXPECT_FALSE(is_closed) << "the take begins anew";
  Press("Stop");
  has_ended = true;
  writing.join();
  close(disk);
}

TEST_F(Window, AnotherEffectLeavesTheRecordingAlone) {
  const std::string other = folder_.path("other.raw");
  window_.set_input_name("rtnull");
  window_.set_output_name(QString::fromStdString(folder_.path("out.raw")));
  Press("Start");
  WaitForStatus("running");
  // A new name waits for Start; choosing an effect in between must not open it.
  window_.set_output_name(QString::fromStdString(other));
  Choose("Amplify");
  WaitForStatus("running");
  EXPECT_FALSE(std::filesystem::exists(other));
  Press("Start");
  WaitForStatus("running");
  EXPECT_TRUE(std::filesystem::exists(other));
}

// A base of its own, listed before Window: the server is up before the window and the client are
// made, and goes down after them.
struct Studio {
  house::AudioServer server{256};
};

/// Beside another program, which leads the audio server's transport and listens to the effect.
class WindowInAStudio : Studio, public Window {
 protected:
  WindowInAStudio() {
    jack_set_process_callback(
        other_,
        [](jack_nframes_t frames, void* self) {
          return static_cast<WindowInAStudio*>(self)->Listen(frames);
        },
        this);
    jack_activate(other_);
  }
  // Closing ends the callbacks before the members they use are destroyed.
  ~WindowInAStudio() override { jack_client_close(other_); }

  // Runs in JACK's thread, hence the atomics. The last sample of a period stands for its level.
  int Listen(jack_nframes_t frames) {
    level_ = static_cast<float*>(jack_port_get_buffer(port_, frames))[frames - 1];
    ++periods_;
    return 0;
  }
  // Connects again whenever the effect's port is new, since a connection goes with its port. Polls
  // without sleeping, because a change of level_ is no Qt event.
  void WaitForLevel(float level) {
    while (std::abs(level_ - level) > 0.001f) {
      if (jack_port_connected(port_) == 0) jack_connect(other_, "stompra:out_1", "other:in");
      QCoreApplication::processEvents();
    }
  }
  void StopTransport() {
    WaitForStatus("running");
    jack_transport_stop(other_);
    WaitForStatus("stopped");
  }
  /// The transport stands, also when all that was on its way has happened.
  bool IsAtRest() const {
    for (const int end = periods_ + 20; periods_ < end;) QCoreApplication::processEvents();
    return jack_transport_query(other_, nullptr) == JackTransportStopped;
  }

  jack_client_t* const other_ = jack_client_open("other", JackNoStartServer, nullptr);
  jack_port_t* const port_ =
      jack_port_register(other_, "in", JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0);
  std::atomic<float> level_ = 0;
  std::atomic<int> periods_ = 0;
};

TEST_F(WindowInAStudio, WaitsForTheTransportWhileItsUserChooses) {
  const std::string in = folder_.path("in.raw");
  // 1 << 14 is half of full scale, 0.5 at the port, so Amplify gives 0.25 at 50, 1 at 200 and 0.75
  // at 150, and the Limiter leaves 0.5.
  const Samples samples(60 * 96000, 1 << 14);  // lasts longer than any of this takes
  std::ofstream(in, std::ios::binary)
      .write(reinterpret_cast<const char*>(samples.data()), samples.size() * 2);
  window_.set_input_name(QString::fromStdString(in));
  window_.set_output_name("jack");
  window_.setup_chainsetup();
  window_.start_processing(true);

  Choose("Limiter");
  Choose("Amplify");
  SetValue("50");
  EXPECT_TRUE(IsAtRest());
  jack_transport_start(other_);
  WaitForLevel(0.25);

  // Another effect goes on, and so does one that follows before the first one has started.
  Choose("Limiter");
  Choose("Amplify");
  SetValue("200");
  WaitForLevel(1);

  StopTransport();
  // A change while the transport stands must not start it, and is heard after the next start.
  SetValue("150");
  EXPECT_TRUE(IsAtRest());
  jack_transport_start(other_);
  WaitForLevel(0.75);

  StopTransport();
  Choose("Limiter");
  EXPECT_TRUE(IsAtRest());
  jack_transport_start(other_);
  WaitForLevel(0.5);
}

TEST_F(WindowInAStudio, TellsOfAnotherPeriod) {
  window_.set_input_name("null");
  window_.set_output_name("jack");
  Press("Start");
  WaitForStatus("running");
  jack_set_buffer_size(other_, 512);
  WaitForStatus("The audio server has changed its period. Press Start to go on.");
  Press("Start");
  WaitForStatus("running");
  WaitForStatus("] .");
}

}  // namespace
