/*
 * Reads the configuration's variables and bindings into tables, then answers input events with the
 * commands that their bindings name. CreateBinding files a binding in a slot by the value its
 * indexed parameter must have; Match looks there first and then in the general slot. Dispatch
 * copies each output's prototype, fills in what depends on the input and broadcasts it. Names
 * become pointers while reading, so a variable has to be declared before the bindings that use it,
 * and all reading comes before Start.
 */
#include "looper/ui/gyrel_bindings.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "looper/core/gyrel_config.h"
#include "looper/ui/gyrel_configreader.h"
#include "looper/ui/gyrel_sdlio.h"

namespace {

/// Inside one another, on the small stacks of the threads that bring input: one that calls itself
/// for the next place comes through a page of 32.
constexpr int kMaxDepth = 40;
/// For one input, which the audio thread may bring.
constexpr int kMaxGoSubs = 4096;

// Kept for each thread apart, as several may run go-subs at once. The outermost go-sub sets the
// budget anew.
thread_local int gosub_depth = 0, gosubs_left = 0;

EventParameter FindParameter(const Event& event, std::string_view name) {
  for (int n = 0; n < event.GetNumParams(); ++n) {
    if (event.GetParam(n).name == name) return event.GetParam(n);
  }
  return {};
}

/// "a=1 and b=2" as pairs. `what` is the attribute, for the warning.
std::vector<std::pair<std::string, std::string>> SplitItems(std::string_view text,
                                                            const char* what) {
  std::vector<std::pair<std::string, std::string>> items;
  for (const std::string_view item : Split(text, " and ")) {
    const size_t equal = item.find('=');
    if (equal == item.npos) continue;
    const auto& [left, right] = items.emplace_back(RemoveSpaces(item.substr(0, equal)),
                                                   RemoveSpaces(item.substr(equal + 1)));
    // In "a=1 b=2" the cut is at the first '=', so the second ends up on the right side. The pair
    // is kept all the same.
    if (right.find('=') != right.npos) {
      PrintWarning("*** INIT: WARNING: Missing 'and' in %s token: '%s=%s'\n", what, left.c_str(),
                   right.c_str());
    }
  }
  return items;
}

bool IsSettable(const UserVariable* variable, const char* command) {
  if (variable && !variable->IsSystemVariable()) return true;
  if (!AudioPeriod::Here()) std::printf(" %s: Invalid variable!\n", command);
  return false;
}

// A jump of exactly maxjump still passes: with a maxjump of 5, a delta of 5 is set and 6 isn't.
bool IsTooFar(const UserVariable& value, const SetVariableEvent& ev) {
  if (!ev.maxjumpcheck) return false;
  UserVariable jump = value.GetDelta(ev.value);
  jump.RaisePrecision(ev.maxjump);
  return jump > ev.maxjump;
}

}  // namespace

InputMatrix::InputMatrix(Gyrel& app, GyrConfig& cfg) : app_(app), cfg_(cfg) {}

// Undoes what Start did; without Start there may be no event manager to call. Listening ends
// before Drain, so that nothing new comes in behind it.
InputMatrix::~InputMatrix() {
  if (!started_) return;
  for (const EventType type : kCommands) app_.emg->UnlistenEvent(this, nullptr, type);
  for (int type = T_EV_Input_Key; type < T_EV_Last_Bindable; ++type) {
    app_.emg->UnlistenEvent(this, nullptr, static_cast<EventType>(type));
  }
  app_.emg->Drain();  // what it has sent may name its variables
}

void InputMatrix::Start() {
  if (!app_.emg) {
    std::puts("INIT: Error: Event Manager not yet active!");
    std::exit(1);
  }
  started_ = true;
  for (const EventType type : kCommands) app_.emg->ListenEvent(this, nullptr, type);
  for (int type = T_EV_Input_Key; type < T_EV_Last_Bindable; ++type) {
    // Dispatch broadcasts with this matrix as the producer. Only go-subs pass false here: a
    // binding may have one as its output, and it must come back to be dispatched in turn.
    app_.emg->ListenEvent(this, nullptr, static_cast<EventType>(type), type != T_EV_GoSub);
  }
}

// The nodes of a std::list don't move, so pointers in bindings stay good while variables are
// added. A binding read before a second declaration of the name keeps the older variable.
UserVariable& InputMatrix::AddEmptyVariable(std::string_view name) {
  vars_.emplace_front().name = name;
  return vars_.front();
}

