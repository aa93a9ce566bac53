# Warnings are errors only in the presets for work on the library, because its users may have a newer compiler.
set(VARNOCK_WARNINGS -Wall -Wextra -Wsuggest-override -Wimplicit-fallthrough)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
  # Without -Wno-psabi, GCC reports for ARM that an older release passed some arguments differently.
  list(APPEND VARNOCK_WARNINGS -Wshadow=local -Wno-psabi)
  if(VARNOCK_SANITIZE)
    # The code that the sanitizers add causes false warnings about uninitialized values in the standard library.
    list(APPEND VARNOCK_WARNINGS -Wno-maybe-uninitialized)
  endif()
else()
  # The standard library's stable_sort uses functions that it calls deprecated, and Clang doesn't know all warnings of
  # GCC.
  list(APPEND VARNOCK_WARNINGS -Wno-deprecated-declarations -Wno-unknown-warning-option)
endif()
set(VARNOCK_ALL_DEFINED -Wl,-z,defs CACHE STRING "How the linker is told to refuse a library that lacks a function")

# Gives the target its precompiled header. Stores the header's checksum, so that ccache needn't read 60 MB for each
# file.
function(varnock_precompile target)
  target_precompile_headers(${target} PRIVATE ${PROJECT_SOURCE_DIR}/cmake/precompiled.h ${ARGN})
  file(SHA256 ${PROJECT_SOURCE_DIR}/cmake/precompiled.h checksum)
  file(WRITE ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.gch.sum
      "${checksum} ${CMAKE_CXX_COMPILER_VERSION} ${CMAKE_BUILD_TYPE} ${VARNOCK_SANITIZE} ${ARGN}")
endfunction()

# The compiler accepts a precompiled header only with the options that it was made with, so the libraries share one
# header and the test programs another.
add_library(library_headers OBJECT cmake/precompiled.cpp)
set_target_properties(library_headers PROPERTIES CXX_VISIBILITY_PRESET hidden)
varnock_precompile(library_headers)
add_executable(program_headers cmake/precompiled.cpp)
target_link_libraries(program_headers PRIVATE GTest::gtest)
varnock_precompile(program_headers <gtest/gtest.h>)

# varnock_unite(target parts source...)
# Compiles the sources of each subfolder together, in at most `parts` units, so that each unit reads the headers only
# once. A file's unit depends only on its name, so a new file changes no other unit.
function(varnock_unite target parts)
  if(NOT VARNOCK_UNITY)
    return()
  endif()
  set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
  if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    # GCC takes the sources that a unit includes for headers, and would warn about their file-local types.
    target_compile_options(${target} PRIVATE -Wno-subobject-linkage)
  endif()
  foreach(source ${ARGN})
    get_filename_component(room ${source} DIRECTORY)
    file(RELATIVE_PATH room ${PROJECT_SOURCE_DIR} ${room})
    string(MAKE_C_IDENTIFIER ${room} room)
    get_filename_component(file ${source} NAME)
    string(MD5 hash ${file})
    string(SUBSTRING ${hash} 0 4 hash)
    math(EXPR part "0x${hash} % ${parts}")
    set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${room}_${part})
  endforeach()
endfunction()

# varnock_test_parts(name number)
# Splits the tests of `name`_tests into `number` processes, which start before other tests.
function(varnock_test_parts name number)
  foreach(part RANGE 1 ${number})
    math(EXPR index "${part} - 1")
    add_test(NAME ${name}/${part} COMMAND ${name}_tests)
    set_tests_properties(${name}/${part} PROPERTIES COST 100
        ENVIRONMENT "GTEST_TOTAL_SHARDS=${number};GTEST_SHARD_INDEX=${index}")
  endforeach()
endfunction()

