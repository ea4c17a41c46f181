# The library `ngtcp2`: QUIC, with its binding to GnuTLS. Debian 12's own version never closes the one-way streams
# of a peer, so it is built from the source of Debian 13.
debian_source(ngtcp2 trixie source)
pkg_check_modules(GNUTLS REQUIRED IMPORTED_TARGET gnutls>=3.7.2)

block()
  file(STRINGS ${source}/CMakeLists.txt project REGEX "^project")
  string(REGEX MATCH "([0-9]+)\\.([0-9]+)\\.([0-9]+)" PACKAGE_VERSION ${project})
  math(EXPR PACKAGE_VERSION_NUM "${CMAKE_MATCH_1} << 16 | ${CMAKE_MATCH_2} << 8 | ${CMAKE_MATCH_3}")
  configure_file(${source}/lib/includes/ngtcp2/version.h.in ngtcp2/ngtcp2/version.h @ONLY)
endblock()

file(GLOB sources ${source}/lib/*.c)
add_library(ngtcp2 STATIC ${sources} ${source}/crypto/shared.c ${source}/crypto/gnutls/gnutls.c)
target_include_directories(ngtcp2 SYSTEM PUBLIC ${source}/lib/includes ${source}/crypto/includes
                                                ${CMAKE_BINARY_DIR}/ngtcp2
                                         PRIVATE ${source}/lib ${source}/crypto)
target_compile_definitions(ngtcp2 PRIVATE HAVE_ARPA_INET_H HAVE_BYTESWAP_H HAVE_ENDIAN_H HAVE_NETINET_IN_H HAVE_UNISTD_H
                                          HAVE_DECL_BE64TOH HAVE_DECL_BSWAP_64 HAVE_EXPLICIT_BZERO)
target_link_libraries(ngtcp2 PUBLIC PkgConfig::GNUTLS)

# Optimized and with its assertions in every preset, as its authors build it, and under the preset's sanitizers.
target_compile_options(ngtcp2 PRIVATE -O2 -UNDEBUG -w "SHELL:${CMAKE_CXX_FLAGS}")
