# The main window, all dialogs, control panels, and the description that they are built from.

foreach(file pelo_gtk.glade gtkrc)
  configure_file(${file} ${CMAKE_BINARY_DIR}/share/pelo-gtk/${file} COPYONLY)
endforeach()
install(FILES pelo_gtk.glade gtkrc DESTINATION ${CMAKE_INSTALL_DATADIR}/pelo-gtk)

target_sources(synthclient_gui PRIVATE
  app.cpp
  config_window.cpp
  control_groups.cpp
  control_panel.cpp
  load_patch_window.cpp
  load_plugin_window.cpp
  load_subpatch_window.cpp
  messages_window.cpp
  new_patch_window.cpp
  new_subpatch_window.cpp
  node_control_window.cpp
  patch_description_window.cpp
  patch_file_dialog.cpp
  rename_window.cpp
  save_dialog.cpp)

house_test(synthclient-controls-test SOURCES tests/controls_test.cpp
           LIBS synthclient_gui synthclient_testing DISPLAY 1024x768)
house_test(synthclient-windows-test SOURCES tests/windows_test.cpp
           LIBS synthclient_gui synthclient_testing DISPLAY 1024x768)
