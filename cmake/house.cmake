# How a folder of the house becomes a library, and how its tests are built.

set(ELK_SANITIZE "" CACHE STRING "Sanitizers, as -fsanitize= takes them")

find_program(CCACHE ccache)
if(CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  # Without the first it keeps nothing that was compiled with precompiled headers. The next two spare it from reading
  # those, and from preprocessing what it then compiles: a third of a first build's time. With the last two one clone
  # finds what another has compiled.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_INODECACHE=1 CCACHE_DEPEND=1
                                  CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
endif()

# Linking the many test programs takes most of a small rebuild's time.
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

find_package(Threads REQUIRED)

add_library(house_flags INTERFACE)
target_compile_options(house_flags INTERFACE -Wall -Wextra)
# Qt asks for the first. What is compiled without can't share its precompiled headers.
target_compile_options(house_flags INTERFACE -fPIC -fno-semantic-interposition)
target_link_libraries(house_flags INTERFACE Threads::Threads)
# What is precompiled with fmt can only be used with its definitions.
find_package(fmt REQUIRED)
target_compile_definitions(house_flags INTERFACE $<TARGET_PROPERTY:fmt::fmt,INTERFACE_COMPILE_DEFINITIONS>)
if(ELK_SANITIZE)
  target_compile_options(house_flags INTERFACE -fsanitize=${ELK_SANITIZE} -fno-omit-frame-pointer
                                               -fno-sanitize-recover=undefined)
  if(ELK_SANITIZE MATCHES address)
    # What a null or a stray pointer does shows without a check at each access.
    target_compile_options(house_flags INTERFACE -fno-sanitize=null,object-size,vptr)
  endif()
  target_link_options(house_flags INTERFACE -fsanitize=${ELK_SANITIZE})
endif()

# house_headers(TARGET [HEADER...])
#
# Parses the headers that nearly every file reads, and those named, once for all targets that take them with
# target_precompile_headers(... REUSE_FROM TARGET). Those must be compiled with the same flags.
function(house_headers target)
  file(CONFIGURE OUTPUT ${target}.cpp CONTENT "")
  add_library(${target} OBJECT ${CMAKE_CURRENT_BINARY_DIR}/${target}.cpp)
  target_link_libraries(${target} PRIVATE fmt::fmt house_flags)
  target_precompile_headers(${target} PRIVATE <algorithm> <array> <chrono> <filesystem> <functional> <map> <memory>
                            <mutex> <optional> <string> <thread> <vector> <fmt/format.h> ${ARGN})
endfunction()
house_headers(layer_headers)

# Fills `view` with links to all that the current folder holds but "inside", and makes TARGET_inside, which shows that.
function(hide_inside target folder view)
  # A link to the whole folder may be left of an earlier build, and what follows would be written through it.
  if(IS_SYMLINK ${view}/${folder})
    file(REMOVE ${view}/${folder})
  endif()
  file(MAKE_DIRECTORY ${view}/${folder} ${view}_inside/${folder})
  file(GLOB entries CONFIGURE_DEPENDS LIST_DIRECTORIES true RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *)
  list(REMOVE_ITEM entries inside)
  foreach(entry IN LISTS entries)
    file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR}/${entry} ${view}/${folder}/${entry} SYMBOLIC)
  endforeach()
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR}/inside ${view}_inside/${folder}/inside SYMBOLIC)
  add_library(${target}_inside INTERFACE)
  target_include_directories(${target}_inside INTERFACE ${view}_inside)
endfunction()

