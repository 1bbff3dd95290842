target_sources(looper_core PRIVATE gyrel_audioio.cpp gyrel_loopcommands.cpp gyrel_loops.cpp)

house_test(looper-loops-test SOURCES tests/gyrel_loops_test.cpp LIBS looper_core looper_testing)
house_test(looper-audioio-test SOURCES tests/gyrel_audioio_test.cpp
           LIBS looper_core looper_testing testing SERVER)
