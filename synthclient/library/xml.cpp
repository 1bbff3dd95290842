/*
 * Reads patch files, or text already in memory, into libxml2 trees and picks names and text out of
 * them. `read` and `parse` hand out an owning Document, and the node helpers walk what it owns, so
 * node pointers die with it; the strings they return are copies.
 */
#include "synthclient/library/xml.hh"

#include <fcntl.h>
#include <libxml/parser.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>

namespace LibPeloClient::xml {

namespace {

constexpr int kOptions = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;

}  // namespace

Document read(const std::string& filename, std::string& error) {
  std::error_code code;
  // Checked before `open`, which would wait for a writer on a named pipe. A directory leaves
  // `code` clear and gets the fixed message.
  if (!std::filesystem::is_regular_file(filename, code)) {
    error = code ? code.message() : "It is no file.";
    return nullptr;
  }
  const int descriptor = open(filename.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) {
    error = strerror(errno);
    return nullptr;
  }
  Document document(xmlReadFd(descriptor, filename.c_str(), nullptr, kOptions));
  close(descriptor);
  if (!document) {
    const xmlError* last = xmlGetLastError();
    error = last && last->message ? "line " + std::to_string(last->line) + ": " + last->message
                                  : "It can't be read.";
    // libxml2 ends its messages with a line break.
    if (error.ends_with("\n")) error.pop_back();
  }
  return document;
}

Document parse(const std::string& text) {
  return Document(xmlReadMemory(text.data(), int(text.size()), nullptr, nullptr, kOptions));
}

std::string name(const xmlNode* node) {
  if (node->type != XML_ELEMENT_NODE) return {};
  const auto* name = reinterpret_cast<const char*>(node->name);
  // Prefix x and name a give "x:a".
  if (!node->ns || !node->ns->prefix) return name;
  return reinterpret_cast<const char*>(node->ns->prefix) + (":" + std::string(name));
}

std::string text(const xmlNode* element) {
  std::string text;
  for (const xmlNode* part = element->children; part; part = part->next) {
    if ((part->type == XML_TEXT_NODE || part->type == XML_CDATA_SECTION_NODE) && part->content) {
      text += reinterpret_cast<const char*>(part->content);
    }
  }
  return text;
}

std::string child_text(const xmlNode* element, std::string_view name) {
  // Looks at direct children, not deeper; `xml::` is needed since the parameter hides the
  // function.
  for (const xmlNode* child = element->children; child; child = child->next) {
    if (xml::name(child) == name) return text(child);
  }
  return {};
}

}  // namespace LibPeloClient::xml
