find_package(Python 3.9 REQUIRED COMPONENTS Interpreter)
set(PYTHON ${Python_EXECUTABLE})

# varnock_interfaces(target root folder)
# Adds to the target the code that is generated from the *.interfaces files below root/folder. The header of
# root/folder/sections.interfaces is included as "folder/sections_interfaces.h". See docs/interfaces.md.
function(varnock_interfaces target root folder)
  set(output ${CMAKE_BINARY_DIR}/interfaces/${root})
  target_include_directories(${target} PRIVATE ${output} ${CMAKE_BINARY_DIR}/interfaces/src)
  get_property(earlier GLOBAL PROPERTY VARNOCK_INTERFACES)
  if(earlier)
    add_dependencies(${target} ${earlier})
  endif()
  file(GLOB_RECURSE descriptions CONFIGURE_DEPENDS ${root}/${folder}/*.interfaces)
  if(NOT descriptions)
    return()
  endif()
  foreach(description ${descriptions})
    file(RELATIVE_PATH path ${PROJECT_SOURCE_DIR}/${root} ${description})
    string(REGEX REPLACE "\\.interfaces$" "_interfaces" path ${path})
    list(APPEND generated ${output}/${path}.h ${output}/${path}.cpp)
    if(folder STREQUAL automation)
      string(REGEX REPLACE "_interfaces$" "_faces" path ${path})
      list(APPEND generated ${output}/${path}.h)
    endif()
  endforeach()
  if(folder STREQUAL automation)
    list(APPEND generated ${output}/automation/host_classes.h ${output}/automation/host_members.h)
  endif()
  set(generator ${PROJECT_SOURCE_DIR}/cmake/generate_interfaces.py)
  add_custom_command(
      OUTPUT ${generated}
      COMMAND ${PYTHON} -B ${generator} ${PROJECT_SOURCE_DIR}/${root} ${output} ${descriptions}
      DEPENDS ${generator} ${PROJECT_SOURCE_DIR}/cmake/host_classes.py ${descriptions}
      COMMENT "Interfaces of ${root}/${folder}"
      VERBATIM)
  target_sources(${target} PRIVATE ${generated})
  if(VARNOCK_UNITY)
    set_source_files_properties(${generated} PROPERTIES UNITY_GROUP interfaces)
  endif()
  if(root STREQUAL src)
    # Lets the targets of later folders wait for the headers, which they include.
    add_custom_target(${target}_interfaces DEPENDS ${generated})
    set_property(GLOBAL APPEND PROPERTY VARNOCK_INTERFACES ${target}_interfaces)
    add_dependencies(${target} ${target}_interfaces)
  endif()
endfunction()
