target_sources(looper_ui PRIVATE gyrel_browsers.cpp gyrel_drawing.cpp gyrel_looppicture.cpp
                                 gyrel_renamer.cpp gyrel_screen.cpp gyrel_sdlio.cpp
                                 gyrel_videoio.cpp)

house_test(looper-screen-test
  SOURCES tests/gyrel_browsers_test.cpp tests/gyrel_videoio_test.cpp tests/typing.cpp
  LIBS looper_ui testing X11 DISPLAY 640x480)
house_bench(looper-screen-bench SOURCES tests/gyrel_looppicture_bench.cpp LIBS looper_ui)
