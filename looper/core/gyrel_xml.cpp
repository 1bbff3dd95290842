/*
 * Reads names and attributes from libxml2 trees, and copies attribute values so that callers
 * needn't free the library's strings.
 */
#include "looper/core/gyrel_xml.h"

#include <string_view>

std::optional<std::string> GetAttribute(const xmlNode& element, const char* name) {
  xmlChar* const text = xmlGetNoNsProp(&element, reinterpret_cast<const xmlChar*>(name));
  if (!text) return {};
  std::string value(reinterpret_cast<const char*>(text));
  // xmlGetNoNsProp allocates its result, and leaves it to the caller to free.
  xmlFree(text);
  return value;
}

bool IsElement(const xmlNode& node, const char* name) {
  return node.type == XML_ELEMENT_NODE &&
         std::string_view(reinterpret_cast<const char*>(node.name)) == name;
}
