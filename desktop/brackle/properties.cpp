/*
 * Reads window properties through one reader, which owns Xlib's buffer until it goes out of scope.
 * Both public functions check what came back before they use the data. Texts end up in Latin-1
 * whatever their encoding was; compound text goes through UTF-8 on the way.
 */
#include "desktop/brackle/properties.h"

#include <X11/Xatom.h>
#include <X11/Xutil.h>

#include <memory>

namespace {

struct Free {
  void operator()(unsigned char* data) const { XFree(data); }
};

struct Property {
  Atom type = None;
  int format = 0;
  unsigned long count = 0;
  std::unique_ptr<unsigned char, Free> data;
};

/// `length` in units of 32 bits.
Property read_property(Display* display, Window window, Atom name, Atom type, long length) {
  Property property;
  unsigned long rest;
  unsigned char* data = nullptr;
  if (XGetWindowProperty(display, window, name, 0, length, False, type, &property.type,
                         &property.format, &property.count, &rest, &data) != Success) {
    // Format 0 in this empty value makes both callers answer with nothing.
    return {};
  }
  property.data.reset(data);
  return property;
}

std::string latin1_of_utf8(std::string_view text) {
  std::string latin1;
  for (size_t i = 0; i < text.size(); ++i) {
    const auto byte = static_cast<unsigned char>(text[i]);
    if (byte < 0x80) {
      latin1 += text[i];
    } else if ((byte == 0xc2 || byte == 0xc3) && i + 1 < text.size() &&
               (text[i + 1] & 0xc0) == 0x80) {
      // The low two bits of the first byte become the top two: c3 bc gives 3 << 6 | 3c = fc, a u
      // with two dots.
      latin1 += static_cast<char>((byte & 3) << 6 | (text[++i] & 0x3f));
    }  // All other bytes belong to characters that Latin-1 lacks.
  }
  return latin1;
}

std::string utf8_of_compound_text(Display* display, Property& property) {
  XTextProperty text = {property.data.get(), property.type, property.format, property.count};
  char** list = nullptr;
  int count = 0;
  // A positive answer is the number of characters that could not be converted.
  if (Xutf8TextPropertyToTextList(display, &text, &list, &count) < 0 || !list) return {};
  // The property may hold several strings with zeros between them; the first is taken.
  std::string utf8 = count > 0 ? list[0] : "";
  XFreeStringList(list);
  return utf8;
}

}  // namespace

std::optional<std::string> read_text(Display* display, Window window, Atom name) {
  // 100 units are 400 bytes; the rest of a longer text is not read.
  Property property = read_property(display, window, name, AnyPropertyType, 100);
  // Tested before the data is used, which is null when the window lacks the property.
  if (property.format != 8 || property.count == 0) return {};
  // Xlib puts a zero behind the data.
  std::string text = reinterpret_cast<const char*>(property.data.get());
  if (property.type == XInternAtom(display, "UTF8_STRING", False)) {
    text = latin1_of_utf8(text);
  } else if (property.type == XInternAtom(display, "COMPOUND_TEXT", False)) {
    text = latin1_of_utf8(utf8_of_compound_text(display, property));
  } else if (property.type != XA_STRING) {
    return {};
  }
  if (text.find_first_not_of(' ') == text.npos) return {};
  return text;
}

std::vector<unsigned long> read_items(Display* display, Window window, Atom name, Atom type,
                                      long most) {
  const Property property = read_property(display, window, name, type, most);
  // For a property of another type the server reports that type and sends no items. A missing
  // property has format 0, so its null pointer never gets into the arithmetic below.
  if (property.format != 32 || property.type != type) return {};
  // Xlib hands out 32-bit items as longs.
  const auto* items = reinterpret_cast<const unsigned long*>(property.data.get());
  return {items, items + property.count};
}
