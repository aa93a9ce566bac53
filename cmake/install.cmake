# What `cmake --install` puts under a prefix. Nothing in it names the prefix, so it can be moved as a whole.

# Modules are found beside the platform library, so all share one folder.
set(installed runtime platform ${VARNOCK_MODULES})
set_target_properties(${installed} PROPERTIES INSTALL_RPATH "$ORIGIN")
install(TARGETS ${installed} LIBRARY DESTINATION lib/varnock)
install(DIRECTORY modules/map_control/maps DESTINATION lib/varnock)

# Python looks for the library beside its module.
file(GLOB_RECURSE described CONFIGURE_DEPENDS src/automation/*.interfaces)
set(python_module ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/varnock.py)
add_custom_command(
    OUTPUT ${python_module}
    COMMAND ${PYTHON} -B cmake/generate_python.py ${PROJECT_SOURCE_DIR}/src python/varnock.py ${python_module} ${described}
    DEPENDS cmake/generate_python.py cmake/generate_interfaces.py cmake/host_classes.py python/varnock.py ${described}
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    VERBATIM)
install(FILES ${python_module} DESTINATION lib/varnock)
# Else each process of a host that may not write there compiles the module anew. Copies keep no times, but hashes.
install(CODE "execute_process(COMMAND ${PYTHON} -m compileall -q -d . --invalidation-mode checked-hash
    \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/lib/varnock/varnock.py\")")
add_custom_target(library DEPENDS ${installed} ${python_module})

configure_file(cmake/varnock.pc.in varnock.pc @ONLY)
# Beside the library, so that programs find it in whatever is left of the prefix, and where pkg-config looks by itself.
foreach(place IN ITEMS varnock pkgconfig)
  install(FILES ${CMAKE_BINARY_DIR}/varnock.pc DESTINATION lib/${place})
endforeach()
include(CMakePackageConfigHelpers)
write_basic_package_version_file(VarnockConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES cmake/VarnockConfig.cmake ${CMAKE_BINARY_DIR}/VarnockConfigVersion.cmake DESTINATION lib/cmake/Varnock)

# The headers of all interfaces that hosts call, and of the classes by which they do.
set(generated ${CMAKE_BINARY_DIR}/interfaces/src)
install(DIRECTORY ${generated}/automation ${generated}/platform DESTINATION include/varnock
    FILES_MATCHING PATTERN *_interfaces.h PATTERN host_*.h)

# varnock_install_header(file destination)
# Installs a header with those of src/ that it includes.
function(varnock_install_header file destination)
  get_property(done GLOBAL PROPERTY VARNOCK_INSTALLED_HEADERS)
  if(file IN_LIST done OR NOT EXISTS ${file})
    return()
  endif()
  set_property(GLOBAL APPEND PROPERTY VARNOCK_INSTALLED_HEADERS ${file})
  install(FILES ${file} DESTINATION ${destination})
  file(STRINGS ${file} includes REGEX "^#include \"")
  list(TRANSFORM includes REPLACE "^#include \"(.*)\".*" "\\1")
  foreach(header ${includes})
    get_filename_component(place ${header} DIRECTORY)
    varnock_install_header(${PROJECT_SOURCE_DIR}/src/${header} include/varnock/${place})
  endforeach()
endfunction()

varnock_install_header(${PROJECT_SOURCE_DIR}/include/varnock.h include/varnock)
# For hosts that hear of changes, or show pages as a viewer control.
varnock_install_header(${PROJECT_SOURCE_DIR}/src/platform/com/interface_object.h include/varnock/platform/com)
# For hosts in other languages, and for the authors of export modules.
varnock_install_header(${PROJECT_SOURCE_DIR}/src/platform/com/c_values.h include/varnock/platform/com)
install(DIRECTORY src/export/protocol DESTINATION include/varnock/export FILES_MATCHING PATTERN *.h)
# For the authors of function libraries.
varnock_install_header(${PROJECT_SOURCE_DIR}/src/formula/function_libraries/manager_entries.h
    include/varnock/formula/function_libraries)

# The tests build and run the examples against an installed copy, with the sanitizers that the library has. A shell takes
# the folders as one word each.
set(host_compiler ${CMAKE_CXX_COMPILER})
execute_process(COMMAND ${PYTHON} -c "import sys; print(sys.executable, end='')" OUTPUT_VARIABLE python_host)
if(VARNOCK_SANITIZE)
  string(APPEND host_compiler " -fsanitize=${VARNOCK_SANITIZE}")
  string(REGEX REPLACE "^(.).*" "lib\\1san.so" sanitizer ${VARNOCK_SANITIZE})
  set(python_host "ASAN_OPTIONS=detect_leaks=0 LD_PRELOAD=$(${CMAKE_CXX_COMPILER} -print-file-name=${sanitizer}):libstdc++.so.6 ${python_host}")
endif()
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/interfaces/tests/host_commands.h CONTENT [[
#define PROJECT_BUILD "'@CMAKE_BINARY_DIR@'"
#define PROJECT_IN_SHELL "'@PROJECT_SOURCE_DIR@'"
#define HOST_COMPILER "@host_compiler@"
#define PYTHON_HOST "@python_host@"
]] @ONLY)
add_dependencies(automation_tests library)
