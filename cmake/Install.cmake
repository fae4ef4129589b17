# `cmake --install build --prefix DIR` lays out the SDK for other projects, which then say
#   find_package(Talvo REQUIRED)
#   target_link_libraries(softphone PRIVATE Talvo::Sdk)
# The libraries find each other by their place, so the folder can be moved. Debian's own libraries are not
# copied; tools/setup lists them.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

install(DIRECTORY ${CMAKE_SOURCE_DIR}/include/talvo DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(FILES $<TARGET_FILE:onnxruntime> DESTINATION ${CMAKE_INSTALL_LIBDIR})

# talvo_install_licences(folder packages [options of install()...]): Debian's copyright files of the packages. They
# refer to texts that each Debian has; those that apply to code, not just to its packaging, come along. So do the
# notices of all that is inside ONNX Runtime.
function(talvo_install_licences folder packages)
  foreach(package ${packages})
    set(copyright /usr/share/doc/${package}/copyright)
    if(NOT EXISTS ${copyright})
      set(copyright ${TALVO_DEPS}${copyright})
    endif()
    install(FILES ${copyright} DESTINATION ${folder} RENAME ${package} ${ARGN})
  endforeach()
  set(texts Apache-2.0 CC0-1.0 MPL-2.0)
  list(TRANSFORM texts PREPEND /usr/share/common-licenses/)
  install(FILES ${texts} DESTINATION ${folder} ${ARGN})
  set(notices ${TALVO_DEPS}/usr/share/doc/libonnxruntime-dev/ThirdPartyNotices.txt)
  install(FILES ${notices} DESTINATION ${folder} ${ARGN} OPTIONAL)
  install(CODE "if(NOT EXISTS \"${notices}\")
    message(WARNING \"ThirdPartyNotices.txt is missing in ${folder}: the notices of what is inside ONNX Runtime. \"
      \"tools/setup fetches them when it can. Or take the file from the sources of the release that it names.\")
  endif()" ${ARGN})
endfunction()
talvo_install_licences(${CMAKE_INSTALL_DOCDIR}/licences "${TALVO_INSIDE}")

set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/Talvo)
configure_package_config_file(${CMAKE_CURRENT_LIST_DIR}/TalvoConfig.cmake.in ${CMAKE_BINARY_DIR}/TalvoConfig.cmake
                              INSTALL_DESTINATION ${package_dir} PATH_VARS CMAKE_INSTALL_LIBDIR CMAKE_INSTALL_INCLUDEDIR)
write_basic_package_version_file(${CMAKE_BINARY_DIR}/TalvoConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/TalvoConfig.cmake ${CMAKE_BINARY_DIR}/TalvoConfigVersion.cmake
        DESTINATION ${package_dir})