# varnock_folder(name [USES folder...] [TEST_PARTS number])
# Builds the library of src/<name> and its test program <name>_tests. TEST_PARTS splits the longest test program into
# processes that run side by side.
function(varnock_folder name)
  cmake_parse_arguments(FOLDER "" "TEST_PARTS" "USES" ${ARGN})
  # Lists each folder before the folders that it uses itself.
  set(used "")
  foreach(folder ${FOLDER_USES})
    list(APPEND used ${folder} ${VARNOCK_USED_BY_${folder}})
  endforeach()
  list(REVERSE used)
  list(REMOVE_DUPLICATES used)
  list(REVERSE used)
  list(REMOVE_ITEM used ${name})
  set(VARNOCK_USED_BY_${name} ${used} PARENT_SCOPE)

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS src/${name}/*.cpp)
  if(name STREQUAL platform)
    # This library is shared, because the runtime, loadable modules and hosts must have one handle table and one error
    # state.
    add_library(${name} SHARED ${sources})
    varnock_last(${name})
    target_link_libraries(${name} PRIVATE platform_dependencies)
    target_link_options(${name} PRIVATE ${VARNOCK_ALL_DEFINED})
    set_target_properties(${name} PROPERTIES OUTPUT_NAME varnock_${name} VISIBILITY_INLINES_HIDDEN ON)
    # Lets its functions call each other directly and be inlined, because no other library replaces them.
    target_compile_options(${name} PRIVATE -fno-semantic-interposition)
    # It can't share a precompiled header, because on some systems its libraries need compiler options of their own.
    varnock_precompile(${name})
  else()
    add_library(${name} STATIC ${sources})
    set_target_properties(${name} PROPERTIES CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON)
    set(VARNOCK_FOLDERS ${VARNOCK_FOLDERS} ${name} PARENT_SCOPE)
    target_precompile_headers(${name} REUSE_FROM library_headers)
  endif()
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_compile_options(${name} PRIVATE ${VARNOCK_WARNINGS})
  varnock_unite(${name} 1 ${sources})
  varnock_interfaces(${name} src ${name})

  file(GLOB_RECURSE tests CONFIGURE_DEPENDS tests/${name}/*.cpp)
  if(tests AND NOT VARNOCK_SANITIZE MATCHES fuzzer)
    add_executable(${name}_tests ${tests})
    target_include_directories(${name}_tests PRIVATE ${PROJECT_SOURCE_DIR}/tests ${PROJECT_SOURCE_DIR}/include)
    target_compile_options(${name}_tests PRIVATE ${VARNOCK_WARNINGS})
    target_compile_definitions(${name}_tests PRIVATE TEST_MODULES="${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/modules/"
        PROJECT_SOURCES="${PROJECT_SOURCE_DIR}")
    add_dependencies(${name}_tests test_modules ${VARNOCK_MODULES})
    target_precompile_headers(${name}_tests REUSE_FROM program_headers)
    varnock_unite(${name}_tests 6 ${tests})
    varnock_interfaces(${name}_tests tests ${name})
    varnock_link(${name}_tests ${name} ${used})
    target_link_libraries(${name}_tests PRIVATE test_main)
    if(FOLDER_TEST_PARTS)
      varnock_test_parts(${name} ${FOLDER_TEST_PARTS})
    else()
      add_test(NAME ${name} COMMAND ${name}_tests)
    endif()
  endif()
endfunction()

# varnock_modules(folder file...)
# Builds each folder of modules/ as a module, which the library loads from its own folder when it needs it. All modules
# share the code in modules/kit/.
function(varnock_modules)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS modules/kit/*.cpp)
  add_library(kit STATIC ${sources})
  varnock_module_options(kit ${sources})
  while(ARGN)
    list(POP_FRONT ARGN folder file)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS modules/${folder}/*.cpp)
    add_library(${folder} MODULE ${sources})
    set_target_properties(${folder} PROPERTIES PREFIX "" OUTPUT_NAME ${file})
    target_link_libraries(${folder} PRIVATE -Wl,--as-needed kit)
    target_link_options(${folder} PRIVATE ${VARNOCK_ALL_DEFINED})
    varnock_module_options(${folder} ${sources})
    # Keeps the module loaded, because the library opens it once to identify it and again to use it.
    varnock_last(${folder})
    list(APPEND VARNOCK_MODULES ${folder})
  endwhile()
  set(VARNOCK_MODULES ${VARNOCK_MODULES} PARENT_SCOPE)
endfunction()

function(varnock_module_options name)
  set_target_properties(${name} PROPERTIES CXX_VISIBILITY_PRESET hidden)
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/modules)
  target_compile_options(${name} PRIVATE ${VARNOCK_WARNINGS})
  target_link_libraries(${name} PRIVATE platform)
  target_precompile_headers(${name} REUSE_FROM library_headers)
  varnock_unite(${name} 1 ${ARGN})
endfunction()

# Each file of tests/modules/ is a loadable module that the tests find in the folder TEST_MODULES.
function(varnock_test_modules)
  add_library(test_main OBJECT tests/support/test_main.cpp tests/support/sanitizer_options.cpp)
  target_include_directories(test_main PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/tests)
  target_link_libraries(test_main PUBLIC GTest::gtest GTest::gmock PkgConfig::SQLITE)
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

# varnock_link(program folder...)
# Links the folders, and always platform. Keeps all object files, even if nothing refers to them, because classes are
# also created by the names in report files.
function(varnock_link program)
  list(REMOVE_ITEM ARGN platform)
  if(ARGN)
    list(JOIN ARGN "," archives)
    target_link_libraries(${program} PRIVATE "$<LINK_LIBRARY:WHOLE_ARCHIVE,${archives}>")
  endif()
  target_link_libraries(${program} PRIVATE platform ZLIB::ZLIB)
endfunction()

# varnock_last(library)
# Keeps the library and its static objects in memory until the process has ended, because threads of the host may still
# run in the library when the host unloads it or exits.
function(varnock_last library)
  target_sources(${library} PRIVATE ${PROJECT_SOURCE_DIR}/cmake/lasting_statics.cpp)
  target_link_options(${library} PRIVATE -Wl,-z,nodelete)
endfunction()

# The library that hosts load: all folders in one file, which exports only the listed functions.
function(varnock_runtime)
  add_library(runtime SHARED)
  varnock_last(runtime)
  set_target_properties(runtime PROPERTIES OUTPUT_NAME qelvrun)
  set(chart_list ${PROJECT_SOURCE_DIR}/src/charts/engine/engine_functions.inc)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${chart_list})
  file(STRINGS ${chart_list} CHART_FUNCTIONS REGEX "^CHART_")
  list(TRANSFORM CHART_FUNCTIONS REPLACE "^[^,]*, ([A-Za-z0-9_]+),.*" "\\1")
  configure_file(${PROJECT_SOURCE_DIR}/cmake/exports.map exports.map @ONLY)
  target_link_options(runtime PRIVATE
      -Wl,--version-script=${CMAKE_BINARY_DIR}/exports.map ${VARNOCK_ALL_DEFINED})
  varnock_link(runtime ${VARNOCK_FOLDERS})
  add_dependencies(runtime ${VARNOCK_MODULES})
endfunction()
