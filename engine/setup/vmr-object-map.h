#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

class VMR_OBJECT;

/// Prototypes by keyword, each with a regular expression that recognises the texts meant for it.
///
/// A map has no lock: it is filled by one thread and then read by the control thread. The map owns
/// its prototypes; they stay valid, also those of a keyword that was registered again, as long as
/// the map.
class VMR_OBJECT_MAP {
 public:
  VMR_OBJECT_MAP();
  virtual ~VMR_OBJECT_MAP();
  VMR_OBJECT_MAP(const VMR_OBJECT_MAP&) = delete;
  VMR_OBJECT_MAP& operator=(const VMR_OBJECT_MAP&) = delete;

  /// Expressions are POSIX extended ones and ignore the case of ASCII letters. A later registration
  /// of a keyword replaces the earlier one.
  virtual void register_object(const std::string& keyword, const std::string& expr,
                               std::unique_ptr<VMR_OBJECT> object);
  /// Registers a prototype that the map holds already under one more keyword.
  void register_alias(const std::string& keyword, const std::string& expr,
                      const VMR_OBJECT* object);
  virtual void unregister_object(const std::string& keyword);

  /// The prototype of exactly this keyword, or none.
  virtual const VMR_OBJECT* object(const std::string& keyword);
  /// The prototype whose expression matches the text, or none. When several match, the first
  /// keyword in the order of their bytes wins.
  virtual const VMR_OBJECT* object_expr(const std::string& text);

  /// Every keyword in the order of registration.
  virtual const std::vector<std::string>& registered_objects() const;
  virtual bool has_keyword(const std::string& keyword) const;
  /// Whether a prototype has the same name as this object.
  virtual bool has_object(const VMR_OBJECT* object) const;

  // These answer an empty text when there is nothing to be found.

  virtual std::string expr_to_keyword(const std::string& text) const;
  virtual std::string keyword_to_expr(const std::string& keyword) const;
  /// The keyword of the prototype that has the same name as this object.
  virtual std::string object_identifier(const VMR_OBJECT* object) const;

 private:
  struct EXPRESSION;
  struct ENTRY {
    const VMR_OBJECT* object = nullptr;
    std::shared_ptr<const EXPRESSION> expression;
  };

  std::vector<std::unique_ptr<VMR_OBJECT>> prototypes_rep;
  std::vector<std::string> object_keywords_rep;
  std::map<std::string, ENTRY> object_map_rep;
};
