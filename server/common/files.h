#pragma once

#include <string>

/// Where all sockets, FIFOs and shared records of a server and its clients live.
constexpr char SERVER_DIR[] = "/dev/shm";

enum class JackFile { Socket, Fifo, Semaphore };

/// The name, without folder, of the file that belongs to a client: "jack_NAME", "jack_fifo.NAME" or
/// "jack_sem.NAME". Every client name gives a file name of its own that is no other kind's and not
/// the server's own: what a file name can't hold is written as % and two hexadecimal digits.
std::string JackFileName(JackFile kind, const char* client_name);

/// The same for the socket with a number. The server's request socket is number 0.
std::string JackFileName(int socket);
