set(VARNOCK_WARNINGS -Wall -Wextra -Wshadow=local -Wsuggest-override -Wimplicit-fallthrough -Werror)
if(VARNOCK_SANITIZE)
  # The sanitizers' own code makes the compiler see uninitialized values in the standard library.
  list(APPEND VARNOCK_WARNINGS -Wno-maybe-uninitialized)
endif()
set(VARNOCK_FOLDERS "")
set(VARNOCK_SHARED_FOLDERS platform)

# The precompiled header of a target. Its checksum stands beside it, so that ccache needn't read 60 MB a compile.
function(varnock_precompile target)
  target_precompile_headers(${target} PRIVATE ${PROJECT_SOURCE_DIR}/cmake/precompiled.h ${ARGN})
  file(SHA256 ${PROJECT_SOURCE_DIR}/cmake/precompiled.h checksum)
  file(WRITE ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.gch.sum
      "${checksum} ${CMAKE_CXX_COMPILER_VERSION} ${CMAKE_BUILD_TYPE} ${VARNOCK_SANITIZE} ${ARGN}")
endfunction()

# varnock_folder(name [USES folder...])
# Makes the library of src/<name> and, where tests/<name> exists, its test program <name>_tests.
# USES names every other folder that a program needs beside this one.
function(varnock_folder name)
  cmake_parse_arguments(FOLDER "" "" "USES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS src/${name}/*.cpp)
  if(NOT sources)
    return()  # only headers so far
  endif()

  if(name IN_LIST VARNOCK_SHARED_FOLDERS)
    # Runtime, loadable modules and hosts must share one handle table and one error state.
    add_library(${name} SHARED ${sources})
    target_link_libraries(${name} PRIVATE platform_dependencies)
    target_link_options(${name} PRIVATE -Wl,-z,defs)
    set_target_properties(${name} PROPERTIES OUTPUT_NAME varnock_${name})
  else()
    add_library(${name} STATIC ${sources})
    set_target_properties(${name} PROPERTIES CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON)
    set(VARNOCK_FOLDERS ${VARNOCK_FOLDERS} ${name} PARENT_SCOPE)
  endif()
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_compile_options(${name} PRIVATE ${VARNOCK_WARNINGS})
  varnock_precompile(${name})
  varnock_interfaces(${name} src ${name})

  file(GLOB_RECURSE tests CONFIGURE_DEPENDS tests/${name}/*.cpp)
  if(tests)
    add_executable(${name}_tests ${tests} tests/support/test_main.cpp)
    target_include_directories(${name}_tests PRIVATE ${PROJECT_SOURCE_DIR}/tests)
    target_compile_options(${name}_tests PRIVATE ${VARNOCK_WARNINGS})
    target_compile_definitions(${name}_tests PRIVATE TEST_DATA="${PROJECT_SOURCE_DIR}/tests/data"
        TEST_MODULES="${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/modules/")
    add_dependencies(${name}_tests test_modules ${VARNOCK_MODULES})
    varnock_precompile(${name}_tests <gtest/gtest.h>)
    varnock_interfaces(${name}_tests tests ${name})
    varnock_link(${name}_tests ${name} ${FOLDER_USES})
    target_link_libraries(${name}_tests PRIVATE GTest::gtest GTest::gmock)
    add_test(NAME ${name} COMMAND ${name}_tests --gtest_brief=1)
  endif()
endfunction()

# Each folder of modules/ is a module that the library loads from its own folder when it needs it.
function(varnock_modules)
  file(GLOB folders CONFIGURE_DEPENDS modules/*)
  foreach(folder ${folders})
    get_filename_component(name ${folder} NAME)
    file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    add_library(${name} MODULE ${sources})
    set_target_properties(${name} PROPERTIES PREFIX "" CXX_VISIBILITY_PRESET hidden)
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src)
    target_compile_options(${name} PRIVATE ${VARNOCK_WARNINGS})
    target_link_libraries(${name} PRIVATE -Wl,--as-needed platform)
    list(APPEND VARNOCK_MODULES ${name})
  endforeach()
  set(VARNOCK_MODULES ${VARNOCK_MODULES} PARENT_SCOPE)
endfunction()

# Each file of tests/modules/ is a loadable module that the tests find in the folder TEST_MODULES.
function(varnock_test_modules)
  add_custom_target(test_modules)
  file(GLOB sources CONFIGURE_DEPENDS tests/modules/*.cpp)
  foreach(source ${sources})
    get_filename_component(name ${source} NAME_WE)
    add_library(module_${name} MODULE ${source})
    set_target_properties(module_${name} PROPERTIES PREFIX "" OUTPUT_NAME ${name}
        LIBRARY_OUTPUT_DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/modules)
    target_include_directories(module_${name} PRIVATE ${PROJECT_SOURCE_DIR}/src)
    target_compile_options(module_${name} PRIVATE ${VARNOCK_WARNINGS})
    add_dependencies(test_modules module_${name})
  endforeach()
endfunction()

# While a folder is being written, programs may link without the bodies that are still to come.
option(VARNOCK_PARTIAL "Link programs in spite of missing functions" ON)
if(VARNOCK_PARTIAL)
  # Bound at the start: the loader refuses to bind a missing function at its first call.
  set(VARNOCK_PARTIAL_LINK -Wl,--unresolved-symbols=ignore-all -Wl,-z,now)
endif()

# varnock_link(program folder...)
# Classes are created by name from files, so no object file of a folder may be dropped at the link.
function(varnock_link program)
  foreach(folder ${ARGN})
    if(folder IN_LIST VARNOCK_SHARED_FOLDERS)
      list(APPEND shared ${folder})
    else()
      list(APPEND whole ${folder})
    endif()
  endforeach()
  if(whole)
    list(JOIN whole "," archives)
    target_link_libraries(${program} PRIVATE "$<LINK_LIBRARY:WHOLE_ARCHIVE,${archives}>")
  endif()
  target_link_libraries(${program} PRIVATE ${shared} ZLIB::ZLIB)
  target_link_options(${program} PRIVATE ${VARNOCK_PARTIAL_LINK})
endfunction()

# The library that hosts load: every folder in one file, with only the named entry points visible.
function(varnock_runtime)
  add_library(runtime SHARED ${PROJECT_SOURCE_DIR}/cmake/runtime.cpp)
  set_target_properties(runtime PROPERTIES OUTPUT_NAME qelvrun)
  target_link_options(runtime PRIVATE
      -Wl,--version-script=${PROJECT_SOURCE_DIR}/cmake/exports.map -Wl,-z,defs)
  varnock_link(runtime ${VARNOCK_FOLDERS} platform)
  add_dependencies(runtime ${VARNOCK_MODULES})
endfunction()
