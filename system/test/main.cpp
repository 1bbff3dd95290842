// Tells shell scripts by its exit status whether a condition holds: 0 yes, 1 no, 2 it makes no
// sense. There are no options, every word belongs to the condition: `test -f notes -a 3 -lt 4`.

#include "system/test/expression.h"
#include "system/tillbox/message.h"

int main(int argc, char** argv) {
  begin_program(argv[0], SYNTAX_ERROR);
  return argc > 1 && Expression(argc, argv).evaluate() ? 0 : 1;
}
