/*
 * Opens a window with the text a node gives about itself and, for an AV/C device, adds keys and a
 * status line. The text is made once, when the window opens, while the status is polled for as
 * long as the window exists. The polling object belongs to the dialog and is deleted by its
 * "destroy" signal. Because physical IDs can change with a bus reset, it looks its node up again
 * before a command or a poll.
 */
#include "tools/nodarra/node_window.h"

#include <cstdarg>
#include <memory>

#include "tools/nodarra/dialogs.h"

namespace {

/// The keys of one window and the line that says what the tape does. The window owns it.
class AvcStatusPoll {
 public:
  // Copies the ROM data and the ID instead of keeping the node, whose tree may be replaced while
  // the window is open. The entry stays empty until the first poll, half a second later.
  AvcStatusPoll(CurrentTopology& topology, const TopologyNode& node, GtkWidget* entry)
      : topology_(topology), rom_(node.rom), id_(node.self_id.physical_id), entry_(entry) {
    wait();
  }
  // A poll ends by arming the next timer, so timer_ names a waiting one whenever the main loop is
  // back in control.
  ~AvcStatusPoll() { g_source_remove(timer_); }
  AvcStatusPoll(const AvcStatusPoll&) = delete;
  AvcStatusPoll& operator=(const AvcStatusPoll&) = delete;

  using Operation = void (*)(raw1394handle_t handle, phyid_t id);
  /// Does nothing when the deck is gone.
  void drive(Operation operation) {
    if (find()) operation(topology_.handle(), id_);
  }

 private:
  // Remembers the new ID when the node has moved. When it is not found, id_ keeps its last value
  // and the next call searches again, so a deck that comes back is picked up.
  bool find() {
    const std::optional<phyid_t> id = topology_.find(rom_, id_);
    if (id) id_ = *id;
    return id.has_value();
  }

  /// The pause begins when a poll has ended: a deck that is busy holds up the window for a second.
  void wait() {
    timer_ = g_timeout_add(
        500,
        [](void* poll) -> gboolean {
          static_cast<AvcStatusPoll*>(poll)->update_avc_status();
          // Ends this timer, since update_avc_status() has already armed the next. Returning true
          // would keep both running and add another with each poll. A poll that takes one second
          // thus leads to one about every 1.5 s.
          return false;
        },
        this);
  }

  void update_avc_status() {
    debug(1, "Getting AV/C status\n");
    const char* state = "Unknown";
    if (find()) {
      state = avc_decode_vcr_response(avc_transaction(topology_.handle(), id_, TRANSPORT_STATE, 4));
    }
    gtk_entry_set_text(GTK_ENTRY(entry_), state);
    wait();
  }

  CurrentTopology& topology_;
  const NodeRomInfo rom_;
  phyid_t id_;
  GtkWidget* const entry_;
  guint timer_;
};

// Makes an ordinary function with the signature of "clicked" out of each operation, so that a
// table can hold them and the deck can come in as user data.
template <AvcStatusPoll::Operation operation>
void press(GtkButton*, AvcStatusPoll* deck) {
  deck->drive(operation);
}

struct Key {
  const char* label;
  void (*pressed)(GtkButton*, AvcStatusPoll*);
};
constexpr Key FIRST_ROW[] = {
    {"<<", press<avc_rewind>}, {"PLAY", press<avc_play>}, {">>", press<avc_forward>}};
constexpr Key SECOND_ROW[] = {{"STOP", press<avc_stop>},
                              {"||", press<avc_pause>},
                              {"Eject", press<avc_eject>},
                              {"Record", press<avc_record>}};

void make_avc_buttons(GtkWidget* dialog, CurrentTopology& topology, const TopologyNode& node) {
  GtkWidget* const status = gtk_entry_new();
  gtk_editable_set_editable(GTK_EDITABLE(status), false);
  // Owned here until the dialog's "destroy" handler takes over at the end. The buttons get only a
  // borrowed pointer, which is good as long as the dialog lives.
  auto poll = std::make_unique<AvcStatusPoll>(topology, node, status);

  GtkBox* const box = GTK_BOX(GTK_DIALOG(dialog)->vbox);
  // The rows have three and four keys; as spans they share one type and can go through the same
  // loop.
  for (const std::span<const Key> keys : {std::span<const Key>(FIRST_ROW), {SECOND_ROW}}) {
    GtkWidget* const row = gtk_hbox_new(true, 3);
    for (const Key& key : keys) {
      GtkWidget* const button = gtk_button_new_with_label(key.label);
      g_signal_connect(button, "clicked", G_CALLBACK(key.pressed), poll.get());
      gtk_box_pack_start(GTK_BOX(row), button, true, true, 0);
    }
    gtk_box_pack_start(box, row, false, false, 2);
  }
  GtkWidget* const row = gtk_hbox_new(false, 3);
  gtk_box_pack_start(GTK_BOX(row), gtk_label_new("Status: "), false, false, 0);
  gtk_box_pack_start(GTK_BOX(row), status, true, true, 0);
  gtk_box_pack_start(box, row, false, false, 2);

  g_signal_connect(dialog, "destroy",
                   G_CALLBACK(+[](GtkWidget*, AvcStatusPoll* poll) { delete poll; }),
                   poll.release());
}

[[gnu::format(printf, 1, 2)]] std::string format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  // GLib allocates as much as the text needs, so no length has to be guessed. The copy into a
  // string lets the buffer be freed here.
  char* const text = g_strdup_vprintf(format, arguments);
  va_end(arguments);
  const std::string result = text;
  g_free(text);
  return result;
}

