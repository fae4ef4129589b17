# How everything is compiled. One set of options for all targets lets them share precompiled headers.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_C_STANDARD 11)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers)
# asio without Boost; its fences are unknown to ThreadSanitizer, and its queue's mutex orders memory anyway.
add_compile_definitions(ASIO_STANDALONE ASIO_DISABLE_FENCED_BLOCK)
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1 -DNDEBUG")
set(CMAKE_CXX_FLAGS_DEBUG "-O1 -g1")

set(TALVO_SANITIZE "" CACHE STRING "Sanitizers to compile in, as -fsanitize= takes them")
if(TALVO_SANITIZE)
  # g++ 12 reports variables as maybe uninitialised that only its own instrumentation makes look so.
  add_compile_options(-fsanitize=${TALVO_SANITIZE} -fno-omit-frame-pointer -fno-sanitize-recover=all -Wno-maybe-uninitialized)
  add_link_options(-fsanitize=${TALVO_SANITIZE})
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # The base folder lets checkouts in different places share the cache.
  set(cached ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_MAXSIZE=20G ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${cached})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${cached})
  # Files that compile together are included by their full paths, which __FILE__ would tell.
  add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-fpch-preprocess> -fmacro-prefix-map=${CMAKE_SOURCE_DIR}/=)
endif()
