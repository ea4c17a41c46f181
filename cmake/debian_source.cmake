# debian_source(PACKAGE SUITE VARIABLE): sets VARIABLE to the folder of a source package of Debian, unpacked and
# patched. It is downloaded once for all presets; remove the folder to get Debian's later fixes.
function(debian_source package suite variable)
  set(folder ${PROJECT_SOURCE_DIR}/build/sources/${package}-${suite})
  file(LOCK ${folder}.lock GUARD FUNCTION)
  if(NOT EXISTS ${folder})
    message(STATUS "Getting the source of ${package} from Debian ${suite}")
    execute_process(COMMAND ${PROJECT_SOURCE_DIR}/tools/debian-source ${package} ${suite} ${folder}
                    RESULT_VARIABLE status ERROR_VARIABLE complaint)
    if(NOT status EQUAL 0)
      message(FATAL_ERROR "Could not get the source of ${package} from Debian ${suite}:\n${complaint}"
                          "The first build needs to reach apt's mirror. Without it, copy ${folder} from another machine.")
    endif()
  endif()
  set(${variable} ${folder} PARENT_SCOPE)
endfunction()
