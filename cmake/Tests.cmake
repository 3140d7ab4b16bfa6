# The test framework is built from Debian's sources, so that it fits every build, 32-bit x86 too.
set(googletest_sources /usr/src/googletest)
if(NOT EXISTS ${googletest_sources})
  message(FATAL_ERROR "Install the package googletest, or configure with -DBUILD_TESTING=OFF.")
endif()
set(INSTALL_GTEST OFF)
add_subdirectory(${googletest_sources} ${PROJECT_BINARY_DIR}/googletest EXCLUDE_FROM_ALL)
include(GoogleTest)

# add_tests(NAME SOURCES...): a test program for the sources beside which it stands.
function(add_tests name)
  add_executable(${name} ${ARGN})
  target_link_libraries(${name} PRIVATE
    IgmpSnooping_options IgmpSnooping GTest::gmock GTest::gtest_main)
  gtest_discover_tests(${name} DISCOVERY_TIMEOUT 60)
endfunction()