UserVariable* InputMatrix::FindVariable(std::string_view name) {
  const auto variable =
      std::find_if(vars_.begin(), vars_.end(), [&](const auto& var) { return var.name == name; });
  return variable == vars_.end() ? nullptr : &*variable;
}

void InputMatrix::CreateVariable(const xmlNode& declare) {
  const auto name = GetAttribute(declare, "var");
  if (!name)
    return PrintWarning("*** INIT: WARNING: Variable name not specified when declaring.\n");
  const auto type = GetAttribute(declare, "type");
  if (!type)
    return PrintWarning("*** INIT: WARNING: Variable type not specified when declaring.\n");
  const CoreDataType dtype = GetCoreDataType(*type);
  if (dtype == T_invalid) return PrintWarning("*** INIT: WARNING: Invalid variable type.\n");

  UserVariable& variable = AddEmptyVariable(*name);
  variable.SetType(dtype);
  const auto init = GetAttribute(declare, "init");
  if (init) variable.SetFromText(*init);
  std::printf(" declare: variable '%s' type '%s' value '%s'\n", name->c_str(), type->c_str(),
              init.value_or("(null)").c_str());
}

// Tries key name, parameter of `ref`, variable and number, in that order. An earlier meaning hides
// a later one: a variable named like a parameter of the input can't be reached from its binding.
// Callers ask IsKnown before they use the result.
CfgToken InputMatrix::ParseToken(std::string_view text, const Event* ref, bool enable_keynames) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  text = text.substr(0, text.find(' '));
  if (enable_keynames) {
    // The keys of the digits are called "one" and so on, too.
    const bool is_digit = text.size() == 1 && text[0] >= '0' && text[0] <= '9';
    // A '5' becomes 53, its character code. "12" is no single digit and, unless GetSDLKey knows
    // it, is read below as a number.
    if (const int key = is_digit ? text[0] : GetSDLKey(text)) return UserVariable(key);
  }
  if (ref) {
    if (const EventParameter parameter = FindParameter(*ref, text); parameter.name) {
      return parameter;
    }
  }
  if (UserVariable* const variable = FindVariable(text)) return variable;
  // An empty token is let through as a number because "-5" begins with one: ParseExpression takes
  // the nothing before the sign as first operand.
  if (text.empty() || std::string_view("0123456789.>,").find(text[0]) != text.npos) {
    UserVariable literal;
    literal.SetType(text.find('>') != text.npos   ? T_range
                    : text.find('.') != text.npos ? T_float
                                                  : T_int);
    literal.SetFromText(text);
    return literal;
  }
  PrintWarning("\n*** INIT: WARNING: Invalid token: %s\n", std::string(text).c_str());
  return {};
}

// Cuts the text at its operators into a flat list in reading order: "a+2*b" gives the start a,
// then + with 2, then * with b. No precedence is worked out here.
ParsedExpression InputMatrix::ParseExpression(std::string_view text, const Event* ref,
                                              bool enable_keynames) {
  const auto take_token = [&] {
    const size_t end = std::min(text.find_first_of("/*+-"), text.size());
    const std::string_view token = text.substr(0, end);
    text.remove_prefix(end);
    return ParseToken(token, ref, enable_keynames);
  };
  ParsedExpression exp;
  exp.start_ = take_token();
  while (!text.empty()) {
    const char otype = text[0];
    text.remove_prefix(1);
    exp.ops_.push_back({otype, take_token()});
  }
  return exp;
}

