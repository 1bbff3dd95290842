/*
 * Keeps prototypes and finds them by exact keyword, by a text that matches their expression, or by
 * the name of another object. One vector owns the prototypes, a second holds the keywords in order
 * of registration, and a sorted map ties each keyword to a prototype and its compiled expression.
 * Look-up by text goes through expr_to_keyword() and then object(). The way back, from an object
 * to its keyword, compares names, because the objects asked about are usually instances and not
 * the prototypes themselves.
 */
#include "setup/vmr-object-map.h"

#include <regex.h>

#include <algorithm>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "base/vmr-object.h"

namespace {

constexpr MODULE_LOG Log("vmr-object-map");

}  // namespace

/// Compiled once: with hundreds of plug-ins, each registration asks all of them. The library's own
/// way to ignore the case depends on the user's language: in Turkish "I" is no large "i".
struct VMR_OBJECT_MAP::EXPRESSION {
  // The fields are initialised in the order of their declaration, so regcomp() fills `compiled`
  // while `is_valid` gets its value. REG_NOSUB is enough, as only a yes or no is wanted.
  explicit EXPRESSION(const std::string& expr)
      : text(expr),
        is_valid(regcomp(&compiled, hxu_lowercase(expr).c_str(), REG_EXTENDED | REG_NOSUB) == 0) {}
  ~EXPRESSION() {
    // After a failed regcomp() there is nothing that regfree() may be given.
    if (is_valid) regfree(&compiled);
  }
  // A copy would free the same compiled expression twice.
  EXPRESSION(const EXPRESSION&) = delete;
  EXPRESSION& operator=(const EXPRESSION&) = delete;

  // An expression that didn't compile matches nothing. One without anchors matches anywhere in the
  // text: "wav" matches "my.WAVE".
  bool matches(const std::string& candidate) const {
    return is_valid && regexec(&compiled, hxu_lowercase(candidate).c_str(), 0, nullptr, 0) == 0;
  }

  const std::string text;
  regex_t compiled;
  const bool is_valid;
};

// Defined here because destroying the owned prototypes needs the complete VMR_OBJECT, which the
// header only declares.
VMR_OBJECT_MAP::VMR_OBJECT_MAP() = default;
VMR_OBJECT_MAP::~VMR_OBJECT_MAP() = default;

void VMR_OBJECT_MAP::register_object(const std::string& keyword, const std::string& expr,
                                     std::unique_ptr<VMR_OBJECT> object) {
  // Taken before the move, which leaves `object` empty.
  const VMR_OBJECT* prototype = object.get();
  prototypes_rep.push_back(std::move(object));
  register_alias(keyword, expr, prototype);
}

void VMR_OBJECT_MAP::register_alias(const std::string& keyword, const std::string& expr,
                                    const VMR_OBJECT* object) {
  object_keywords_rep.push_back(keyword);
  object_map_rep[keyword] = {object, std::make_shared<const EXPRESSION>(expr)};
  // Looks the keyword up as a text once its entry is in place. The warning comes when its own
  // expression doesn't match it or when a keyword earlier in the sorted map does. A null object is
  // left out, as it has no name to report.
  if (object && expr_to_keyword(keyword) != keyword)
    Log(VMR_LOGGER::INFO, "WARNING: Keyword ", keyword, " doesn't match to regex ", expr,
        " for object '", object->name(), "' (", expr_to_keyword(expr), ").");
}

void VMR_OBJECT_MAP::unregister_object(const std::string& keyword) {
  // The prototype itself stays in prototypes_rep: an alias may still point to it.
  std::erase(object_keywords_rep, keyword);
  object_map_rep.erase(keyword);
}

const VMR_OBJECT* VMR_OBJECT_MAP::object(const std::string& keyword) {
  const auto found = object_map_rep.find(keyword);
  return found == object_map_rep.end() ? nullptr : found->second.object;
}

const VMR_OBJECT* VMR_OBJECT_MAP::object_expr(const std::string& text) {
  return object(expr_to_keyword(text));
}

const std::vector<std::string>& VMR_OBJECT_MAP::registered_objects() const {
  return object_keywords_rep;
}

bool VMR_OBJECT_MAP::has_keyword(const std::string& keyword) const {
  return std::count(object_keywords_rep.begin(), object_keywords_rep.end(), keyword) > 0;
}

bool VMR_OBJECT_MAP::has_object(const VMR_OBJECT* object) const {
  const std::string name = object->name();
  return std::any_of(object_map_rep.begin(), object_map_rep.end(), [&](const auto& each) {
    return each.second.object && each.second.object->name() == name;
  });
}

std::string VMR_OBJECT_MAP::expr_to_keyword(const std::string& text) const {
  for (const auto& [keyword, entry] : object_map_rep) {
    if (!entry.expression->matches(text)) continue;
    Log(VMR_LOGGER::FUNCTION, "match (1): ", text, " to regexp ", entry.expression->text);
    return keyword;
  }
  return "";
}

std::string VMR_OBJECT_MAP::keyword_to_expr(const std::string& keyword) const {
  const auto found = object_map_rep.find(keyword);
  return found == object_map_rep.end() ? "" : found->second.expression->text;
}

std::string VMR_OBJECT_MAP::object_identifier(const VMR_OBJECT* object) const {
  const std::string name = object->name();
  // A prototype with an alias is found under the keyword that sorts first: registered as "b" and
  // "a", it answers "a".
  for (const auto& [keyword, entry] : object_map_rep)
    if (entry.object && entry.object->name() == name) return keyword;
  return "";
}
