#pragma once

#include <memory>

#include "tools/tickora/clock.h"
#include "tools/tickora/subscribers.h"

/// Answers and obeys what comes to the socket until the program shall end.
void serve_requests(int socket, Clock& clock, const std::shared_ptr<Subscribers>& subscribers);
