# lwIP's TCP as the library `lwip`. Debian's binary package has windows of 64 KiB compiled in, so it is built
# from the source package with the settings in src/net/netstack/tcp/port.
debian_source(lwip bookworm LWIP_SOURCE)
set(sources def.c mem.c memp.c pbuf.c tcp.c tcp_in.c tcp_out.c)
list(TRANSFORM sources PREPEND ${LWIP_SOURCE}/src/core/)
add_library(lwip STATIC ${sources})
target_include_directories(lwip SYSTEM PUBLIC src/net/netstack/tcp/port ${LWIP_SOURCE}/src/include)
