/*
 * Wraps the parts of liblo that need care: a server's ownership, the text of its URL, and the
 * printing of arguments. Texts and characters go through `printable` here, and only the remaining
 * types are left to liblo.
 */
#include "tools/common/liblo.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "basics/number_text.h"
#include "basics/osc_argument.h"
#include "basics/osc_port.h"
#include "tools/common/osc.h"

LoServer open_osc_server(lo_err_handler error) {
  LoServer server(lo_server_new(AnyOscPort(), error));
  if (server) lo_server_enable_queue(server.get(), 0, 0);
  return server;
}

std::string osc_server_url(const LoServer& server) {
  char* const text = lo_server_get_url(server.get());
  const std::string url = text;
  std::free(text);
  return url;
}

std::optional<OscUrl> read_osc_url(std::string_view url) {
  const size_t host = url.find("://");
  if (!url.starts_with("osc") || host == url.npos) return {};
  url.remove_prefix(host + 3);
  // Without a slash, the address ends with the text: "localhost:9000" has its colon at 9 and its
  // end at 14. A colon in the path doesn't count, and a missing one, being `npos`, fails the next
  // test as well.
  const size_t slash = std::min(url.find('/'), url.size()), colon = url.find(':');
  if (colon >= slash) return {};
  const auto port = ReadNumber<int>(url.substr(colon + 1, slash - colon - 1), 1, 65535);
  if (!port) return {};
  return OscUrl{std::string(url.substr(0, colon)), std::to_string(*port),
                std::string(url.substr(slash))};
}

void print_argument(FILE* stream, char type, lo_arg* argument) {
  if (type == LO_STRING) {
    std::fprintf(stream, "\"%s\"", printable(osc_text(argument)).c_str());
  } else if (type == LO_SYMBOL) {
    std::fprintf(stream, "'%s", printable(osc_text(argument)).c_str());
  } else if (type == LO_CHAR) {
    const char letter = static_cast<char>(osc_number<int32_t>(argument));
    std::fprintf(stream, "'%s'", printable({&letter, 1}).c_str());
  } else {
    // liblo knows standard output only, but that can be another stream.
    FILE* const output = std::exchange(stdout, stream);
    lo_arg_pp(static_cast<lo_type>(type), argument);
    // `stdout` belongs to the whole process, so it is changed for this one call only.
    stdout = output;
  }
}
