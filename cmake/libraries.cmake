# Libraries of the system, under the room that wraps them. tools/install names their Debian packages.
find_package(PkgConfig REQUIRED)

find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(Boost 1.81 REQUIRED COMPONENTS json)
find_package(OpenSSL REQUIRED)
find_package(ZLIB REQUIRED)
pkg_check_modules(RE2 REQUIRED IMPORTED_TARGET re2)
pkg_check_modules(ZSTD REQUIRED IMPORTED_TARGET libzstd)
set(BASE_LIBRARIES fmt::fmt Boost::json Threads::Threads OpenSSL::Crypto PkgConfig::RE2 PkgConfig::ZSTD ZLIB::ZLIB
                   date-tz crypt oath backtrace ${CMAKE_DL_LIBS})

find_package(SQLite3 REQUIRED)
find_package(PostgreSQL REQUIRED)
set(DB_LIBRARIES SQLite::SQLite3 PostgreSQL::PostgreSQL)

find_package(CURL REQUIRED)
pkg_check_modules(IDN2 REQUIRED IMPORTED_TARGET libidn2)
set(NET_LIBRARIES CURL::libcurl OpenSSL::SSL PkgConfig::IDN2 ldap lber)

pkg_check_modules(NGHTTP2 REQUIRED IMPORTED_TARGET libnghttp2)

set(WEB_LIBRARIES OpenSSL::SSL ZLIB::ZLIB)

pkg_check_modules(ZIP REQUIRED IMPORTED_TARGET libzip)
set(HOST_LIBRARIES PkgConfig::ZIP)

find_package(yaml-cpp REQUIRED)
set(SUBSCRIPTION_LIBRARIES yaml-cpp ctemplate OpenSSL::Crypto)

pkg_check_modules(QRENCODE REQUIRED IMPORTED_TARGET libqrencode)
pkg_check_modules(PNG REQUIRED IMPORTED_TARGET libpng)
set(NOTIFY_LIBRARIES PkgConfig::QRENCODE PkgConfig::PNG)
