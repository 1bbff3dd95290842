# PROTOCOL_VERSION is a number that changes with everything by which the server and its clients'
# processes understand each other. A client library whose number differs leaves the server's shared
# records alone. `cmake -P` with this file prints it.

set(shared_headers)
set(declarations)
foreach(name ../include/tessaly/limits atomic_state client_interface connection_manager constants
        control frame_timer graph_manager messages port shm transport_engine)
  set(header ${CMAKE_CURRENT_LIST_DIR}/${name}.h)
  list(APPEND shared_headers ${header})
  file(READ ${header} text)
  string(REGEX REPLACE "//[^\n]*|[ \n]" "" text "${text}")
  string(APPEND declarations "${text}")
endforeach()
string(MD5 hash "${declarations}")
string(SUBSTRING ${hash} 0 7 hash)
math(EXPR PROTOCOL_VERSION "0x${hash}")

if(CMAKE_SCRIPT_MODE_FILE)
  execute_process(COMMAND ${CMAKE_COMMAND} -E echo ${PROTOCOL_VERSION})
endif()