void InputMatrix::CreateBinding(const xmlNode& binding) {
  const auto name = GetAttribute(binding, "input");
  if (!name) return void(std::puts(" [Invalid binding: No input event!]"));
  std::printf(" binding: input '%s'", name->c_str());
  const std::unique_ptr<Event> input = Event::GetEventByName(*name, true);
  if (!input) return void(std::puts(" [Invalid event!]"));
  if (input->GetType() >= T_EV_Last_Bindable) {
    return void(std::puts(" [This event type can't be an input!]"));
  }

  BindingTable& table = input_bind_[input->GetType()];
  // The first binding of a type lays out its table. A max_index of 127 makes 128 slots: 0 to 126
  // are for fixed values, 127 is the general one. Without an indexed parameter the general slot is
  // the only one.
  if (table.slots.empty()) {
    table.index = input->GetParam(Event::GetParamIdxByType(input->GetType()));
    table.slots.resize(1);
    if (table.index.name) {
      table.slots.resize(table.index.max_index + 1);
      std::printf("\nCONFIG: Create '%s' parameter hashtable[%zu] for input event '%s'\n",
                  table.index.name, table.slots.size(), name->c_str());
    }
  }

  EventBinding created;
  created.echo = LeadingNumber<int>(GetAttribute(binding, "echo").value_or("")) != 0;
  std::puts(created.echo ? " (echo)" : "");
  // Without a slot the binding is dropped at the end, yet its outputs are still read so that their
  // mistakes get reported too.
  const std::optional<size_t> slot =
      CreateConditions(created, GetAttribute(binding, "conditions").value_or(""), *input, table);

  // Reads output, output1, output2 and so on. Plain "output" may be missing, but after it the
  // first gap ends the loop: with output1 and output3, the latter isn't read.
  for (int n = 0;; ++n) {
    const std::string suffix = n == 0 ? "" : std::to_string(n);
    const auto output = GetAttribute(binding, ("output" + suffix).c_str());
    if (!output && n == 0) continue;
    if (!output) break;
    std::printf("       -> output '%s'", output->c_str());
    std::unique_ptr<Event> proto = Event::GetEventByName(*output, true);
    if (!proto) {
      PrintWarning(" [*** Invalid event! ***]\n");
      continue;
    }
    std::puts("");
    created.outputs.push_back({std::move(proto), {}});
    CreateParameterSets(created.outputs.back(),
                        GetAttribute(binding, ("parameters" + suffix).c_str()).value_or(""),
                        *input);
  }
  if (created.outputs.empty()) {
    PrintWarning(" [*** No output event specified! ***]\n");
  } else if (slot) {
    table.slots[*slot].push_back(std::move(created));
  }
}

std::optional<size_t> InputMatrix::CreateConditions(EventBinding& binding, std::string_view text,
                                                    const Event& input, const BindingTable& table) {
  std::optional<size_t> slot = table.slots.size() - 1;
  bool understood = true;
  for (const auto& [left, right] : SplitItems(text, "conditions")) {
    const EventParameter parameter = FindParameter(input, left);
    UserVariable* const variable = FindVariable(left);
    if (!parameter.name && !variable) {
      PrintWarning("*** INIT: WARNING: Invalid conditions token: '%s=%s'\n", left.c_str(),
                   right.c_str());
      // Gives up the whole binding, since without this condition it would match more inputs than
      // asked for. The loop goes on to report further mistakes.
      understood = false;
      continue;
    }
    const bool is_key = input.GetType() == T_EV_Input_Key && left == "key";
    Condition condition;
    condition.left.start_ = parameter.name ? CfgToken(parameter) : variable;
    condition.right = ParseExpression(right, &input, is_key);
    // The binding is filed once, so only a value that can't change may choose its slot. With a
    // variable on the right side it stays in the general slot.
    if (parameter.max_index != -1 && condition.right.IsStatic()) {
      slot = table.GetSlot(condition.right.Evaluate(nullptr));
    }
    std::printf("         -condition '%s' == %s", left.c_str(), condition.right.GetText().c_str());
    if (is_key) std::printf(" [%s]", right.c_str());
    std::puts("");
    understood = understood && condition.right.IsKnown();
    binding.tokenconds.push_back(std::move(condition));
  }
  return understood ? slot : std::nullopt;
}

// Fixed values are written into the prototype here, once. Those that depend on the input or on a
// variable become paramsets, which Dispatch evaluates each time the binding matches.
void InputMatrix::CreateParameterSets(Output& output, std::string_view text, const Event& input) {
  Event& proto = *output.boundproto;
  for (const auto& [left, right] : SplitItems(text, "parameters")) {
    const EventParameter parameter = FindParameter(proto, left);
    if (!parameter.name) {
      PrintWarning("*** INIT: WARNING: Invalid parameters token: '%s=%s'\n", left.c_str(),
                   right.c_str());
      continue;
    }
    const bool is_key = proto.GetType() == T_EV_Input_Key && left == "key";
    ParsedExpression exp = ParseExpression(right, &input, is_key);
    std::printf("         -set '%s' = %s\n", left.c_str(),
                (exp.IsStatic() ? exp.Evaluate(nullptr).GetText() : exp.GetText()).c_str());
    if (!exp.IsKnown()) continue;
    // Such a parameter takes the variable itself and not its present value, so that a command can
    // change it. Hence this test comes before IsStatic, which leads to a value.
    if (parameter.dtype == T_variableref) {
      if (UserVariable* const variable = exp.GetVariable()) {
        StoreParameter(proto, parameter, *variable);
      } else {
        std::puts(
            "CONFIG: SetDynamicParameters: Event expects UserVariable but another type is "
            "given by config!");
      }
    } else if (exp.IsStatic()) {
      UserVariable value = exp.Evaluate(nullptr);
      StoreParameter(proto, parameter, value);
    } else {
      output.paramsets.push_back({parameter, std::move(exp)});
    }
  }
}

