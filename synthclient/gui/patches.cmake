# What shows one patch: its canvas, modules and window, and the events that change them.
target_sources(synthclient_gui PRIVATE
  dssi_module.cpp
  events.cpp
  patch_controller.cpp
  patch_window.cpp
  pelo_module.cpp
  pelo_patch_bay_area.cpp
  pelo_port.cpp
  subpatch_module.cpp)

house_test(synthclient-patches-test SOURCES tests/patches_test.cpp
           LIBS synthclient_gui synthclient_testing DISPLAY 1024x768)
house_test(synthclient-monkey-test SOURCES tests/monkey_test.cpp
           LIBS synthclient_gui synthclient_testing DISPLAY 1024x768)
house_bench(synthclient-patches-bench SOURCES tests/patches_bench.cpp
            LIBS synthclient_gui synthclient_testing)
target_compile_definitions(synthclient-patches-bench PRIVATE
                           WITH_DISPLAY="${CMAKE_SOURCE_DIR}/testing/with-display")
