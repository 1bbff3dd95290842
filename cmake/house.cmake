# What every folder's CMakeLists.txt uses: the compiler's settings, the layout of build/, and
# functions for folders, programs, tests and benchmarks.

set(CMAKE_INSTALL_LIBDIR lib)  # as in build/, also under /usr
include(GNUInstallDirs)

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release)
endif()
set(CMAKE_CXX_FLAGS_RELEASE "-O3 -g1")
set(CMAKE_C_FLAGS_RELEASE "-O3 -g1")
# GCC 12 sees overlapping copies in plain string additions.
add_compile_options(-Wall -Wextra $<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-restrict>)
# The next compiler's new warnings must not stop anybody's build.
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU AND CMAKE_CXX_COMPILER_VERSION MATCHES "^12\\.")
  add_compile_options(-Werror)
endif()
# Contracted or reordered arithmetic would give other samples on other machines. Nobody looks at
# floating-point traps, and without them loops that clip can use vectors.
add_compile_options(-ffp-contract=off -fno-trapping-math)
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor>)
add_compile_definitions(_FILE_OFFSET_BITS=64)

set(HOUSE_SANITIZE "" CACHE STRING "Sanitizers to build with, such as address,undefined or thread")
if(HOUSE_SANITIZE)
  add_compile_options(-O1 -fno-omit-frame-pointer -fsanitize=${HOUSE_SANITIZE}
                      -fno-sanitize-recover=undefined)
  add_link_options(-fsanitize=${HOUSE_SANITIZE})
endif()

find_program(CCACHE ccache)
if(CCACHE)  # what one checkout or build folder has compiled serves the others
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
endif()
find_program(LLD ld.lld)
if(LLD)
  add_link_options(-fuse-ld=lld)
endif()

# The build folder is laid out like an installed system: see basics/own_files.h.
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)
set(CMAKE_INSTALL_RPATH "$ORIGIN/../lib")

find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)

# Tests and benchmarks are built by this target only. Without GoogleTest, which ./check installs,
# CMake still knows them.
add_custom_target(checks)
find_package(GTest QUIET)
foreach(library GTest::gmock GTest::gtest_main)
  if(NOT TARGET ${library})
    add_library(${library} INTERFACE IMPORTED)
  endif()
endforeach()

execute_process(COMMAND ${CMAKE_SOURCE_DIR}/cmake/missing-packages
                OUTPUT_VARIABLE HOUSE_MISSING COMMAND_ERROR_IS_FATAL ANY)
string(REPLACE "\n" ";" HOUSE_MISSING "${HOUSE_MISSING}")
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS
             ${CMAKE_SOURCE_DIR}/packages.txt /var/lib/dpkg/status)

# Before the first file is installed: half a system would look like a whole one. This target only
# keeps the lists.
add_custom_target(installation)
install(CODE [[
  set(lacking "$<TARGET_PROPERTY:installation,LEFT_OUT>")
  set(programs "$<TARGET_GENEX_EVAL:installation,$<TARGET_PROPERTY:installation,PROGRAMS>>")
  foreach(program IN LISTS programs)
    if(NOT EXISTS "${program}")
      list(APPEND lacking "${program} isn't built")
      break()
    endif()
  endforeach()
  if(lacking)
    list(JOIN lacking "\n  " lacking)
    message(FATAL_ERROR "Nothing is installed, since this build isn't complete. `./check` installs "
                        "the packages that it needs, and builds everything.\n  ${lacking}")
  endif()
  # The list of files that CMake writes is root's after an installation by root.
  file(REMOVE ${CMAKE_CURRENT_LIST_DIR}/install_manifest.txt)
]])

# house_folders(FOLDER...)
#
# Adds those folders that exist and whose packages (packages.txt) are installed.
function(house_folders)
  foreach(folder ${ARGN})
    file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR}/${folder})
    set(missing ${HOUSE_MISSING})
    list(FILTER missing INCLUDE REGEX "^${path} ")
    if(missing)
      string(REPLACE "${path} " "" missing "${missing}")
      list(JOIN missing " " missing)
      set(missing "${path}/ is left out. It needs ${missing}")
      message(STATUS ${missing})
      set_property(TARGET installation APPEND PROPERTY LEFT_OUT ${missing})
    elseif(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/${folder}/CMakeLists.txt)
      add_subdirectory(${folder})
    endif()
  endforeach()
endfunction()