bool InputMatrix::EventBinding::Matches(Event& input) const {
  return std::all_of(tokenconds.begin(), tokenconds.end(), [&](const Condition& condition) {
    return condition.left.Evaluate(&input) == condition.right.Evaluate(&input);
  });
}

// Filing and finding both use this, so they agree. With 128 slots, last is 127: 5 goes to slot 5,
// and 200 to 200 % 127 = 73. Values that share a slot are told apart by their conditions. Ranges
// and negative numbers go to the general slot; a last of 0 would divide by zero.
size_t InputMatrix::BindingTable::GetSlot(const UserVariable& value) const {
  const size_t last = slots.size() - 1;
  if (last == 0 || value.type() == T_range) return last;
  const auto number = static_cast<int32_t>(value);
  return number < 0 ? last : number % last;
}

// A binding for a fixed value wins over a general one, whatever their order in the configuration.
// Within a slot the one read first wins.
const InputMatrix::EventBinding* InputMatrix::BindingTable::Match(Event& input) const {
  if (slots.empty()) return nullptr;
  const auto search = [&](size_t slot) -> const EventBinding* {
    for (const EventBinding& binding : slots[slot]) {
      if (binding.Matches(input)) return &binding;
    }
    return nullptr;
  };
  if (index.name) {
    if (const EventBinding* const binding = search(GetSlot(ReadParameter(input, index)))) {
      return binding;
    }
  }
  return search(slots.size() - 1);
}

void InputMatrix::ReceiveEvent(Event& ev, EventProducer* from) {
  switch (ev.GetType()) {
    case T_EV_SetVariable:
      return SetVariable(static_cast<SetVariableEvent&>(ev));
    case T_EV_ToggleVariable:
      return ToggleVariable(static_cast<ToggleVariableEvent&>(ev));
    case T_EV_ShowDebugInfo:
      cfg_.showdebug = static_cast<ShowDebugInfoEvent&>(ev).show;
      if (cfg_.showdebug) std::puts("CONFIG: show debugging info = on");
      return;
    case T_EV_AdjustMidiTranspose:
      return AdjustTranspose(static_cast<AdjustMidiTransposeEvent&>(ev).adjust);
    case T_EV_Input_Key:
      if (IsHooked(ev, from)) return;
      return Dispatch(ev);
    case T_EV_GoSub:
      return GoSub(static_cast<GoSubEvent&>(ev));
    default:
      return Dispatch(ev);
  }
}

// Depths 0 to 39 are dispatched. One deeper sets the budget to zero, which drops all further
// go-subs until the outermost has returned. As zero is tested before counting, the warning comes
// only once.
void InputMatrix::GoSub(GoSubEvent& ev) {
  if (IsDebug()) std::printf("CONFIG: GoSub(%d)\n", ev.sub);
  if (gosub_depth == 0) gosubs_left = kMaxGoSubs;
  if (gosubs_left == 0) return;
  // One that calls itself twice each time would never come to its end.
  gosubs_left = gosub_depth == kMaxDepth ? 0 : gosubs_left - 1;
  if (gosubs_left == 0) {
    if (!AudioPeriod::Here())
      PrintWarning("CONFIG: WARNING: Too many go-subs for one input, the rest is left out.\n");
    return;
  }
  ++gosub_depth;
  Dispatch(ev);
  --gosub_depth;
}

