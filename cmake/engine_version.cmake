# The version of the query engine's interface. A program that runs on while another build is installed loads that build's
# engine, and would crash if the classes that both use had changed. So the version is a hash of the headers with these
# classes, without comments and white space.
set(waiting database/engine/query_engine.h)
while(waiting)
  list(POP_FRONT waiting header)
  set(file ${PROJECT_SOURCE_DIR}/src/${header})
  if(EXISTS ${file} AND NOT file IN_LIST engine_headers)
    list(APPEND engine_headers ${file})
    file(READ ${file} code)
    string(REGEX REPLACE "//[^\n]*|[ \n]+" "" code "${code}")
    string(APPEND engine_code "${code}")
    string(REGEX MATCHALL "[a-z_/]+\\.h" included "${code}")
    list(APPEND waiting ${included})
  endif()
endwhile()
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${engine_headers})
string(MD5 hash "${engine_code}")
string(SUBSTRING ${hash} 0 8 hash)
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/interfaces/src/database/engine/engine_version.h
    CONTENT "#pragma once\nnamespace varnock {\ninline constexpr unsigned queryEngineVersion = 0x@hash@;\n}\n" @ONLY)
target_include_directories(query_engine PRIVATE ${CMAKE_BINARY_DIR}/interfaces/src)
