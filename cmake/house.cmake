# The functions by which each folder of the project becomes a library (elk_layer) and its tests become a program
# (elk_tests), and the compiler's flags for all targets (house_flags).

set(ELK_SANITIZE "" CACHE STRING "Sanitizers, as -fsanitize= takes them")

find_program(CCACHE ccache)
if(CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  # Without CCACHE_SLOPPINESS ccache stores no file that was compiled with precompiled headers. With CCACHE_INODECACHE
  # it does not read these headers anew for each file, and with CCACHE_DEPEND it does not preprocess a file before it
  # compiles the file. These two save a third of the time of a first build. With CCACHE_BASEDIR and CCACHE_NOHASHDIR a
  # clone of the project can use what another clone has compiled.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_INODECACHE=1 CCACHE_DEPEND=1
                                  CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
endif()

# mold is a fast linker. It is used where it is installed, because linking the many test programs takes most of the time
# of a small rebuild.
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

find_package(Threads REQUIRED)

add_library(house_flags INTERFACE)
target_compile_options(house_flags INTERFACE -Wall -Wextra)
# Qt asks for -fPIC in each target that uses Qt. The other targets get -fPIC too, because targets can share precompiled
# headers only when they have the same flags. With -fPIC alone the compiler would inline fewer functions, because
# another library could replace them. -fno-semantic-interposition lets it inline them all the same.
target_compile_options(house_flags INTERFACE -fPIC -fno-semantic-interposition)
target_link_libraries(house_flags INTERFACE Threads::Threads)
# The precompiled headers contain fmt, which brings definitions for the preprocessor. A target can use these headers
# only with the same definitions, so all targets get them.
find_package(fmt REQUIRED)
target_compile_definitions(house_flags INTERFACE $<TARGET_PROPERTY:fmt::fmt,INTERFACE_COMPILE_DEFINITIONS>)
if(ELK_SANITIZE)
  # With -fno-sanitize-recover the first undefined behaviour ends the program, so that the test fails.
  target_compile_options(house_flags INTERFACE -fsanitize=${ELK_SANITIZE} -fno-omit-frame-pointer
                                               -fno-sanitize-recover=undefined)
  if(ELK_SANITIZE MATCHES address)
    # These four checks would look at the pointer before each access. They are left out, because most null and stray
    # pointers show without them: the access crashes, or the address sanitizer reports it.
    target_compile_options(house_flags INTERFACE -fno-sanitize=alignment,null,object-size,vptr)
  endif()
  target_link_options(house_flags INTERFACE -fsanitize=${ELK_SANITIZE})
endif()

# house_headers(TARGET [HEADER...])
#
# Makes TARGET, which precompiles the headers that nearly every file includes, and also each given HEADER. Other targets
# then use them with target_precompile_headers(... REUSE_FROM TARGET), and need not parse these headers again. Such a
# target has to be compiled with the same flags as TARGET.
function(house_headers target)
  # An object library needs a source file, so this one gets an empty file.
  file(CONFIGURE OUTPUT ${target}.cpp CONTENT "")
  add_library(${target} OBJECT ${CMAKE_CURRENT_BINARY_DIR}/${target}.cpp)
  target_link_libraries(${target} PRIVATE fmt::fmt house_flags)
  target_precompile_headers(${target} PRIVATE <algorithm> <array> <chrono> <filesystem> <functional> <map> <memory>
                            <mutex> <optional> <string> <thread> <vector> <fmt/format.h> ${ARGN})
endfunction()
house_headers(layer_headers)

# hide_inside(TARGET FOLDER VIEW)
#
# Makes the include folder VIEW for a layer whose folder has a subfolder "inside". VIEW gets links to everything in the
# current folder except "inside". Only targets that link the new target TARGET_inside can include the headers of
# "inside".
function(hide_inside target folder view)
  # When the folder had no "inside" in an earlier build, elk_layer has made a link to the whole folder here. The links
  # below would then be written through that link, into the source folder.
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
# Makes a layer: the static library of all *.cpp files in the current folder and its subfolders, except main.cpp.
# FOLDER is the folder's path from the project's root, as in #include lines. The library's target has the same name,
# with '_' in place of '/'.
# USES names the layers that this layer uses, and LIBRARIES the libraries from outside the project.
# Each layer has an include folder of its own, which holds only links to the layer's files. So a file can include the
# headers of its own layer, of the layers in USES, and of the layers that those in USES use in turn. An #include of any
# other layer's header does not compile. Headers in a subfolder "inside" can be included only by the layer itself, and
# by targets that link TARGET_inside, as tests do.
# QT_SOURCES names the files that can also include Qt's headers, in a layer whose other files can't.
# HEADERS is a target of house_headers, whose precompiled headers the layer uses in place of the common ones.
function(elk_layer folder)
  cmake_parse_arguments(LAYER "" "HEADERS" "USES;LIBRARIES;QT_SOURCES" ${ARGN})
  string(REPLACE "/" "_" target ${folder})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
  list(TRANSFORM LAYER_QT_SOURCES PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  list(REMOVE_ITEM sources ${LAYER_QT_SOURCES})

  # The include folder is `view`. It holds the layer's files under the path FOLDER, as #include lines name them.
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
    # These files are compiled by a target of their own, so that only they can include Qt's headers. The library takes
    # their object files.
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
# Makes one test program of the *_test.cpp files in the current folder and its subfolders. Every test runs in a process
# of its own, so that process-wide objects start fresh. Each test has the label FOLDER, by which `./test -L` finds it.
# USES names the layers and libraries that the tests use. PROGRAMS are other programs that the tests start. They are
# built before the test program, and lie beside it.
# WHOLE_MACHINE is for tests that run the program's threads with a simulated machine. Each of these tests gets one
# processor core for all its threads. Then the test's clock can't run away from a thread that waits for a core, and
# threads hand over to each other faster. These tests take longest, so they begin first.
# DEVICE_LOOK makes the simulated devices of all these tests slow, as real ones are: the devices look at their orders
# only every MS milliseconds (simulation/bus/pace.h).
# SLOW_DEVICES lets some tests run a second time with such slow devices. FILTER chooses the tests, as --gtest_filter
# does, and the second run of the test NAME is called "NAME/MSms". There is no second run under a sanitizer, to which
# the pace of the devices makes little difference.
function(elk_tests folder)
  cmake_parse_arguments(TEST "WHOLE_MACHINE" "DEVICE_LOOK" "USES;PROGRAMS;SLOW_DEVICES" ${ARGN})
  string(REPLACE "/" "_" target ${folder}_tests)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*_test.cpp)
  add_executable(${target} ${sources})
  target_link_libraries(${target} PRIVATE ${TEST_USES} test_support GTest::gmock house_flags)
  target_precompile_headers(${target} REUSE_FROM test_headers)
  # GCC 12 raises these three warnings wrongly: it takes the short texts in a table of cases for longer ones.
  target_compile_options(${target} PRIVATE -Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread)
  if(TEST_PROGRAMS)
    add_dependencies(${target} ${TEST_PROGRAMS})
  endif()
  # The time-out is in seconds. A test of a whole machine may take minutes under a sanitizer.
  set(properties TIMEOUT 600 PROCESSOR_AFFINITY ${TEST_WHOLE_MACHINE} LABELS ${folder})
  if(TEST_WHOLE_MACHINE)
    # ctest begins with the tests of the highest cost.
    list(APPEND properties COST 1)
  endif()
  if(TEST_DEVICE_LOOK)
    list(APPEND properties ENVIRONMENT ELKFW_DEVICE_LOOK=${TEST_DEVICE_LOOK})
  endif()
  # With PRE_TEST the program is asked for its tests when ctest starts, and not in the build. It gets 120 s for the
  # answer, because a busy computer may need more than the usual 5 s.
  gtest_discover_tests(${target} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 PROPERTIES ${properties})
  if(ELK_SANITIZE)
    return()
  endif()
  foreach(run IN LISTS TEST_SLOW_DEVICES)
    # Each `run` reads MS=FILTER. This line puts MS into CMAKE_MATCH_1 and FILTER into CMAKE_MATCH_2.
    string(REGEX MATCH "^([0-9]+)=(.+)$" run ${run})
    gtest_discover_tests(${target} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 TEST_FILTER ${CMAKE_MATCH_2}
                         TEST_SUFFIX /${CMAKE_MATCH_1}ms TEST_LIST ${target}_${CMAKE_MATCH_1}ms
                         PROPERTIES ${properties} ENVIRONMENT ELKFW_DEVICE_LOOK=${CMAKE_MATCH_1})
  endforeach()
endfunction()
