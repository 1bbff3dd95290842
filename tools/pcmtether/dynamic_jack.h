// The audio server's client library, loaded when its first function is called: a server that comes
// back may have brought a new one.
#pragma once

#include <jack/jack.h>

#include <type_traits>
#include <variant>

/// A function's address; null when there is no library, or it lacks the function. While several
/// threads run, it may be asked only for names that it has been asked for before.
void* dynamic_jack_symbol(const char* name);

/// All clients must be closed. Answers 0 when it worked.
int dynamic_jack_unload();

/// Calls a function of the library; without it, the answer is `fallback`.
template <class Function>
struct DynamicJack;
template <class Result, class... Arguments>
struct DynamicJack<Result(Arguments...)> {
  const char* name;
  std::conditional_t<std::is_void_v<Result>, std::monostate, Result> fallback;

  Result operator()(Arguments... arguments) const {
    const auto function = reinterpret_cast<Result (*)(Arguments...)>(dynamic_jack_symbol(name));
    if (function) return function(arguments...);
    if constexpr (!std::is_void_v<Result>) return fallback;
  }
};

#define DYNAMIC(function, fallback) \
  constexpr DynamicJack<decltype(function)> dynamic_##function = {#function, fallback};
DYNAMIC(jack_client_new, nullptr)
DYNAMIC(jack_client_close, 1)
DYNAMIC(jack_activate, 1)
DYNAMIC(jack_deactivate, 1)
DYNAMIC(jack_on_shutdown, {})
DYNAMIC(jack_set_process_callback, 1)
DYNAMIC(jack_set_xrun_callback, 1)
DYNAMIC(jack_get_sample_rate, 0)
DYNAMIC(jack_get_buffer_size, 0)
DYNAMIC(jack_port_register, nullptr)
DYNAMIC(jack_port_unregister, 0)
DYNAMIC(jack_port_get_buffer, nullptr)
DYNAMIC(jack_port_name, nullptr)
DYNAMIC(jack_port_connected, 0)
DYNAMIC(jack_port_get_latency, 0)
DYNAMIC(jack_connect, 1)
DYNAMIC(jack_get_ports, nullptr)
#undef DYNAMIC
