# Settings and functions that every room's CMakeLists.txt uses.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)

# Every shared library carries its own copy of source/, and all of them may meet in one process.
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

add_compile_options(-Wall -Wextra -Wconversion -Wshadow)
if(KELO_WERROR)
    add_compile_options(-Werror)
endif()
if(KELO_SANITIZE)
    add_compile_options(-fsanitize=${KELO_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${KELO_SANITIZE})
else()
    # The libraries parse bytes from the network.
    add_compile_options(-fstack-protector-strong -include${CMAKE_CURRENT_LIST_DIR}/fortify.h)
    add_link_options(LINKER:-z,relro,-z,now)
endif()

find_package(Threads REQUIRED)

# Adds every source file of the current folder, and of those below it, to a target.
function(kelo_room target)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    target_sources(${target} PRIVATE ${sources})
endfunction()

# Enters every folder of the current one that has a CMakeLists.txt.
function(kelo_subrooms)
    file(GLOB rooms CONFIGURE_DEPENDS */CMakeLists.txt)
    foreach(room ${rooms})
        get_filename_component(folder ${room} DIRECTORY)
        add_subdirectory(${folder})
    endforeach()
endfunction()

# kelo_test(NAME [THREADED] [PREFIX text] [SOURCES file...] LIBS target...)
# One test program, made of the folder's *_test.cpp unless SOURCES are given. PREFIX goes before its tests' names.
# THREADED tests also run under the thread sanitizer; the others are not built there.
function(kelo_test name)
    cmake_parse_arguments(ARG "THREADED" "PREFIX" "SOURCES;LIBS" ${ARGN})
    if(KELO_SANITIZE STREQUAL "thread" AND NOT ARG_THREADED)
        return()
    endif()
    if(NOT ARG_SOURCES)
        file(GLOB ARG_SOURCES CONFIGURE_DEPENDS *_test.cpp)
    endif()
    add_executable(${name} ${ARG_SOURCES})
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
    target_link_libraries(${name} PRIVATE ${ARG_LIBS} GTest::gtest_main Threads::Threads)
    # These programs wait more than they compute: compiling them fast is what counts.
    target_compile_options(${name} PRIVATE $<$<CONFIG:Release>:-O0>)
    set(prefix "")
    if(ARG_PREFIX)
        set(prefix TEST_PREFIX ${ARG_PREFIX})  # CMake 3.31 warns of an empty one
    endif()
    gtest_discover_tests(${name} ${prefix}
        DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 NO_PRETTY_VALUES PROPERTIES TIMEOUT 300)
endfunction()

# kelo_gbk_source(TARGET FILE)
# Adds a UTF-8 source file to a target so that its string literals come out as GBK bytes. What is compiled is a copy in
# the build folder: FILE must not be added in another way too, and includes nothing relative to its own folder.
function(kelo_gbk_source target file)
    find_program(KELO_ICONV iconv REQUIRED)
    get_filename_component(source ${file} ABSOLUTE)
    get_filename_component(name ${file} NAME)
    set(output ${CMAKE_CURRENT_BINARY_DIR}/${target}_gbk/${name})
    set(script ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/gbk.cmake)
    add_custom_command(
        OUTPUT ${output}
        COMMAND ${CMAKE_COMMAND} -DICONV=${KELO_ICONV} -DSOURCE=${source} -DOUTPUT=${output} -P ${script}
        DEPENDS ${source} ${script}
        VERBATIM)
    target_sources(${target} PRIVATE ${output})
endfunction()
