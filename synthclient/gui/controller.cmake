# What lies between the windows and the library, and the program itself.

target_sources(synthclient_gui PRIVATE
  controller.cpp
  event_queue.cpp
  glade_factory.cpp
  gtk_client_hooks.cpp
  loader.cpp
  saver.cpp
  session.cpp
  state_manager.cpp)

# libglade needs it, and doesn't say so.
pkg_check_modules(GMODULE REQUIRED IMPORTED_TARGET gmodule-2.0)
target_link_libraries(synthclient_gui PUBLIC PkgConfig::GMODULE)

house_program(pelo_gtk SOURCES main.cpp LIBS synthclient_gui)
add_dependencies(pelo_gtk fake-engine)  # ./run starts it when no engine runs

house_test(synthclient-controller-test SOURCES tests/controller_test.cpp tests/stored_files_test.cpp
           LIBS synthclient_gui synthclient_testing)
house_test(synthclient-program-test SOURCES tests/program_test.cpp LIBS testing DISPLAY 1024x768)
add_dependencies(synthclient-program-test pelo_gtk)
