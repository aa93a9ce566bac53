# The program that makes whole reports from seeds, as a host of the library, and holds them against its laws.
file(GLOB_RECURSE tests CONFIGURE_DEPENDS tests/reports/*.cpp)
add_executable(reports_tests ${tests})
target_include_directories(reports_tests PRIVATE tests include ${CMAKE_BINARY_DIR}/interfaces/src)
target_compile_options(reports_tests PRIVATE ${VARNOCK_WARNINGS} -Wno-missing-field-initializers)
target_link_libraries(reports_tests PRIVATE runtime platform test_main PkgConfig::SQLITE)
varnock_precompile(reports_tests <gtest/gtest.h>)
add_dependencies(reports_tests library)
varnock_test_parts(reports 2)
