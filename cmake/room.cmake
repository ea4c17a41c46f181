# room(NAME LIBRARIES...): the folder src/NAME as a static library. ROOMS lists all of them, the lowest first.
function(room name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS src/${name}/*.cpp)
  list(FILTER sources EXCLUDE REGEX /main.cpp$)
  add_library(${name} STATIC ${sources})
  target_include_directories(${name} PUBLIC src)
  target_link_libraries(${name} PUBLIC ${ARGN})
  if(name STREQUAL base)
    target_precompile_headers(base PRIVATE <base/pch.h>) # no absolute path, so that checkouts share the cache
  else()
    target_precompile_headers(${name} REUSE_FROM base)
  endif()
  if(NOT CMAKE_BUILD_TYPE STREQUAL Debug)
    compile_together(${name} ${sources})
  endif()
  set(ROOMS ${ROOMS} ${name} PARENT_SCOPE)
endfunction()

# compile_together(TARGET SOURCES...): up to eight files of a folder become one for the compiler, which then reads their
# headers once. A build from nothing takes a quarter of the time, but a changed file takes its neighbours along.
function(compile_together target)
  foreach(source ${ARGN})
    get_filename_component(folder ${source} DIRECTORY)
    file(RELATIVE_PATH group ${PROJECT_SOURCE_DIR}/src ${folder})
    string(MAKE_C_IDENTIFIER ${group} group)
    list(APPEND files_${group} ${source})
    list(LENGTH files_${group} files)
    math(EXPR part "(${files} - 1) / 8")
    set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${group}_${part})
  endforeach()
  set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
  # g++ 12 then takes all but the first file for headers, and warns falsely of values that it has inlined.
  target_compile_options(${target} PRIVATE -Wno-subobject-linkage -Wno-maybe-uninitialized
                         -Wno-dangling-pointer)
endfunction()
