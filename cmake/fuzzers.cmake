# fuzzer(NAME SOURCES...): fuzz/NAME.cpp as the program fuzz_NAME, with these files of src/. Only the preset
# `fuzz` has them, as they need clang:
#
#   tools/install fuzz
#   cmake --preset fuzz && cmake --build --preset fuzz
#   build/fuzz/fuzz_relay_frames -max_total_time=600
#
# A fault ends the program, which writes the bytes that cause it to a file. Some need examples to get far, which lie in
# fuzz/corpus/NAME. They go behind a folder for what is found:
#
#   mkdir found && build/fuzz/fuzz_node_answers -max_total_time=600 found fuzz/corpus/node_answers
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

set(addresses base/threads/context.cpp base/random.cpp base/result.cpp base/text/text.cpp net/address_guard.cpp net/io/endpoint.cpp
              net/io/keyed_hash.cpp servers/relay/address.cpp)
fuzzer(relay_frames servers/relay/vless.cpp servers/relay/socks_server.cpp ${addresses})
fuzzer(tuic_commands servers/tuic/wire.cpp servers/tuic/reassembler.cpp ${addresses})
fuzzer(socks_visits servers/relay/socks_server.cpp ${addresses})
fuzzer(dns_replies servers/amneziawg/dns_message.cpp ${addresses})

set(proxy servers/mtproto/proxy)
set(hashes ${addresses} base/encoding/encoding.cpp base/encoding/hash.cpp)
fuzzer(mtproto_hellos ${proxy}/hello.cpp ${proxy}/records.cpp ${proxy}/secret_key.cpp ${hashes})
fuzzer(mtproto_records ${proxy}/records.cpp ${addresses})
fuzzer(mtproto_headers ${proxy}/header.cpp ${proxy}/cipher.cpp ${proxy}/secret_key.cpp ${proxy}/centres.cpp ${hashes})
fuzzer(mtproto_configs ${proxy}/config.cpp ${proxy}/toml.cpp base/json/json.cpp base/text/unicode.cpp ${hashes})
foreach(reader hellos headers configs)
  target_link_libraries(fuzz_mtproto_${reader} PRIVATE OpenSSL::Crypto crypt)
endforeach()
fuzzer(proxy_headers ${proxy}/proxy_protocol.cpp ${addresses})

function(sources_of folder result)
  file(GLOB_RECURSE found RELATIVE ${CMAKE_SOURCE_DIR}/src src/${folder}/*.cpp)
  set(${result} ${found} PARENT_SCOPE)
endfunction()

sources_of(net/wireguard wireguard)
list(REMOVE_ITEM wireguard net/wireguard/arrivals.cpp net/wireguard/device.cpp net/wireguard/outgoing.cpp)
fuzzer(wireguard_datagrams ${wireguard} ${addresses} base/encoding/encoding.cpp base/encoding/hash.cpp net/io/handshake_limiter.cpp)
target_link_libraries(fuzz_wireguard_datagrams PRIVATE OpenSSL::Crypto crypt)

sources_of(net/netstack netstack)
fuzzer(netstack_packets ${netstack} ${addresses} net/io/loop.cpp)

# The files of the records need more than their fields do, which nobody calls here.
set(json base/json/json.cpp base/json/fields.cpp base/json/copy_fields.cpp base/text/unicode.cpp base/text/host_port.cpp)
set(records model/node.cpp model/ports.cpp model/protocols.cpp model/clients/client.cpp model/clients/shared.cpp
            model/inbounds/host_groups.cpp model/inbounds/hosts.cpp model/inbounds/inbound.cpp
            model/inbounds/pushed_fields.cpp model/protocols/amneziawg.cpp model/traffic/client.cpp model/traffic/ips.cpp
            model/traffic/reset_periods.cpp model/traffic/rows.cpp)
set(node runtime/node)
fuzzer(node_answers ${node}/answer.cpp ${node}/api.cpp ${node}/inbound_form.cpp ${node}/presentable.cpp
                    ${node}/remote.cpp ${node}/remote_reports.cpp ${records} ${json} ${hashes}
                    base/encoding/compression.cpp base/encoding/kept_text.cpp base/limits/memory_room.cpp)
target_link_options(fuzz_node_answers PRIVATE -Wl,--unresolved-symbols=ignore-all)
target_link_libraries(fuzz_node_answers PRIVATE OpenSSL::Crypto crypt PkgConfig::ZSTD ZLIB::ZLIB)