# house_program(NAME [OUTPUT_NAME program] [FOLDER folder] SOURCES file... [LIBS library...])
#
# A program of the installed system. `./run PROGRAM` finds it by this line, so its name stands here
# as it is. OUTPUT_NAME is for names that CMake keeps for itself, such as `test`. FOLDER takes the
# place of `bin`: what Debian's own programs call by name must not find ours.
function(house_program name)
  cmake_parse_arguments(arg "" "OUTPUT_NAME;FOLDER" "SOURCES;LIBS" ${ARGN})
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE ${arg_LIBS})
  set_property(TARGET installation APPEND PROPERTY PROGRAMS $<TARGET_FILE:${name}>)
  if(NOT arg_OUTPUT_NAME)
    set(arg_OUTPUT_NAME ${name})
  endif()
  if(arg_FOLDER)
    # The folder is a part of the name, since Ninja has an `install` and a `test` of its own.
    set_target_properties(${name} PROPERTIES OUTPUT_NAME ${arg_FOLDER}/${arg_OUTPUT_NAME}
                          RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
    install(PROGRAMS $<TARGET_FILE:${name}> DESTINATION ${arg_FOLDER})
  else()
    set_target_properties(${name} PROPERTIES OUTPUT_NAME ${arg_OUTPUT_NAME})
    install(TARGETS ${name})
  endif()
endfunction()

# house_object(NAME SOURCE)
#
# build/lib/NAME.o, for outside C programs to link with plain `gcc`: C names, and nothing of the C++
# library. Tests take it as $<TARGET_OBJECTS:NAME-object>.
function(house_object name source)
  add_library(${name}-object OBJECT ${source})
  target_include_directories(${name}-object PRIVATE ${CMAKE_SOURCE_DIR})
  target_compile_options(${name}-object PRIVATE
                         -fno-exceptions -fno-rtti -fno-threadsafe-statics)
  set(object ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${name}.o)
  add_custom_command(OUTPUT ${object} DEPENDS $<TARGET_OBJECTS:${name}-object> VERBATIM
                     COMMAND ${CMAKE_COMMAND} -E copy $<TARGET_OBJECTS:${name}-object> ${object})
  add_custom_target(${name}.o ALL DEPENDS ${object})
  install(FILES ${object} DESTINATION ${CMAKE_INSTALL_LIBDIR})
endfunction()

# house_test(NAME SOURCES file... [LIBS library...] [MOUNTS | SPACE | SERVER] [HARDWARE]
#            [DISPLAY WIDTHxHEIGHT])
#
# One GoogleTest program, run by CTest as one test. MOUNTS lets it mount (house::MayMount tells
# whether this machine allows it); SPACE also gives it a /dev/shm and an IPC space of its own, and
# SERVER a running audio server; HARDWARE a MIDI sequencer, a sound card, OSS devices and a FireWire
# bus; DISPLAY an X server. HOUSE_BUILD and HOUSE_SOURCE in its environment are the paths of the
# build folder, where programs are found, and of the sources.
function(house_test name)
  cmake_parse_arguments(arg "MOUNTS;SPACE;SERVER;HARDWARE" "DISPLAY" "SOURCES;LIBS" ${ARGN})
  add_executable(${name} EXCLUDE_FROM_ALL ${arg_SOURCES})
  add_dependencies(checks ${name})
  target_link_libraries(${name} PRIVATE ${arg_LIBS} GTest::gmock GTest::gtest_main)
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/testing)
  target_compile_options(${name} PRIVATE -O0)  # quicker to build
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  set(launcher)
  if(arg_SERVER)
    set(launcher ${CMAKE_SOURCE_DIR}/testing/private-space --server ${CMAKE_BINARY_DIR})
    add_dependencies(${name} tessaly jack_timer)
  elseif(arg_SPACE)
    set(launcher ${CMAKE_SOURCE_DIR}/testing/private-space)
  elseif(arg_MOUNTS)
    set(launcher ${CMAKE_SOURCE_DIR}/testing/private-mounts)
  endif()
  if(arg_DISPLAY)
    list(APPEND launcher ${CMAKE_SOURCE_DIR}/testing/with-display ${arg_DISPLAY})
  endif()
  if(arg_HARDWARE)
    list(APPEND launcher ${CMAKE_SOURCE_DIR}/testing/with-hardware ${CMAKE_BINARY_DIR})
    add_dependencies(${name} sequencer-hub hardware asound_module_pcm_soundcard
                     asound_module_ctl_soundcard)
  endif()
  add_test(NAME ${name} COMMAND ${launcher} $<TARGET_FILE:${name}>)
  set(environment HOUSE_BUILD=${CMAKE_BINARY_DIR} HOUSE_SOURCE=${CMAKE_SOURCE_DIR} LC_ALL=C.UTF-8
      LSAN_OPTIONS=print_suppressions=0:suppressions='${CMAKE_SOURCE_DIR}/testing/leaks')
  # Long enough to wait for a turn, where tests take turns with /dev/shm (testing/private-space).
  set_tests_properties(${name} PROPERTIES TIMEOUT 900 ENVIRONMENT "${environment}")
  if(arg_HARDWARE)  # its library is loaded before the sanitizer's
    set_property(TEST ${name} APPEND PROPERTY ENVIRONMENT ASAN_OPTIONS=verify_asan_link_order=0)
  endif()
endfunction()

# house_bench(NAME SOURCES file... [LIBS library...])
#
# A program that prints rows of the speed table; `./check --bench` runs every build/bench/*.
function(house_bench name)
  cmake_parse_arguments(arg "" "" "SOURCES;LIBS" ${ARGN})
  add_executable(${name} EXCLUDE_FROM_ALL ${arg_SOURCES})
  add_dependencies(checks ${name})
  target_link_libraries(${name} PRIVATE ${arg_LIBS})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/testing)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bench)
endfunction()
