# Every outside library, found once. tools/setup installs them.
set(TALVO_DEPS "$ENV{TALVO_DEPS}" CACHE PATH "Where tools/setup unpacked ONNX Runtime and nanobind")
if(NOT TALVO_DEPS)
  set(TALVO_DEPS /opt/talvo-deps)
endif()
list(APPEND CMAKE_PREFIX_PATH ${TALVO_DEPS}/usr)

find_package(Threads REQUIRED)
find_package(spdlog REQUIRED)
find_package(fmt REQUIRED)
find_package(nlohmann_json REQUIRED)
find_package(tl-expected REQUIRED)
find_package(CURL REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(SQLite3 REQUIRED)
find_package(HDF5 REQUIRED COMPONENTS C)
find_package(ZLIB REQUIRED)
find_library(SZIP_LIBRARY sz REQUIRED)
find_package(CpuFeatures REQUIRED)
find_package(date REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc)
find_package(pugixml REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

# Compiled here, see spdlog.cpp. Programs that the host starts don't inherit its log files.
add_library(spdlog_static STATIC ${CMAKE_CURRENT_LIST_DIR}/spdlog.cpp)
target_compile_definitions(spdlog_static PUBLIC SPDLOG_COMPILED_LIB PRIVATE SPDLOG_PREVENT_CHILD_FD)
target_link_libraries(spdlog_static PUBLIC spdlog::spdlog_header_only)

find_package(PkgConfig REQUIRED)
foreach(package samplerate libzip libpcre2-8 sndfile)
  pkg_check_modules(${package} REQUIRED IMPORTED_TARGET ${package})
endforeach()

# Another Python may come first on the PATH; the system's has the headers, NumPy, h5py and onnx.
set(Python_EXECUTABLE /usr/bin/python3)
find_package(Python REQUIRED COMPONENTS Interpreter Development.Module)
find_package(nanobind REQUIRED CONFIG)

# WebRTC's echo canceller. The package's own target would bring FFmpeg, GLib and X11 into every host.
find_package(absl REQUIRED)
find_library(TG_OWT_ARCHIVE libtg_owt.a REQUIRED)
find_path(TG_OWT_HEADERS api/audio/echo_canceller3_factory.h PATH_SUFFIXES tg_owt REQUIRED)
add_library(aec3 STATIC IMPORTED)
set_target_properties(aec3 PROPERTIES
  IMPORTED_LOCATION ${TG_OWT_ARCHIVE}
  INTERFACE_INCLUDE_DIRECTORIES ${TG_OWT_HEADERS}
  INTERFACE_LINK_LIBRARIES "absl::strings;absl::throw_delegate;absl::bad_optional_access")

add_library(onnxruntime SHARED IMPORTED)
set_target_properties(onnxruntime PROPERTIES
  IMPORTED_LOCATION ${TALVO_DEPS}/usr/lib/libtalvo_onnxruntime.so.1
  IMPORTED_SONAME libtalvo_onnxruntime.so.1
  INTERFACE_INCLUDE_DIRECTORIES ${TALVO_DEPS}/usr/include/onnxruntime)

# The packages whose code gets into the libraries, be it from headers or archives, or is shipped beside them. Their
# licences are installed (Install.cmake); the test package.brings_licences knows when one is missing.
set(TALVO_INSIDE
  libabsl-dev libasio-dev libcpu-features-dev libexpected-dev libfmt-dev libhowardhinnant-date-dev libicu-dev
  libonnxruntime-dev libpugixml-dev libspdlog-dev libtgowt-dev nlohmann-json3-dev)
