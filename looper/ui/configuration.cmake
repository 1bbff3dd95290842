target_sources(looper_ui PRIVATE gyrel_bindings.cpp gyrel_configfile.cpp gyrel_configreader.cpp
                                 gyrel_configvideo.cpp gyrel_expression.cpp gyrel_patchbanks.cpp)

# What the looper reads from share/: its configuration, a list of patches and fonts.
set(folder ${CMAKE_BINARY_DIR}/share/gyrel)
configure_file(../data/gyrel.rc ${folder}/.gyrel.rc COPYONLY)
configure_file(../data/general-midi.xml ${folder}/general-midi.xml COPYONLY)
foreach(font DejaVuSans DejaVuSans-Bold)
  file(CREATE_LINK /usr/share/fonts/truetype/dejavu/${font}.ttf ${folder}/${font}.ttf SYMBOLIC)
endforeach()
install(DIRECTORY ${folder} DESTINATION ${CMAKE_INSTALL_DATADIR})

house_test(looper-configuration-test
  SOURCES tests/default_configuration_test.cpp tests/gyrel_bindings_test.cpp
          tests/gyrel_configfile_test.cpp
  LIBS looper_ui looper_testing testing PkgConfig::XML)
