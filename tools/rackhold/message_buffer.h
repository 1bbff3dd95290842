// Notices of code that may not wait for a terminal or a pipe.
#pragma once

/// Queues a text, cut to 255 characters. It must bring its own line end. For one thread at a time;
/// waits for nobody: a text that finds 16 others waiting is lost.
void add_message(const char* text);

/// Starts the thread that prints them, also those that are waiting, on standard output, each behind
/// `prefix`, which must stay valid. Only the first call counts.
void mb_init(const char* prefix);
