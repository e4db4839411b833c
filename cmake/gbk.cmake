# Script behind kelo_gbk_source: copies SOURCE to OUTPUT with every character beyond ASCII written as the escapes of its
# GBK bytes. Unlike -fexec-charset, this works with every compiler.

get_filename_component(folder ${OUTPUT} DIRECTORY)
file(MAKE_DIRECTORY ${folder})
execute_process(COMMAND ${ICONV} -f UTF-8 -t GBK ${SOURCE} OUTPUT_FILE ${OUTPUT}.gbk COMMAND_ERROR_IS_FATAL ANY)
file(READ ${OUTPUT}.gbk hex HEX)
file(REMOVE ${OUTPUT}.gbk)

set(text "#line 1 \"${SOURCE}\"  // made from this file\n")
string(REGEX MATCHALL "[89a-f]...|.." characters "${hex}")
foreach(character ${characters})
    if(character MATCHES "(..)(..)")
        # The literal is closed and opened again, or a digit that follows would become part of the escape.
        string(APPEND text "\\x${CMAKE_MATCH_1}\\x${CMAKE_MATCH_2}\"\"")
    else()
        math(EXPR code "0x${character}")
        string(ASCII ${code} letter)
        string(APPEND text "${letter}")
    endif()
endforeach()
file(WRITE ${OUTPUT} "${text}")
