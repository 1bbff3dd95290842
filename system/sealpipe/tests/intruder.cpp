// Loaded into a program, it is another process that connects wherever the program does, just before
// it.

#include <dlfcn.h>
#include <sys/socket.h>

extern "C" int connect(int descriptor, const sockaddr* address, socklen_t size) {
  const auto real = reinterpret_cast<decltype(&connect)>(dlsym(RTLD_NEXT, "connect"));
  real(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), address, size);
  return real(descriptor, address, size);
}
