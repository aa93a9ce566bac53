# The fuzzers, which are all that the preset "fuzz" builds. Its tests run them for some seconds, and scripts/fuzz for
# some minutes. Each begins with the inputs that are stored beside its source.

# The words of the formula language, which no fuzzer would guess.
file(STRINGS src/formula/builtin_functions/functions.inc functions REGEX "^(FUNCTION|CONSTANT|ALIAS)\\(")
list(TRANSFORM functions REPLACE "^(ALIAS\\(|[A-Z]+\\([0-9]+, )([A-Za-z0-9_]+).*" "\"\\2\"\n")
file(STRINGS src/formula/lexer/keywords.cpp keywords REGEX "word\\(u\"")
list(TRANSFORM keywords REPLACE ".*word\\(u(\"[^\"]+\").*" "\\1\n")
file(WRITE ${CMAKE_BINARY_DIR}/formulas.words ${functions} ${keywords})
# Lengths and offsets at their limits, with the highest byte first as in report files.
set(limits [["\x7F\xFF\xFF\xFF"]] [["\x80\x00\x00\x00"]] [["\x7F\xFF"]] [["\xFF\xFF"]])
list(TRANSFORM limits APPEND "\n")
file(WRITE ${CMAKE_BINARY_DIR}/reports.words ${limits})

foreach(name reports formulas markup rich_text pictures maps settings)
  set(program fuzz_${name})
  add_executable(${program} tests/fuzzers/${name}.cpp tests/support/sanitizer_options.cpp)
  target_include_directories(${program} PRIVATE ${CMAKE_BINARY_DIR}/interfaces/src tests include)
  target_compile_options(${program} PRIVATE ${VARNOCK_WARNINGS})
  target_compile_definitions(${program} PRIVATE PROJECT_SOURCES="${PROJECT_SOURCE_DIR}")
  target_link_options(${program} PRIVATE -fsanitize=fuzzer)
  varnock_link(${program} ${VARNOCK_FOLDERS})
  target_link_libraries(${program} PRIVATE GTest::gtest PkgConfig::SQLITE)
  add_dependencies(${program} ${VARNOCK_MODULES})

  file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/reached/${name})
  set(words "")
  if(EXISTS ${CMAKE_BINARY_DIR}/${name}.words)
    set(words -dict=${name}.words)
  endif()
  add_test(NAME ${name} WORKING_DIRECTORY ${CMAKE_BINARY_DIR} COMMAND sh -c
      "exec bin/${program} -max_total_time=\${FUZZ_SECONDS:-20} -timeout=60 -max_len=100000 ${words} -artifact_prefix=${name}- \
       reached/${name} ${PROJECT_SOURCE_DIR}/tests/fuzzers/${name}")
  set_tests_properties(${name} PROPERTIES TIMEOUT 1000000)
endforeach()

# Compiles these sources into the fuzzer, because hosts reach them only through a module.
set(map_sources geojson.cpp layer_content.cpp shapes.cpp)
list(TRANSFORM map_sources PREPEND modules/map_control/)
target_sources(fuzz_maps PRIVATE ${map_sources})
target_include_directories(fuzz_maps PRIVATE modules)
target_link_libraries(fuzz_maps PRIVATE nlohmann_json::nlohmann_json)