void InputMatrix::Dispatch(Event& ev) {
  const EventBinding* const binding = input_bind_[ev.GetType()].Match(ev);
  if (binding) {
    for (const Output& output : binding->outputs) {
      std::unique_ptr<Event> command = Copy(*output.boundproto);
      if (!command) continue;
      for (const ParameterSet& set : output.paramsets) {
        // Evaluated after the earlier outputs were sent, so it can see what they changed. The
        // prototype stays untouched for the next input.
        UserVariable value = set.exp.Evaluate(&ev);
        StoreParameter(*command, set.parameter, value);
      }
      app_.emg->BroadcastEventNow(std::move(command), this);
    }
  }
  // An input without a binding is passed on as well; a binding uses it up unless it has echo.
  // Go-subs are never passed on.
  if (ev.GetType() == T_EV_GoSub || (binding && !binding->echo)) return;
  if (std::unique_ptr<Event> echo = Copy(ev)) {
    echo->echo = true;
    app_.emg->BroadcastEventNow(std::move(echo), this);
  }
}

std::unique_ptr<Event> InputMatrix::Copy(const Event& source) {
  std::unique_ptr<Event> copy = Event::GetEventByType(source.GetType(), !AudioPeriod::Here());
  if (copy) copy->CopyFrom(source);
  return copy;
}

void InputMatrix::SetVariable(const SetVariableEvent& ev) {
  if (!IsSettable(ev.var, "SetVariableEvent")) return;
  UserVariable before;
  bool too_far;
  // Another thread may change the variable in between. Replace then refuses, and the jump is
  // checked again with the new value, so the limit holds for the value really replaced.
  do {
    before = *ev.var;
    too_far = IsTooFar(before, ev);
  } while (!too_far && !ev.var->Replace(before, ev.value));
  if (IsDebug()) {
    std::printf("CONFIG: SetVariable: '%s'[%s] -> %s\n", ev.var->name.c_str(),
                before.GetText().c_str(),
                too_far ? "[NOT SET- Max jump exceeded!]" : ev.var->GetText().c_str());
  }
}

void InputMatrix::ToggleVariable(const ToggleVariableEvent& ev) {
  if (!IsSettable(ev.var, "ToggleVariableEvent")) return;
  UserVariable before;
  int32_t value, next;
  // With a maxvalue of 2 the values run 0, 1, 2, 0. One is added only below maxvalue, so the sum
  // can't overflow.
  do {
    before = *ev.var;
    value = static_cast<int32_t>(before);
    next = value >= ev.maxvalue ? 0 : value + 1;
  } while (!ev.var->Replace(before, next));
  if (IsDebug()) {
    std::printf("CONFIG: ToggleVariable: '%s'[%d] -> %d\n", ev.var->name.c_str(), value, next);
  }
}

// The sum is made in 64 bits, as adjust may be any int32_t. From 120, adjusting by 10 gives 127;
// by -10 after that, 117.
void InputMatrix::AdjustTranspose(int32_t adjust) {
  const std::lock_guard lock(transposing_);
  // There are no notes further away.
  cfg_.transpose =
      static_cast<int32_t>(std::clamp<int64_t>(cfg_.transpose + int64_t{adjust}, -127, 127));
  if (IsDebug()) {
    std::printf("CONFIG: adjust transpose midi by %d: transpose = %d.\n", adjust,
                int32_t{cfg_.transpose});
  }
}

bool InputMatrix::IsDebug() const { return cfg_.showdebug && !AudioPeriod::Here(); }

// The first look takes no lock, and the audio thread never waits for a hook: its keys go straight
// to the bindings. Under the lock the pointer is read again, since the hook may have been removed
// meanwhile.
bool InputMatrix::IsHooked(Event& ev, EventProducer* from) {
  if (!ev_hook_ || AudioPeriod::Here()) return false;
  const std::lock_guard lock(hook_lock_);
  EventHook* const hook = ev_hook_;
  if (!hook || !hook->HookEvent(ev, from)) return false;
  if (IsDebug()) std::printf("CONFIG: Hook swallowed event (type %d).\n", ev.GetType());
  return true;
}

bool InputMatrix::AddEventHook(EventHook& hook) {
  const std::lock_guard lock(hook_lock_);
  if (ev_hook_) return false;
  ev_hook_ = &hook;
  return true;
}

void InputMatrix::RemoveEventHook(EventHook& hook) {
  const std::lock_guard lock(hook_lock_);
  if (ev_hook_ == &hook) ev_hook_ = nullptr;
}
