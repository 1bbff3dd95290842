// Removes the list of libraries that are loaded into every program. It is linked statically, since
// a bad list keeps all others from starting.

#include <unistd.h>

int main() { unlink("/etc/ld.so.preload"); }
