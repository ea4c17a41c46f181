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
  set(ROOMS ${ROOMS} ${name} PARENT_SCOPE)
endfunction()