const char* subunit_name(int type) {
  switch (type) {
    case 0:
      return "Video Monitor";
    case 3:
      return "Disc Recorder";
    case 4:
      return "Tape Recorder";
    case 5:
      return "Tuner";
    case 7:
      return "Video Camera";
    case 28:
      return "Vendor Unique";
    default:
      return "Unknown";
  }
}

// Asks the device over the bus, but only if it is an AV/C device. An empty result means that the
// table held no subunit.
std::string subunit_text(raw1394handle_t handle, const TopologyNode& node) {
  if (node.rom.node_type != AVC_DEVICE) return "N/A\n";
  debug(0, "Getting AVC subunit info\n");
  std::array<quadlet_t, 8> table;
  const int result = avc_subunit_info(handle, node.self_id.physical_id, table);
  debug(0, "Got AVC subunit info\n");
  if (result < 0) return "Error getting subunit info\n";
  std::string text;
  for (const quadlet_t quadlet : table) {
    for (int shift = 24; shift >= 0; shift -= 8) {
      // Four entries are packed in a quadlet, the highest byte first, and 0xFF marks an unused
      // one. The upper five bits are the type, the lower three plus one the number shown: 0x21
      // gives type 4 and 1 + 1, thus "Tape Recorder: 2".
      const int subunit = quadlet >> shift & 0xFF;
      if (subunit == 0xFF) continue;
      text += format("%s: %i\n", subunit_name(subunit >> 3), 1 + (subunit & 7));
    }
  }
  return text;
}

}  // namespace

std::string node_text(raw1394handle_t handle, const TopologyNode& node) {
  const SelfIdRecord& self_id = node.self_id;
  const NodeRomInfo& rom = node.rom;
  std::string leafes;
  for (const std::optional<std::string>& leaf : rom.textual_leafes) {
    // The leaves share about 1000 bytes: with four, each is cut to 250. Unreadable ones are left
    // out here but still count in the share and in the number printed below.
    if (leaf) leafes += "\n" + leaf->substr(0, 1000 / rom.textual_leafes.size());
  }
  return format(
      "SelfID Info\n-----------\nPhysical ID: %i\nLink active: %s\nGap Count: %i\nPHY Speed: %s\n"
      "PHY Delay: %s\nIRM Capable: %s\nPower Class: %s\n%sInit. reset: %s\n\n"
      "CSR ROM Info\n------------\nGUID: 0x%08X%08X\nNode Capabilities: 0x%08X\n"
      "Vendor ID: 0x%08X\nUnit Spec ID: 0x%08X\nUnit SW Version: 0x%08X\nModel ID: 0x%08X\n"
      "Nr. Textual Leafes: %i\n\nVendor: %s\nTextual Leafes: %s\n\n"
      "AV/C Subunits\n-------------\n%s",
      self_id.physical_id, yes_no(self_id.link_active), self_id.gap_count,
      decode_speed(self_id.speed), decode_delay(self_id.delay), yes_no(self_id.contender),
      decode_pwr(self_id.power_class), decode_all_ports_status(self_id).c_str(),
      yes_no(self_id.initiated_reset), rom.guid_high, rom.guid_low, rom.node_capabilities,
      rom.vendor_id, rom.unit_spec_id, rom.unit_sw_version, rom.model_id,
      static_cast<int>(rom.textual_leafes.size()), rom.vendor_name.c_str(), leafes.c_str(),
      subunit_text(handle, node).c_str());
}

void popup_nodeinfo(CurrentTopology& topology, const TopologyNode& node, const char* title) {
  GtkWidget* const dialog = makeDialogWindow(*title ? title : "Node Info", 300);
  GtkWidget* view;
  GtkWidget* const scrolled = makeScrollText(view);
  gtk_box_pack_start(GTK_BOX(GTK_DIALOG(dialog)->vbox), scrolled, true, true, 0);
  const std::string text = node_text(topology.handle(), node);
  // The text buffer accepts only UTF-8, while names from a ROM may hold any bytes, and the cut in
  // node_text() can split a character.
  char* const valid = g_utf8_make_valid(text.data(), text.size());
  gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(view)), valid, -1);
  g_free(valid);
  // The keys must be in place before gtk_widget_show_all() below, which makes them visible along
  // with the rest.
  if (node.rom.node_type == AVC_DEVICE) make_avc_buttons(dialog, topology, node);
  g_signal_connect(dialog, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
  gtk_widget_show_all(dialog);
}
