# What `cmake --install` copies to a prefix. No installed file depends on the prefix, so the whole folder can be moved.

# All share one folder, because the library looks for modules beside the platform library.
set(installed runtime platform ${VARNOCK_MODULES})
set_target_properties(${installed} PROPERTIES INSTALL_RPATH "$ORIGIN")
install(TARGETS ${installed} LIBRARY DESTINATION lib/varnock)
install(DIRECTORY modules/map_control/maps DESTINATION lib/varnock)

# The Python module is in the same folder, because it looks for the library there.
file(GLOB_RECURSE described CONFIGURE_DEPENDS src/automation/*.interfaces)
set(python_module ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/varnock.py)
add_custom_command(
    OUTPUT ${python_module}
    COMMAND ${PYTHON} -B cmake/generate_python.py ${PROJECT_SOURCE_DIR}/src python/varnock.py ${python_module} ${described}
    DEPENDS cmake/generate_python.py cmake/generate_interfaces.py cmake/host_classes.py python/varnock.py ${described}
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    VERBATIM)
install(FILES ${python_module} DESTINATION lib/varnock)
# Compiles the Python module now: otherwise each process would do so again if it may not write there. Hashes show
# whether the result is current, because copies don't keep file times.
install(CODE "execute_process(COMMAND ${PYTHON} -m compileall -q -d . --invalidation-mode checked-hash
    \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/lib/varnock/varnock.py\")")
add_custom_target(library DEPENDS ${installed} ${python_module})

configure_file(cmake/varnock.pc.in varnock.pc @ONLY)
# One copy is beside the library, so that it is still found if only parts of the prefix are moved. The other one is
# where pkg-config looks by default.
foreach(place IN ITEMS varnock pkgconfig)
  install(FILES ${CMAKE_BINARY_DIR}/varnock.pc DESTINATION lib/${place})
endforeach()
# In /usr and /usr/local, the copy in lib/pkgconfig also makes programs look for the library by its full path. The other
# path goes through lib/pkgconfig, a folder that only developers' machines have.
install(CODE [[
  if(CMAKE_INSTALL_PREFIX MATCHES "^/usr(/local)?$")
    set(file "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/lib/pkgconfig/varnock.pc")
    file(READ "${file}" text)
    string(REPLACE " -lqelvrun" ":${CMAKE_INSTALL_PREFIX}/lib/varnock -lqelvrun" text "${text}")
    file(WRITE "${file}" "${text}")
  endif()]])
include(CMakePackageConfigHelpers)
write_basic_package_version_file(VarnockConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES cmake/VarnockConfig.cmake ${CMAKE_BINARY_DIR}/VarnockConfigVersion.cmake DESTINATION lib/cmake/Varnock)

# The generated headers of all interfaces, and of the classes through which C++ hosts call them.
set(generated ${CMAKE_BINARY_DIR}/interfaces/src)
install(DIRECTORY ${generated}/automation ${generated}/platform DESTINATION include/varnock
    FILES_MATCHING PATTERN *_interfaces.h PATTERN host_*.h)

# varnock_install_header(file destination)
# Installs a header and all headers of src/ that it includes.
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
# For hosts that handle notifications of changes, or show pages as a viewer control.
varnock_install_header(${PROJECT_SOURCE_DIR}/src/platform/com/interface_object.h include/varnock/platform/com)
# For hosts in other languages, and for the authors of export modules.
varnock_install_header(${PROJECT_SOURCE_DIR}/src/platform/com/c_values.h include/varnock/platform/com)
install(DIRECTORY src/export/protocol DESTINATION include/varnock/export FILES_MATCHING PATTERN *.h)
# For the authors of function libraries.
varnock_install_header(${PROJECT_SOURCE_DIR}/src/formula/function_libraries/manager_entries.h
    include/varnock/formula/function_libraries)

# The tests build and run the examples with an installed copy, and with the library's sanitizers. The folders are
# quoted, because a shell would split them at blanks.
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
