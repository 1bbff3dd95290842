target_sources(looper_core PRIVATE gyrel_coders.cpp gyrel_filenames.cpp gyrel_files.cpp
                                   gyrel_loopreader.cpp gyrel_loopwriter.cpp gyrel_savedata.cpp
                                   gyrel_xml.cpp)

house_test(looper-files-test SOURCES tests/gyrel_files_test.cpp
           LIBS looper_core looper_testing)
