#include "tools/nodarra/dialogs.h"

#include <arpa/inet.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace {

/// The dialog owns it.
struct TransactionFields {
  raw1394handle_t handle;
  void (*transaction)(const TransactionFields& fields);
  GtkWidget *destination, *offset;
  GtkWidget* operand = nullptr;  ///< what to write, or how many bytes to read
  GtkWidget* result = nullptr;   ///< a GtkTextView for blocks
};

void attach(GtkWidget* table, int row, const char* label, GtkWidget* widget,
            GtkAttachOptions vertical) {
  GtkWidget* const text = gtk_label_new(label);
  gtk_misc_set_alignment(GTK_MISC(text), 0, vertical & GTK_EXPAND ? 0 : 0.5);
  gtk_table_attach(GTK_TABLE(table), text, 0, 1, row, row + 1, GTK_FILL, GTK_FILL, 5, 3);
  gtk_table_attach(GTK_TABLE(table), widget, 1, 4, row, row + 1,
                   static_cast<GtkAttachOptions>(GTK_EXPAND | GTK_FILL), vertical, 5, 3);
}

GtkWidget* tableAttachEntry(GtkWidget* table, int row, const char* label, const char* text) {
  GtkWidget* const entry = gtk_entry_new();
  gtk_entry_set_text(GTK_ENTRY(entry), text);
  gtk_entry_set_activates_default(GTK_ENTRY(entry), true);
  attach(table, row, label, entry, GTK_FILL);
  return entry;
}

GtkWidget* tableAttachScrollText(GtkWidget* table, int row, const char* label) {
  GtkWidget* view;
  GtkWidget* const scrolled = makeScrollText(view);
  gtk_widget_set_size_request(scrolled, 290, 200);  // a whole line of a block
  attach(table, row, label, scrolled, static_cast<GtkAttachOptions>(GTK_EXPAND | GTK_FILL));
  return view;
}

bool isEmptyString(const char* text) { return text[std::strspn(text, " \t")] == '\0'; }

/// The number in a field, decimal or as C has it; 0 when the field is empty. Nothing when it holds
/// something else or a number outside the limits.
std::optional<int64_t> scanEditable(GtkWidget* entry, int64_t min, int64_t max) {
  const char* const text = gtk_entry_get_text(GTK_ENTRY(entry));
  if (isEmptyString(text)) return 0;
  char* end;
  errno = 0;
  const int64_t number = std::strtoll(text, &end, 0);
  if (errno != 0 || !isEmptyString(end) || number < min || number > max) return {};
  return number;
}

struct Target {
  nodeid_t node;
  nodeaddr_t offset;
};

std::optional<Target> scan_target(const TransactionFields& fields) {
  const auto destination = scanEditable(fields.destination, 0, 0xFFFF);
  const auto offset = scanEditable(fields.offset, 0, 0xFFFFFFFFFFFF);
  if (!destination || !offset) return {};
  return Target{node_address(*destination), static_cast<nodeaddr_t>(*offset)};
}

void show_quadlet(GtkWidget* entry, std::optional<quadlet_t> quadlet) {
  char text[16] = "Error";
  if (quadlet) std::snprintf(text, sizeof text, "0x%08X", *quadlet);
  gtk_entry_set_text(GTK_ENTRY(entry), text);
}

void read_quadlet(const TransactionFields& fields) {
  const auto target = scan_target(fields);
  quadlet_t quadlet = 0;
  const bool done = target && cooked1394_read(fields.handle, target->node, target->offset,
                                              sizeof quadlet, &quadlet) >= 0;
  show_quadlet(fields.result, done ? std::optional(ntohl(quadlet)) : std::nullopt);
}

void write_quadlet(const TransactionFields& fields) {
  const auto target = scan_target(fields);
  const auto data = scanEditable(fields.operand, INT32_MIN, UINT32_MAX);
  quadlet_t quadlet = htonl(data.value_or(0));
  const bool done =
      target && data &&
      cooked1394_write(fields.handle, target->node, target->offset, sizeof quadlet, &quadlet) >= 0;
  show_quadlet(fields.operand, done ? std::optional<quadlet_t>(*data) : std::nullopt);
}

/// Nothing on failure.
std::optional<std::string> block_text(const TransactionFields& fields) {
  constexpr int64_t LONGEST_PACKET = 16384;
  const auto target = scan_target(fields);
  const auto length = scanEditable(fields.operand, 0, LONGEST_PACKET);
  if (!target || !length) return {};
  std::vector<quadlet_t> block((*length + 3) / 4);
  if (*length > 0 &&
      cooked1394_read(fields.handle, target->node, target->offset, *length, block.data()) < 0) {
    return {};
  }
  std::string text;
  for (int64_t i = 0; i < *length / 4; ++i) {
    char characters[5] = {};
    std::memcpy(characters, &block[i], 4);
    for (char& character : std::span(characters, 4)) {
      if (!g_ascii_isprint(character)) character = '.';
    }
    char line[64];
    std::snprintf(line, sizeof line, "0x%08X:\t0x%08X  %s\n",
                  static_cast<unsigned>(target->offset + 4 * i), ntohl(block[i]), characters);
    text += line;
  }
  return text;
}

