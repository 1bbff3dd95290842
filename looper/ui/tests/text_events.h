// Events as text, for tests of bindings: "key key=32 keydown=1" leads to "trigger-loop loopid=3".
#pragma once

#include <string>

#include "looper/core/gyrel_app.h"
#include "looper/ui/gyrel_bindings.h"

class TextEvents : EventListener {
 public:
  TextEvents() {
    Event::SetupEventTypeTable(mmg_);
    app.mmg = &mmg_;
    app.emg = &emg_;
  }

  /// Starts the matrix and follows what it sends.
  void Follow(InputMatrix& im) {
    im.Start();
    for (int type = T_EV_Input_Key; type < T_EV_Last; ++type) {
      const bool is_variable = type == T_EV_SetVariable || type == T_EV_ToggleVariable;
      if (type == T_EV_Last_Bindable || type == T_EV_GoSub || is_variable) continue;
      emg_.ListenEvent(this, &im, static_cast<EventType>(type));
    }
  }

  /// An event with its parameters, in the form of the configuration's "parameters" without "and".
  static std::unique_ptr<Event> Make(const std::string& text) {
    size_t end = text.find(' ');
    std::unique_ptr<Event> event = Event::GetEventByName(text.substr(0, end), true);
    while (end != text.npos) {
      const size_t begin = end + 1;
      end = text.find(' ', begin);
      const std::string item = text.substr(begin, end - begin);
      for (int n = 0; n < event->GetNumParams(); ++n) {
        const EventParameter parameter = event->GetParam(n);
        if (item.substr(0, item.find('=')) != parameter.name) continue;
        UserVariable value(std::stoi(item.substr(item.find('=') + 1)));
        StoreParameter(*event, parameter, value);
      }
    }
    return event;
  }

  /// What the event has led to, but for variables: each with the parameters that aren't as always,
  /// " | " between two, and slow ones last.
  std::string Send(const std::string& text) {
    fast_.clear();
    slow_.clear();
    emg_.BroadcastEventNow(Make(text), &app);
    emg_.Drain();
    return fast_ + (fast_.empty() || slow_.empty() ? "" : " | ") + slow_;
  }

  Gyrel app;

 private:
  void ReceiveEvent(Event& ev, EventProducer*) override {
    if (AudioPeriod::Here()) return;  // no place for texts
    std::string& got = Event::IsSlow(ev.GetType()) ? slow_ : fast_;
    if (!got.empty()) got += " | ";
    got += (ev.echo ? "echo " : "") + std::string(Event::GetEventName(ev.GetType()));
    const std::unique_ptr<Event> fresh = Event::GetEventByType(ev.GetType(), true);
    for (int n = 0; n < ev.GetNumParams(); ++n) {
      const EventParameter parameter = ev.GetParam(n);
      const std::string value = ReadParameter(ev, parameter).GetText();
      if (value == ReadParameter(*fresh, parameter).GetText()) continue;
      got += std::string(" ") + parameter.name + "=" + value;
    }
  }

  std::string fast_, slow_;  ///< they come in two threads
  MemoryManager mmg_;
  EventManager emg_;
};
