// Programs that are served like inetd's.
#pragma once

#include "system/sealpipe/connection.h"

/// Starts the program of -l or -L. Answers the descriptor of its standard input and output, or -1
/// after an error, which is logged. A program that can't be run ends at once with status 1.
int start_local_program(const Connection& connection);
