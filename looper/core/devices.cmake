target_sources(looper_core PRIVATE gyrel_filestreamer.cpp gyrel_fluidsynth.cpp gyrel_midiio.cpp)
# See gyrel_fluidsynth.cpp.
target_link_options(looper_core INTERFACE -Wl,--export-dynamic-symbol=GOMP_parallel)

house_test(looper-fluidsynth-test SOURCES tests/gyrel_fluidsynth_test.cpp
           LIBS looper_core looper_testing)
house_test(looper-midi-test HARDWARE SOURCES tests/gyrel_midiio_test.cpp
           LIBS looper_core looper_testing)
house_test(looper-filestreamer-test SOURCES tests/gyrel_filestreamer_test.cpp
           LIBS looper_core looper_testing)