# elk_layer(FOLDER [USES LAYER...] [LIBRARIES LIBRARY...] [QT_SOURCES FILE...]
#           [HEADERS TARGET])
#
# Makes the static library of the current folder out of its and its subfolders' *.cpp files but main.cpp.
# FOLDER is its path from the project's root, as #include lines begin; the target is named after it with '_'
# for '/'.
# Each layer has an include folder that holds nothing but a link to its own sources, so a file sees only the
# folders that its layer uses, and a wrong #include does not compile. What lies in a folder "inside" only the
# layer itself sees, and whoever links TARGET_inside, as tests do. Likewise Qt's headers: outside the panel's
# framework only the files QT_SOURCES see them.
# HEADERS are the precompiled ones, if not those of the other layers.
function(elk_layer folder)
  cmake_parse_arguments(LAYER "" "HEADERS" "USES;LIBRARIES;QT_SOURCES" ${ARGN})
  string(REPLACE "/" "_" target ${folder})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
  list(TRANSFORM LAYER_QT_SOURCES PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  list(REMOVE_ITEM sources ${LAYER_QT_SOURCES})

  set(view ${CMAKE_BINARY_DIR}/include/${target})
  get_filename_component(parent ${view}/${folder} DIRECTORY)
  file(MAKE_DIRECTORY ${parent})
  if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/inside)
    hide_inside(${target} ${folder} ${view})
  else()
    file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${view}/${folder} SYMBOLIC)
  endif()

  add_library(${target} STATIC ${sources})
  if(TARGET ${target}_inside)
    target_link_libraries(${target} PRIVATE ${target}_inside)
  endif()
  target_include_directories(${target} PUBLIC ${view})
  target_link_libraries(${target} PUBLIC ${LAYER_USES} ${LAYER_LIBRARIES} PRIVATE house_flags)
  if(NOT LAYER_HEADERS)
    set(LAYER_HEADERS layer_headers)
  endif()
  target_precompile_headers(${target} REUSE_FROM ${LAYER_HEADERS})
  if(LAYER_QT_SOURCES)
    add_library(${target}_with_qt OBJECT ${LAYER_QT_SOURCES})
    target_include_directories(${target}_with_qt PRIVATE ${view})
    target_link_libraries(${target}_with_qt PRIVATE ${LAYER_USES} ${LAYER_LIBRARIES} house_qt house_flags)
    target_precompile_headers(${target}_with_qt REUSE_FROM layer_headers)
    target_sources(${target} PRIVATE $<TARGET_OBJECTS:${target}_with_qt>)
  endif()
endfunction()

# elk_tests(FOLDER [WHOLE_MACHINE] [DEVICE_LOOK MS] [USES LAYER...] [PROGRAMS TARGET...]
#           [SLOW_DEVICES MS=FILTER...])
#
# Makes one test program out of the *_test.cpp files of the current folder and its subfolders. Every test runs
# in a process of its own, so that process-wide objects start fresh, and carries the label FOLDER. PROGRAMS are
# built first; a test finds them beside itself.
# WHOLE_MACHINE: they run the program's threads at a simulated machine, and each gets one core. There the clock
# can't run away from a thread that waits for a processor, and handing over between threads costs a third. They
# are the longest, so they begin first.
# DEVICE_LOOK: they run with simulated devices that look at their words every MS milliseconds, and are as slow
# otherwise (simulation/bus/pace.h).
# SLOW_DEVICES: the tests that match gtest's FILTER run once more with such devices, as "NAME/MSms", but not under a
# sanitizer, to which a device's pace makes little difference.
function(elk_tests folder)
  cmake_parse_arguments(TEST "WHOLE_MACHINE" "DEVICE_LOOK" "USES;PROGRAMS;SLOW_DEVICES" ${ARGN})
  string(REPLACE "/" "_" target ${folder}_tests)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*_test.cpp)
  add_executable(${target} ${sources})
  target_link_libraries(${target} PRIVATE ${TEST_USES} test_support GTest::gmock house_flags)
  target_precompile_headers(${target} REUSE_FROM test_headers)
  # GCC 12 takes the short texts in a table of cases for longer ones.
  target_compile_options(${target} PRIVATE -Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread)
  if(TEST_PROGRAMS)
    add_dependencies(${target} ${TEST_PROGRAMS})
  endif()
  set(properties TIMEOUT 600 PROCESSOR_AFFINITY ${TEST_WHOLE_MACHINE} LABELS ${folder})
  if(TEST_WHOLE_MACHINE)
    list(APPEND properties COST 1)
  endif()
  if(TEST_DEVICE_LOOK)
    list(APPEND properties ENVIRONMENT ELKFW_DEVICE_LOOK=${TEST_DEVICE_LOOK})
  endif()
  gtest_discover_tests(${target} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 PROPERTIES ${properties})
  if(ELK_SANITIZE)
    return()
  endif()
  foreach(run IN LISTS TEST_SLOW_DEVICES)
    string(REGEX MATCH "^([0-9]+)=(.+)$" run ${run})
    gtest_discover_tests(${target} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 TEST_FILTER ${CMAKE_MATCH_2}
                         TEST_SUFFIX /${CMAKE_MATCH_1}ms TEST_LIST ${target}_${CMAKE_MATCH_1}ms
                         PROPERTIES ${properties} ENVIRONMENT ELKFW_DEVICE_LOOK=${CMAKE_MATCH_1})
  endforeach()
endfunction()
