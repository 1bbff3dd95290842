// What all readers of XML files share.
#pragma once

#include <libxml/tree.h>

#include <memory>
#include <optional>
#include <string>

struct XmlDeleter {
  void operator()(xmlDoc* document) const { xmlFreeDoc(document); }
};
using XmlFile = std::unique_ptr<xmlDoc, XmlDeleter>;

bool IsElement(const xmlNode& node, const char* name);
/// Nothing when the element doesn't have it.
std::optional<std::string> GetAttribute(const xmlNode& element, const char* name);
