/*
 * Lets a test thread act as the user of GTK windows. Whatever touches widgets is sent to the GTK
 * thread as an idle task and waited for, while mouse and keyboard go through xdotool and the X
 * server like real input. A test typically finds a widget, turns its place into a mouse command,
 * runs that and asks for the result; InGtk() makes sure that the input has arrived by then. main()
 * keeps the GTK loop alive until the tests are through.
 */
#include "desk.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "support/command.h"
#include "support/wait_for.h"

#include <gdk/gdkx.h>  // last, since X defines names that others use

namespace {

void Visit(GtkWidget* widget, const std::function<void(GtkWidget*)>& visitor) {
  // Unmapped widgets are skipped with all they contain, so searches only find what is on display.
  if (!gtk_widget_get_mapped(widget)) return;
  visitor(widget);
  if (!GTK_IS_CONTAINER(widget)) return;
  // GTK takes a plain function here, so the lambda captures nothing and gets the visitor through
  // the data pointer.
  const auto visit = [](GtkWidget* child, gpointer with) {
    Visit(child, *static_cast<const std::function<void(GtkWidget*)>*>(with));
  };
  gtk_container_forall(GTK_CONTAINER(widget), visit,
                       const_cast<std::function<void(GtkWidget*)>*>(&visitor));
}

GtkWidget* Search(const std::string& text) {
  GtkWidget* found = nullptr;
  GList* const windows = gtk_window_list_toplevels();
  for (const GList* window = windows; window; window = window->next) {
    Visit(GTK_WIDGET(window->data), [&](GtkWidget* widget) {
      // The type name counts only for widgets that are neither labels nor windows; those go by
      // their text or title, which may be null.
      const char* shown = G_OBJECT_TYPE_NAME(widget);
      if (GTK_IS_LABEL(widget)) shown = gtk_label_get_text(GTK_LABEL(widget));
      if (GTK_IS_WINDOW(widget)) shown = gtk_window_get_title(GTK_WINDOW(widget));
      if (!found && shown && shown == text) found = widget;
    });
  }
  g_list_free(windows);
  return found;
}

GdkRectangle OnScreen(GtkWidget* widget) {
  int x = 0, y = 0;
  gdk_window_get_origin(widget->window, &x, &y);
  // A widget without a window of its own lies somewhere in its parent's: with that at x 100 and an
  // allocation at 20, it starts at 120. One with its own window starts at the window's origin.
  const bool has_window = gtk_widget_get_has_window(widget);
  const GtkAllocation& size = widget->allocation;
  return {x + (has_window ? 0 : size.x), y + (has_window ? 0 : size.y), size.width, size.height};
}

/// Runs it in the GTK thread when that has nothing else to do.
void RunWhenIdle(const std::function<void()>& work) {
  using Task = std::packaged_task<void()>;
  auto* const task = new Task(work);
  std::future<void> done = task->get_future();
  g_idle_add_full(
      G_PRIORITY_LOW,
      [](gpointer data) -> gboolean {
        (*static_cast<Task*>(data))();
        return false;
      },
      task, [](gpointer data) { delete static_cast<Task*>(data); });
  // Must not be called from the GTK thread, which would wait here for a task that only it can run.
  done.wait();
}

/// Lets go of a button in the moment in which it was pressed, however late a busy machine does
/// that: after half a second, GTK would close the menu that the press has opened.
GdkFilterReturn ClickQuickly(GdkXEvent* event, GdkEvent*, gpointer) {
  static Time pressed = 0;
  // Every X event begins with its type, so that can be read here before it is known to be a button
  // event.
  XButtonEvent& button = static_cast<XEvent*>(event)->xbutton;
  if (button.type == ButtonPress) pressed = button.time;
  if (button.type == ButtonRelease) button.time = pressed;
  return GDK_FILTER_CONTINUE;
}

void Log(const char*, GLogLevelFlags level, const char* message, gpointer) {
  if (level & (G_LOG_LEVEL_CRITICAL | G_LOG_LEVEL_WARNING)) ADD_FAILURE() << message;
}

}  // namespace

void InGtk(const std::function<void()>& work) {
  // The first round brings in what the X server still has to send. Those events outrank the
  // low-priority second round and are handled before the work runs.
  RunWhenIdle([] { gdk_display_sync(gdk_display_get_default()); });
  RunWhenIdle(work);
}

void Do(const std::string& commands) { EXPECT_EQ(house::Run("xdotool " + commands).status, 0); }

// The place is measured now, not when the command runs. The space at the end lets commands be
// joined.
std::string To(GtkWidget* widget, int x, int y) {
  const GdkRectangle place = Ask([=] { return OnScreen(widget); });
  return "mousemove " + std::to_string(place.x + (x < 0 ? place.width / 2 : x)) + ' ' +
         std::to_string(place.y + (y < 0 ? place.height / 2 : y)) + ' ';
}

GtkWidget* Find(const std::string& text) {
  GtkWidget* found = nullptr;
  // After a timeout the test is marked as failed and the result is null.
  EXPECT_TRUE(house::WaitFor([&] { return found = Ask([&] { return Search(text); }); })) << text;
  return found;
}

GtkWidget* Beside(GtkWidget* label) {
  return Ask([=] {
    const GdkRectangle from = OnScreen(label);
    GtkWidget* nearest = nullptr;
    Visit(gtk_widget_get_toplevel(label), [&](GtkWidget* widget) {
      if (!gtk_widget_get_can_focus(widget)) return;
      const GdkRectangle place = OnScreen(widget);
      const int middle = from.y + from.height / 2;
      // Its left edge must lie at or beyond the label's right edge, and its height must span the
      // label's middle. Without such a control the result is null.
      if (place.x < from.x + from.width || middle < place.y || middle >= place.y + place.height)
        return;
      if (!nearest || place.x < OnScreen(nearest).x) nearest = widget;
    });
    return nearest;
  });
}

void Show(GtkWidget* window) {
  InGtk([=] { gtk_widget_show_all(window); });
  // The X window exists only once the widget has been shown.
  const auto id = Ask([=] { return GDK_WINDOW_XID(window->window); });
  Do("windowfocus --sync " + std::to_string(id));
}

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  gtk_init(&argc, &argv);
  g_log_set_default_handler(Log, nullptr);
  gdk_window_add_filter(nullptr, ClickQuickly, nullptr);
  // Set and read in the GTK thread only. It tells the end of the tests from a test that quits the
  // main loop, after which the loop starts again.
  bool done = false;
  int status = 1;
  std::thread tests([&] {
    status = RUN_ALL_TESTS();
    RunWhenIdle([&done] {
      done = true;
      gtk_main_quit();
    });
  });
  while (!done) gtk_main();  // Some tests quit the program.
  tests.join();
  return status;
}
