target_sources(looper_events PRIVATE gyrel_datatypes.cpp gyrel_event.cpp gyrel_eventmanager.cpp
                                     gyrel_mem.cpp gyrel_thread.cpp)

# For tests of what runs in the audio thread.
add_library(looper_testing STATIC EXCLUDE_FROM_ALL tests/audio_period_watch.cpp)
target_link_libraries(looper_testing PUBLIC looper_events)

house_test(looper-events-test
  SOURCES tests/gyrel_datatypes_test.cpp tests/gyrel_event_test.cpp
          tests/gyrel_eventmanager_test.cpp tests/gyrel_mem_test.cpp
  LIBS looper_events looper_testing)
house_bench(looper-events-bench SOURCES tests/gyrel_mem_bench.cpp LIBS looper_events)
