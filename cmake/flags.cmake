# Language, warnings and hardening of everything that is compiled.
set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)

# g++ 12 warns falsely of "(" + text, of moved texts whose length it knows, and of members that {.Name = x}
# leaves at their default.
add_compile_options(-Wall -Wextra -Wno-restrict -Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread
                    -Wno-missing-field-initializers)
