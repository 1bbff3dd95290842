// From what the musician does to what the looper does: variables and bindings.
#pragma once

#include <array>
#include <atomic>
#include <cstdio>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_app.h"
#include "looper/ui/gyrel_expression.h"

struct _xmlNode;

/// Gets the keys before the bindings do, while the user types a name.
class EventHook {
 public:
  virtual ~EventHook() = default;

  /// True when the event is used up.
  virtual bool HookEvent(Event& ev, EventProducer* from) = 0;
};

/// Matches input events with the configuration's bindings and sends the commands that these name.
/// It is read in by the main thread; from Start on any thread delivers to it, the audio thread too.
class InputMatrix : public EventProducer, public EventListener {
 public:
  /// `cfg` is what the commands show-debug-info and adjust-midi-transpose change.
  InputMatrix(Gyrel& app, GyrConfig& cfg);
  ~InputMatrix() override;

  // Reading the configuration. What is wrong in it is reported and left out.

  void CreateVariable(const _xmlNode& declare);
  void CreateBinding(const _xmlNode& binding);
  /// For the program's own values, which the configuration can use under that name.
  UserVariable& AddEmptyVariable(std::string_view name);
  /// Has all variables of that name show the field.
  template <typename Value>
  void LinkSystemVariable(std::string_view name, const Relaxed<Value>& field) {
    for (UserVariable& variable : vars_) {
      if (variable.name != name) continue;
      variable.Link(field);
      std::printf("CONFIG: Link system variable: %s -> %p\n", variable.name.c_str(),
                  static_cast<const void*>(&field));
    }
  }
  /// `ref` is the event whose parameters can be named, or null. With `enable_keynames` a key's name
  /// is its number.
  ParsedExpression ParseExpression(std::string_view text, const Event* ref = nullptr,
                                   bool enable_keynames = false);

  void Start();
  void ReceiveEvent(Event& ev, EventProducer* from) override;

  /// At most one: false when there is another. Not in the audio thread.
  bool AddEventHook(EventHook& hook);
  /// When this returns, the hook isn't running in another thread and won't be called again. A hook
  /// may remove itself.
  void RemoveEventHook(EventHook& hook);

 private:
  /// Holds when both sides are equal.
  struct Condition {
    ParsedExpression left, right;
  };
  struct ParameterSet {
    EventParameter parameter;
    ParsedExpression exp;
  };
  struct Output {
    std::unique_ptr<Event> boundproto;  ///< with those parameters that never change
    std::vector<ParameterSet> paramsets;
  };
  struct EventBinding {
    bool Matches(Event& input) const;

    std::vector<Condition> tokenconds;
    std::vector<Output> outputs;
    bool echo = false;  ///< pass the input on, too
  };
  /// The bindings of one input type, sorted by its indexed parameter. The last slot has those that
  /// can match more than one of its values.
  struct BindingTable {
    size_t GetSlot(const UserVariable& value) const;
    const EventBinding* Match(Event& input) const;

    EventParameter index;
    std::vector<std::vector<EventBinding>> slots;  ///< none until the first binding
  };

  UserVariable* FindVariable(std::string_view name);
  CfgToken ParseToken(std::string_view text, const Event* ref, bool enable_keynames);
  /// Answers the binding's slot; nothing when a condition isn't understood.
  std::optional<size_t> CreateConditions(EventBinding& binding, std::string_view text,
                                         const Event& input, const BindingTable& table);
  void CreateParameterSets(Output& output, std::string_view text, const Event& input);

  bool IsDebug() const;
  bool IsHooked(Event& ev, EventProducer* from);
  void Dispatch(Event& ev);
  void GoSub(GoSubEvent& ev);
  void SetVariable(const SetVariableEvent& ev);
  void ToggleVariable(const ToggleVariableEvent& ev);
  void AdjustTranspose(int32_t adjust);
  /// Null when the audio thread gets none.
  static std::unique_ptr<Event> Copy(const Event& source);

  /// Those that the matrix carries out itself.
  static constexpr EventType kCommands[] = {T_EV_SetVariable, T_EV_ToggleVariable,
                                            T_EV_ShowDebugInfo, T_EV_AdjustMidiTranspose};

  Gyrel& app_;
  GyrConfig& cfg_;
  std::list<UserVariable> vars_;  ///< the newest first: it hides older ones of its name
  std::array<BindingTable, T_EV_Last_Bindable> input_bind_;
  bool started_ = false;
  std::mutex transposing_;  ///< held while a new transposition is computed from the old one

  std::recursive_mutex hook_lock_;  ///< held while the hook runs
  std::atomic<EventHook*> ev_hook_ = nullptr;
};
