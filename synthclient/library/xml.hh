// The little that patch files need of libxml2.
#pragma once

#include <libxml/tree.h>

#include <memory>
#include <string>

namespace LibPeloClient::xml {

struct Free {
  void operator()(xmlDoc* document) const { xmlFreeDoc(document); }
};
using Document = std::unique_ptr<xmlDoc, Free>;

/// Null when the file can't be read or parsed; `error` then says why.
Document read(const std::string& filename, std::string& error);
/// Null when the text can't be parsed.
Document parse(const std::string& text);

/// An element's name; "" of what stands between elements.
std::string name(const xmlNode* node);
/// What stands directly in an element. Entities that a file defines itself aren't followed.
std::string text(const xmlNode* element);
/// The text of the first child element of that name, "" when there is none.
std::string child_text(const xmlNode* element, std::string_view name);

}  // namespace LibPeloClient::xml
