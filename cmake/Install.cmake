# Installs the library, its headers, and the files by which CMake and pkg-config find it. None of
# them holds the prefix, so `cmake --install --prefix` may choose any.
include(CMakePackageConfigHelpers)
include(GNUInstallDirs)

set(header_folder ${CMAKE_INSTALL_INCLUDEDIR}/IgmpSnooping)
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/IgmpSnooping)

install(TARGETS IgmpSnooping EXPORT IgmpSnooping INCLUDES DESTINATION ${header_folder})

# Installs the headers below a folder of the repository under the paths by which they are included.
# Those in a folder `testing` stay behind.
function(install_headers_of folder)
  file(GLOB_RECURSE headers CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${folder}/*.h)
  list(FILTER headers EXCLUDE REGEX "/testing/")
  foreach(header ${headers})
    cmake_path(GET header PARENT_PATH parent)
    install(FILES ${header} DESTINATION ${header_folder}/${parent})
  endforeach()
endfunction()

# Installs the generated headers, and those of every folder that adds a source to the library.
function(install_headers)
  get_target_property(sources IgmpSnooping_code SOURCES)
  set(folders)
  foreach(source ${sources})
    cmake_path(ABSOLUTE_PATH source)
    cmake_path(IS_PREFIX generated ${source} is_generated)
    if(NOT is_generated)
      cmake_path(RELATIVE_PATH source)
      string(REGEX MATCH "^[^/]+" folder ${source})
      list(APPEND folders ${folder})
    elseif(source MATCHES "\\.h$")
      install(FILES ${source} DESTINATION ${header_folder})
    endif()
  endforeach()
  list(REMOVE_DUPLICATES folders)
  foreach(folder ${folders})
    install_headers_of(${folder})
  endforeach()
endfunction()
install_headers()

# The library depends on no other package, so the exported target is all of its configuration.
install(EXPORT IgmpSnooping NAMESPACE IgmpSnooping:: FILE IgmpSnoopingConfig.cmake
  DESTINATION ${package_folder})
write_basic_package_version_file(IgmpSnoopingConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/IgmpSnoopingConfigVersion.cmake DESTINATION ${package_folder})

cmake_path(RELATIVE_PATH CMAKE_INSTALL_FULL_INCLUDEDIR BASE_DIRECTORY ${CMAKE_INSTALL_FULL_LIBDIR}
  OUTPUT_VARIABLE includedir_from_libdir)
configure_file(cmake/IgmpSnooping.pc.in IgmpSnooping.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/IgmpSnooping.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