void read_block(const TransactionFields& fields) {
  gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(fields.result)),
                           block_text(fields).value_or("Error").c_str(), -1);
}

/// Each "OK" runs the transaction. `add_fields` fills the table from row 2 on.
void makeTransactionDialog(const char* title, raw1394handle_t handle,
                           void (*transaction)(const TransactionFields& fields),
                           void (*add_fields)(GtkWidget* table, TransactionFields& fields)) {
  GtkWidget* const dialog = makeDialogWindow(title, 200);
  gtk_dialog_add_button(GTK_DIALOG(dialog), "Close", GTK_RESPONSE_CLOSE);
  GtkWidget* const table = gtk_table_new(4, 4, false);
  gtk_box_pack_start(GTK_BOX(GTK_DIALOG(dialog)->vbox), table, true, true, 0);

  auto fields = std::make_unique<TransactionFields>();
  fields->handle = handle;
  fields->transaction = transaction;
  fields->destination = tableAttachEntry(table, 0, "Destination ID:", "0");
  fields->offset = tableAttachEntry(table, 1, "Memory Offset:", "0xFFFFF0000000");
  add_fields(table, *fields);
  g_signal_connect(dialog, "response",
                   G_CALLBACK(+[](GtkWidget* dialog, int response, TransactionFields* fields) {
                     if (response == GTK_RESPONSE_OK) {
                       fields->transaction(*fields);
                     } else {
                       gtk_widget_destroy(dialog);
                     }
                   }),
                   fields.get());
  g_object_set_data_full(G_OBJECT(dialog), "fields", fields.release(),
                         [](void* fields) { delete static_cast<TransactionFields*>(fields); });
  gtk_widget_show_all(dialog);
}

}  // namespace

GtkWidget* makeDialogWindow(const char* title, int height) {
  GtkWidget* const dialog = gtk_dialog_new();
  gtk_window_set_title(GTK_WINDOW(dialog), title);
  gtk_container_set_border_width(GTK_CONTAINER(dialog), 5);
  gtk_window_set_default_size(GTK_WINDOW(dialog), 300, height);
  gtk_dialog_set_has_separator(GTK_DIALOG(dialog), false);
  gtk_dialog_add_button(GTK_DIALOG(dialog), "OK", GTK_RESPONSE_OK);
  gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_OK);
  return dialog;
}

GtkWidget* makeScrollText(GtkWidget*& view) {
  view = gtk_text_view_new();
  gtk_text_view_set_editable(GTK_TEXT_VIEW(view), false);
  gtk_text_view_set_cursor_visible(GTK_TEXT_VIEW(view), false);
  gtk_text_view_set_accepts_tab(GTK_TEXT_VIEW(view), false);
  gtk_text_view_set_left_margin(GTK_TEXT_VIEW(view), 4);
  PangoFontDescription* const font = pango_font_description_from_string("Monospace 9");
  gtk_widget_modify_font(view, font);
  pango_font_description_free(font);
  GtkWidget* const scrolled = gtk_scrolled_window_new(nullptr, nullptr);
  gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(scrolled), GTK_POLICY_AUTOMATIC,
                                 GTK_POLICY_ALWAYS);
  gtk_scrolled_window_set_shadow_type(GTK_SCROLLED_WINDOW(scrolled), GTK_SHADOW_IN);
  gtk_container_add(GTK_CONTAINER(scrolled), view);
  return scrolled;
}

void popup_read_quadlet(raw1394handle_t handle) {
  makeTransactionDialog("Read Quadlet", handle, read_quadlet,
                        [](GtkWidget* table, TransactionFields& fields) {
                          fields.result = tableAttachEntry(table, 2, "Result:", "");
                          gtk_editable_set_editable(GTK_EDITABLE(fields.result), false);
                        });
}

void popup_write_quadlet(raw1394handle_t handle) {
  makeTransactionDialog("Write Quadlet", handle, write_quadlet,
                        [](GtkWidget* table, TransactionFields& fields) {
                          fields.operand = tableAttachEntry(table, 2, "Data:", "");
                        });
}

void popup_read_block(raw1394handle_t handle) {
  makeTransactionDialog("Read Block", handle, read_block,
                        [](GtkWidget* table, TransactionFields& fields) {
                          fields.operand = tableAttachEntry(table, 2, "Length:", "4");
                          fields.result = tableAttachScrollText(table, 3, "Result:");
                        });
}

void popup_about() {
  GtkWidget* const dialog = makeDialogWindow("About", 200);
  GtkWidget* const box = GTK_DIALOG(dialog)->vbox;
  GtkWidget* const name = gtk_label_new("Nodarra 0.7.1\nA utility to access the IEEE1394 bus.");
  gtk_label_set_justify(GTK_LABEL(name), GTK_JUSTIFY_CENTER);
  gtk_box_pack_start(GTK_BOX(box), name, true, true, 5);
  GtkWidget* const credits = gtk_label_new("Written by the developers of this workstation.");
  gtk_label_set_justify(GTK_LABEL(credits), GTK_JUSTIFY_LEFT);
  gtk_box_pack_start(GTK_BOX(box), credits, true, true, 5);
  g_signal_connect(dialog, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
  gtk_widget_show_all(dialog);
}
