target_sources(looper_core PRIVATE gyrel_audioqueue.cpp gyrel_block.cpp gyrel_blockmanager.cpp)

house_test(looper-blocks-test
  SOURCES tests/gyrel_audioqueue_test.cpp tests/gyrel_block_test.cpp
          tests/gyrel_blockmanager_test.cpp
  LIBS looper_core looper_testing)
