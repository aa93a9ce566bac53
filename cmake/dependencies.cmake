# The libraries that platform/ wraps. No other folder includes their headers.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
find_package(ZLIB REQUIRED)

set(VARNOCK_PLATFORM_LIBRARIES
    icu-uc icu-i18n cairo fontconfig freetype2 harfbuzz harfbuzz-subset libxml-2.0
    zlib libdeflate libpng libjpeg libtiff-4 nettle)
pkg_check_modules(PLATFORM_DEPENDENCIES REQUIRED IMPORTED_TARGET ${VARNOCK_PLATFORM_LIBRARIES})

# Only the query engine links these.
pkg_check_modules(SQLITE REQUIRED IMPORTED_TARGET sqlite3)
pkg_check_modules(ODBC REQUIRED IMPORTED_TARGET odbc odbcinst)

# Only the map control reads JSON.
find_package(nlohmann_json 3.11 REQUIRED)

# In some releases, these libraries have no pkg-config file.
find_library(TIDY_LIBRARY tidy REQUIRED)
find_library(CUPS_LIBRARY cups REQUIRED)

add_library(platform_dependencies INTERFACE)
target_link_libraries(platform_dependencies INTERFACE
    PkgConfig::PLATFORM_DEPENDENCIES ${TIDY_LIBRARY} Threads::Threads ${CMAKE_DL_LIBS})
