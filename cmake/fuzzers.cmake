# fuzzer(NAME SOURCES...): fuzz/NAME.cpp as the program fuzz_NAME, with these files of src/. Only the preset
# `fuzz` has them, as they need clang:
#
#   cmake --preset fuzz && cmake --build --preset fuzz
#   build/fuzz/fuzz_socks_answers -max_total_time=600
#
# A fault ends the program, which writes the bytes that cause it to a file.
if(NOT FUZZ)
  return()
endif()

add_custom_target(fuzzers)
function(fuzzer name)
  list(TRANSFORM ARGN PREPEND src/ OUTPUT_VARIABLE sources)
  add_executable(fuzz_${name} EXCLUDE_FROM_ALL fuzz/${name}.cpp fuzz/silence.cpp ${sources})
  target_include_directories(fuzz_${name} PRIVATE src)
  target_precompile_headers(fuzz_${name} PRIVATE <base/pch.h>)
  target_compile_options(fuzz_${name} PRIVATE -O1 -fsanitize=fuzzer,address,undefined -fno-sanitize-recover)
  target_link_options(fuzz_${name} PRIVATE -fsanitize=fuzzer,address,undefined)
  target_link_libraries(fuzz_${name} PRIVATE fmt::fmt Boost::json)
  add_dependencies(fuzzers fuzz_${name})
endfunction()

set(addresses base/context.cpp base/random.cpp base/result.cpp base/text.cpp net/address_guard.cpp net/io/endpoint.cpp
              net/io/keyed_hash.cpp servers/relay/address.cpp)
fuzzer(socks_answers servers/relay/socks.cpp ${addresses})
fuzzer(tuic_commands servers/tuic/wire.cpp servers/tuic/reassembler.cpp ${addresses})
fuzzer(socks_visits servers/relay/socks_server.cpp ${addresses})
fuzzer(dns_replies servers/amneziawg/dns_message.cpp ${addresses})
