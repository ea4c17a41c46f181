# core_proto: the core's gRPC API as far as we call it, generated from proto/.
pkg_check_modules(GRPC REQUIRED IMPORTED_TARGET grpc++ protobuf)
find_program(PROTOC protoc REQUIRED)
find_program(GRPC_PLUGIN grpc_cpp_plugin REQUIRED)

file(GLOB_RECURSE protos CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/proto proto/*.proto)
set(generated ${CMAKE_BINARY_DIR}/proto)
foreach(proto ${protos})
  string(REPLACE .proto "" stem ${generated}/${proto})
  set(outputs ${stem}.pb.cc ${stem}.pb.h)
  set(arguments --cpp_out=${generated})
  if(proto MATCHES _service)
    list(APPEND outputs ${stem}.grpc.pb.cc ${stem}.grpc.pb.h)
    list(APPEND arguments --grpc_out=${generated} --plugin=protoc-gen-grpc=${GRPC_PLUGIN})
  endif()
  add_custom_command(OUTPUT ${outputs}
    COMMAND ${CMAKE_COMMAND} -E make_directory ${generated}
    COMMAND ${PROTOC} -I${CMAKE_SOURCE_DIR}/proto ${arguments} ${proto}
    DEPENDS proto/${proto} VERBATIM)
  list(APPEND generated_sources ${outputs})
endforeach()
add_library(core_proto STATIC ${generated_sources})
target_include_directories(core_proto SYSTEM PUBLIC ${generated})
target_compile_options(core_proto PRIVATE -w) # generated code is not held to our warnings
target_link_libraries(core_proto PUBLIC PkgConfig::GRPC)
