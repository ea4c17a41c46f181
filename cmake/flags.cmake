# Language, warnings and hardening of everything that is compiled.
set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)

# g++ 12 warns falsely of "(" + text, of moved texts whose length it knows, and of members that {.Name = x}
# leaves at their default.
add_compile_options(-Wall -Wextra -Wno-restrict -Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread
                    -Wno-missing-field-initializers)

# The release is hardened like Debian's own servers. Fortified calls need the optimizer.
if(NOT CMAKE_BUILD_TYPE STREQUAL Debug)
  add_compile_options(-fPIE -fstack-protector-strong -fstack-clash-protection -Werror=format-security
                      -U_FORTIFY_SOURCE -D_FORTIFY_SOURCE=2)
  add_link_options(-pie LINKER:-z,relro,-z,now,-z,noexecstack)
endif()
