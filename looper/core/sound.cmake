target_sources(looper_core PRIVATE gyrel_audiobuffers.cpp gyrel_loopprocessors.cpp
                                   gyrel_processor.cpp gyrel_pulse.cpp)

house_test(looper-sound-test
  SOURCES tests/gyrel_audiobuffers_test.cpp tests/gyrel_loopprocessors_test.cpp
          tests/gyrel_processor_test.cpp tests/gyrel_pulse_test.cpp
  LIBS looper_core looper_testing)
house_bench(looper-sound-bench SOURCES tests/gyrel_processor_bench.cpp LIBS looper_core)
