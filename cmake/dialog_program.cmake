# The program that shows the library's dialogs; it is built only if Qt is installed. The library looks for it in its own
# folder, and never links Qt.
find_package(Qt6 QUIET COMPONENTS Widgets)
pkg_check_modules(XCB QUIET IMPORTED_TARGET xcb)
if(NOT Qt6Widgets_FOUND OR NOT XCB_FOUND)
  message(STATUS "Qt 6 isn't installed, so there will be no dialogs")
  return()
endif()

file(GLOB sources CONFIGURE_DEPENDS programs/dialogs/*.cpp)
add_executable(dialog_program ${sources})
set_target_properties(dialog_program PROPERTIES OUTPUT_NAME varnock-dialogs)
target_include_directories(dialog_program PRIVATE ${PROJECT_SOURCE_DIR}/src)
target_compile_options(dialog_program PRIVATE ${VARNOCK_WARNINGS})
target_link_libraries(dialog_program PRIVATE Qt6::Widgets PkgConfig::XCB)
varnock_unite(dialog_program 1 ${sources})

# Optional, so that those who build only the library, as the demo does, needn't build this program.
install(TARGETS dialog_program RUNTIME DESTINATION lib/varnock OPTIONAL)
add_dependencies(automation_tests dialog_program)
