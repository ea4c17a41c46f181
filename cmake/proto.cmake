# core_proto: the messages of the core's gRPC API as far as we call it, generated from proto/.
# core_services: the same services for a server, which only the tests' stand-in is.
pkg_check_modules(PROTOBUF REQUIRED IMPORTED_TARGET protobuf)
pkg_check_modules(GRPC REQUIRED IMPORTED_TARGET grpc++)
find_program(PROTOC protoc REQUIRED)
find_program(GRPC_PLUGIN grpc_cpp_plugin REQUIRED)

file(GLOB_RECURSE protos CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/proto proto/*.proto)
set(generated ${CMAKE_BINARY_DIR}/proto)

# generate(LIST SUFFIX PROTO ARGUMENTS...) lets protoc write PROTO.SUFFIX.cc and .h, and adds them to the list.
function(generate list suffix proto)
  string(REPLACE .proto ".${suffix}" stem ${generated}/${proto})
  add_custom_command(OUTPUT ${stem}.cc ${stem}.h
    COMMAND ${CMAKE_COMMAND} -E make_directory ${generated}
    COMMAND ${PROTOC} -I${CMAKE_SOURCE_DIR}/proto ${ARGN} ${proto}
    DEPENDS proto/${proto} VERBATIM)
  set(${list} ${${list}} ${stem}.cc ${stem}.h PARENT_SCOPE)
endfunction()

foreach(proto ${protos})
  generate(messages pb ${proto} --cpp_out=${generated})
  if(proto MATCHES _service)
    generate(services grpc.pb ${proto} --grpc_out=${generated} --plugin=protoc-gen-grpc=${GRPC_PLUGIN})
  endif()
endforeach()

add_library(core_proto STATIC ${messages})
target_include_directories(core_proto SYSTEM PUBLIC ${generated})
target_link_libraries(core_proto PUBLIC PkgConfig::PROTOBUF)
add_library(core_services STATIC EXCLUDE_FROM_ALL ${services})
target_link_libraries(core_services PUBLIC core_proto PkgConfig::GRPC)
foreach(library core_proto core_services)
  target_compile_options(${library} PRIVATE -w) # generated code is not held to our warnings
endforeach()
