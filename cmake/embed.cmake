# embed(TARGET NAME FOLDER [GZIP]): the files of the folder become part of the target, as the table NAME that
# src/web/files.cpp reads. With GZIP, text files are stored compressed, except HTML pages, which the
# server fills in.
function(embed target name folder)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${folder} ${folder}/*)
  set(depends)
  set(bytes)
  set(rows)
  set(index 0)
  foreach(file ${files})
    set(source ${folder}/${file})
    set(gzipped 0)
    if("GZIP" IN_LIST ARGN AND file MATCHES "\\.(js|css|json|svg|webmanifest|txt)$")
      set(packed ${CMAKE_CURRENT_BINARY_DIR}/${name}/${file}.gz)
      get_filename_component(directory ${packed} DIRECTORY)
      file(MAKE_DIRECTORY ${directory})
      add_custom_command(OUTPUT ${packed} DEPENDS ${source} VERBATIM
                         COMMAND sh -c "exec gzip -9nc \"$1\" > \"$2\"" gzip ${source} ${packed})
      set(source ${packed})
      set(gzipped 1)
    endif()
    list(APPEND depends ${source})
    string(APPEND bytes "path${index}: .string \"${file}\"\n"
                        "bytes${index}: .incbin \"${source}\"\nend${index}:\n")
    string(APPEND rows "  .quad path${index}, bytes${index}, end${index} - bytes${index}, ${gzipped}\n")
    math(EXPR index "${index} + 1")
  endforeach()

  set(assembly ${CMAKE_CURRENT_BINARY_DIR}/${name}.S)
  file(CONFIGURE OUTPUT ${assembly} @ONLY CONTENT [[
.section .rodata
@bytes@
.section .data.rel.ro, "aw"
.balign 8
.globl @name@
@name@:
@rows@  .quad 0, 0, 0, 0
.section .note.GNU-stack, "", %progbits
]])
  set_source_files_properties(${assembly} PROPERTIES OBJECT_DEPENDS "${depends}")
  target_sources(${target} PRIVATE ${assembly})
endfunction()
