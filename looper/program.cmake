house_program(gyrel SOURCES main.cpp session.cpp LIBS looper_ui X11)

house_test(gyrel-test SOURCES tests/gyrel_test.cpp LIBS testing libjack SERVER HARDWARE
           DISPLAY 1024x768)
add_dependencies(gyrel-test gyrel)
