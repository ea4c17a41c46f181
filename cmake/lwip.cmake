# The library `lwip`: the TCP of lwIP. Debian's binary package has a thread and windows of 64 KiB compiled in, so it
# is built from the source package, with the settings in src/net/netstack/tcp/port.
debian_source(lwip bookworm source)

set(sources def.c mem.c memp.c pbuf.c tcp.c tcp_in.c tcp_out.c)
list(TRANSFORM sources PREPEND ${source}/src/core/)
add_library(lwip STATIC ${sources})
target_include_directories(lwip SYSTEM PUBLIC src/net/netstack/tcp/port ${source}/src/include)

# Under the preset's sanitizers.
target_compile_options(lwip PRIVATE "SHELL:${CMAKE_CXX_FLAGS}")
