// Keeps the audio server's ports connected as the files /etc/portrules and ~/.portrules say.
//
// A line is one rule: a command and two extended regular expressions, for names of output ports and
// of input ports. A backslash and a digit in the second one stand for what the first parentheses of
// the first one matched.
//   (connect "system:capture_(.*)" "recorder:in_\1")
//   (connect-exclusive "OUTPUTS" "INPUTS")   takes away the output's other connections
//   (also-connect "PORTS" "PORTS")           the second are connected to whatever the first are
//   ; A comment

#include <cstdio>

#include "tools/common/program.h"
#include "tools/portrules/connector.h"

int main(int argc, char**) {
  if (argc > 1) {
    std::puts("Usage: Portrules");
    return 1;
  }
  signal_setup();
  Connector().run();
}
