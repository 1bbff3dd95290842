/*
 * Drops value changes of the ignored port and queues those of other ports.
 */
#include "synthclient/gui/gtk_client_hooks.hh"

namespace PeloGtk {

void GtkClientHooks::control_change(const ControlModel& control) {
  {
    std::lock_guard lock(ignored_port_mutex_);
    if (control.port_path == ignored_port_) return;
  }
  // The lock has ended by now, so it is never held together with the queue's.
  events.push(ControlChangeEvent{control});
}

void GtkClientHooks::set_ignored_port(const std::string& path) {
  std::lock_guard lock(ignored_port_mutex_);
  ignored_port_ = path;
}

}  // namespace PeloGtk
