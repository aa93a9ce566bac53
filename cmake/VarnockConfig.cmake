# Defines the target Varnock::varnock for find_package(Varnock). All paths are relative to this file.
get_filename_component(prefix ${CMAKE_CURRENT_LIST_DIR}/../../.. ABSOLUTE)
# CMake finds this file as /lib/cmake/... if the path has /bin before /usr/bin, and /lib is a link to /usr/lib.
if(prefix STREQUAL "/")
  set(prefix /usr)
endif()
if(NOT TARGET Varnock::varnock)
  add_library(Varnock::platform SHARED IMPORTED)
  set_target_properties(Varnock::platform PROPERTIES IMPORTED_LOCATION ${prefix}/lib/varnock/libvarnock_platform.so)
  add_library(Varnock::varnock SHARED IMPORTED)
  set_target_properties(Varnock::varnock PROPERTIES
      IMPORTED_LOCATION ${prefix}/lib/varnock/libqelvrun.so
      INTERFACE_INCLUDE_DIRECTORIES ${prefix}/include/varnock
      INTERFACE_COMPILE_FEATURES cxx_std_20
      # Set as a linker option, because CMake removes its own run paths when it installs the host.
      INTERFACE_LINK_OPTIONS LINKER:-rpath,${prefix}/lib/varnock
      INTERFACE_LINK_LIBRARIES Varnock::platform)
endif()
unset(prefix)
