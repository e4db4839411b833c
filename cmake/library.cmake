# Sets `result` to the x.y.z of the version text "x.y.z_date", which stands once in the current folder's code.
function(kelo_read_version result)
    set(versions "")
    file(GLOB files *.h *.cpp)
    foreach(file ${files})
        file(READ ${file} code)
        if(code MATCHES "\"([0-9]+\\.[0-9]+\\.[0-9]+)_[0-9]")
            list(APPEND versions ${CMAKE_MATCH_1})
            set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
        endif()
    endforeach()
    list(LENGTH versions count)
    if(NOT count EQUAL 1)
        message(FATAL_ERROR "${count} files in ${CMAKE_CURRENT_SOURCE_DIR} hold a version text; one must")
    endif()
    set(${result} ${versions} PARENT_SCOPE)
endfunction()

# kelo_library(NAME NAMESPACE namespace INTERFACE class RECORDS dictionary LIBS target...)
# Makes the current folder a library for customers: its *.cpp, among them errortexts.cpp, and include/NAME.h. It exports
# the interface's factory, its GetApiVersion and its virtual table. Customers know it as kelo::NAME in CMake and as NAME
# in pkg-config; its soname ends in the first number of its version text.
#
# NAME_objects is the library's own code. Tests that must set its clock link that and the dictionary instead.
function(kelo_library name)
    cmake_parse_arguments(ARG "" "NAMESPACE;INTERFACE;RECORDS" "LIBS" ${ARGN})
    configure_file(${CMAKE_CURRENT_FUNCTION_LIST_DIR}/vtable.cpp.in vtable.cpp @ONLY)
    configure_file(${CMAKE_CURRENT_FUNCTION_LIST_DIR}/exports.map.in exports.map @ONLY)
    set(vtable ${CMAKE_CURRENT_BINARY_DIR}/vtable.cpp)
    set(exports ${CMAKE_CURRENT_BINARY_DIR}/exports.map)

    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    list(FILTER sources EXCLUDE REGEX "/errortexts\\.cpp$")
    add_library(${name}_objects OBJECT ${sources} ${vtable})
    kelo_gbk_source(${name}_objects errortexts.cpp)
    set_source_files_properties(${vtable} PROPERTIES COMPILE_OPTIONS -O0)
    target_include_directories(${name}_objects PUBLIC include)
    target_link_libraries(${name}_objects PUBLIC ${ARG_LIBS} ${ARG_RECORDS})

    kelo_read_version(version)
    string(REGEX MATCH "^[0-9]+" major ${version})
    add_library(${name} SHARED)
    add_library(kelo::${name} ALIAS ${name})
    target_compile_features(${name} INTERFACE cxx_std_11)
    target_include_directories(${name} INTERFACE $<BUILD_INTERFACE:${CMAKE_CURRENT_SOURCE_DIR}/include>)
    target_link_libraries(${name}
        PRIVATE ${name}_objects ${ARG_RECORDS}
        INTERFACE $<BUILD_INTERFACE:${ARG_RECORDS}_public>)
    target_link_options(${name} PRIVATE LINKER:--version-script=${exports})
    set_target_properties(${name} PROPERTIES LINK_DEPENDS ${exports} VERSION ${version} SOVERSION ${major})

    get_target_property(structures ${ARG_RECORDS} PUBLIC_STRUCT_HEADER)
    file(RELATIVE_PATH libdir_to_includedir ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
    configure_file(${CMAKE_CURRENT_FUNCTION_LIST_DIR}/library.pc.in ${name}.pc @ONLY)
    install(TARGETS ${name} EXPORT kelo INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
    install(FILES include/${name}.h ${structures} TYPE INCLUDE)
    install(FILES ${CMAKE_CURRENT_BINARY_DIR}/${name}.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
endfunction()

install(EXPORT kelo NAMESPACE kelo:: FILE kelo-config.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/kelo)
