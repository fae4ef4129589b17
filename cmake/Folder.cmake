# talvo_folder([DEPENDS targets...] [THREADS])
#
# Declares the code of the current folder: every *.cpp becomes part of a static library named after the
# folder (engine/samples is engine_samples, cloud/src/user/v3 is cloud_user_v3), and every *_test.cpp part of
# a test program beside it (engine_samples_test). New files are picked up by themselves. THREADS marks
# tests that start threads: they also run under ThreadSanitizer.
#
# A *_realtime_test.cpp feeds sound at the pace at which it is spoken. Such tests are a program of their own,
# and while one runs, no other test does: on a crowded machine they would hear gaps.
#
# A folder's headers are included from the root of its half: engine/samples/ring.h is "samples/ring.h",
# cloud/src/utils/expected.h is "utils/expected.h", tests/support/x.h is "support/x.h".
include(GoogleTest)

add_library(heavy_headers OBJECT ${CMAKE_CURRENT_LIST_DIR}/precompiled.cpp)
target_link_libraries(heavy_headers PUBLIC fmt::fmt nlohmann_json::nlohmann_json tl::expected spdlog_static)
target_precompile_headers(heavy_headers PRIVATE ${CMAKE_CURRENT_LIST_DIR}/precompiled.h)

add_library(heavy_test_headers OBJECT ${CMAKE_CURRENT_LIST_DIR}/precompiled.cpp)
target_link_libraries(heavy_test_headers PUBLIC heavy_headers GTest::gmock)
# Position independence is left to the compiler's default for programs, so that they can share this header.
set_target_properties(heavy_test_headers PROPERTIES POSITION_INDEPENDENT_CODE OFF)
target_precompile_headers(heavy_test_headers PRIVATE ${CMAKE_CURRENT_LIST_DIR}/precompiled.h <gmock/gmock.h> <gtest/gtest.h>)

# Files of a folder that compile together share the headers and templates that most of the compiler's time goes
# into. The groups are small, so that a change in one file still builds soon. Names in unnamed namespaces must
# differ within a folder.
option(TALVO_COMPILE_TOGETHER "Compile files of a folder together" ON)
function(talvo_compile_together target group_size)
  set_target_properties(${target} PROPERTIES UNITY_BUILD ${TALVO_COMPILE_TOGETHER} UNITY_BUILD_BATCH_SIZE ${group_size})
  # The compiler takes the files of a group for headers.
  target_compile_options(${target} PRIVATE -Wno-subobject-linkage)
endfunction()

add_custom_target(all_tests)
add_custom_target(threaded_tests)

function(talvo_folder)
  cmake_parse_arguments(PARSE_ARGV 0 arg "THREADS" "" "DEPENDS")

  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REGEX REPLACE "^cloud/src" "cloud" name ${path})
  string(REPLACE "/" "_" name ${name})
  string(REGEX MATCH "^(cloud/src|[^/]+)" root ${path})

  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  file(GLOB realtime_tests CONFIGURE_DEPENDS *_realtime_test.cpp)
  list(REMOVE_ITEM sources ${tests} "")
  list(REMOVE_ITEM tests ${realtime_tests} "")

  if(sources)
    add_library(${name} STATIC ${sources})
    set(scope PUBLIC)
    target_precompile_headers(${name} REUSE_FROM heavy_headers)
    talvo_compile_together(${name} 8)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${name} ${scope} ${CMAKE_SOURCE_DIR}/${root} ${CMAKE_SOURCE_DIR}/include)
  target_link_libraries(${name} ${scope}
    ${arg_DEPENDS} fmt::fmt nlohmann_json::nlohmann_json tl::expected spdlog_static Threads::Threads)

  if(tests)
    set(threads "")
    if(arg_THREADS)
      set(threads THREADS)
    endif()
    talvo_test(${name}_test SOURCES ${tests} DEPENDS ${name} ${threads})
  endif()
  if(realtime_tests)
    talvo_test(${name}_realtime_test SOURCES ${realtime_tests} DEPENDS ${name} THREADS ALONE)
  endif()
endfunction()

# talvo_test(name SOURCES files... [DEPENDS targets...] [THREADS] [ALONE]): a GoogleTest program of its own.
# ALONE: while one of its tests runs, no other does.
function(talvo_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "THREADS;ALONE" "" "SOURCES;DEPENDS")
  add_executable(${name} ${arg_SOURCES})
  set_target_properties(${name} PROPERTIES POSITION_INDEPENDENT_CODE OFF)
  target_precompile_headers(${name} REUSE_FROM heavy_test_headers)
  talvo_compile_together(${name} 2)
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
  target_link_libraries(${name} PRIVATE ${arg_DEPENDS} GTest::gmock_main)
  set(label "plain")
  add_dependencies(all_tests ${name})
  if(arg_THREADS)
    set(label "threads")
    add_dependencies(threaded_tests ${name})
  endif()
  set(suppressions "TSAN_OPTIONS=suppressions=${CMAKE_SOURCE_DIR}/tests/thread_sanitizer.supp")
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST NO_PRETTY_VALUES
    PROPERTIES LABELS ${label} TIMEOUT 120 ENVIRONMENT ${suppressions} RUN_SERIAL ${arg_ALONE})
endfunction()

# talvo_shared_library(target NAME lib FOLDERS targets...): one shared library made of whole folders.
# Every object of these folders goes in, also those that only register themselves; other folders they need
# are linked as usual. What is exported is what the code marks so.
function(talvo_shared_library target)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "NAME" "FOLDERS")
  add_library(${target} SHARED ${CMAKE_SOURCE_DIR}/cmake/precompiled.cpp)
  set_target_properties(${target} PROPERTIES OUTPUT_NAME ${arg_NAME})
  foreach(folder ${arg_FOLDERS})
    target_sources(${target} PRIVATE $<TARGET_OBJECTS:${folder}>)
  endforeach()
  target_link_libraries(${target} PRIVATE ${arg_FOLDERS})
  target_link_options(${target} PRIVATE -Wl,--version-script=${CMAKE_SOURCE_DIR}/cmake/exports.map)
  set_target_properties(${target} PROPERTIES LINK_DEPENDS ${CMAKE_SOURCE_DIR}/cmake/exports.map)
  if(NOT TALVO_SANITIZE)
    target_link_options(${target} PRIVATE -Wl,-z,defs)
  endif()
  set_target_properties(${target} PROPERTIES INSTALL_RPATH "$ORIGIN")
  install(TARGETS ${target} LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
endfunction()
