# kelo_library(NAME NAMESPACE namespace INTERFACE class RECORDS dictionary LIBS target...)
# Makes the current folder a library for customers: its *.cpp, among them errortexts.cpp, and include/NAME.h. It exports
# the interface's factory, its GetApiVersion and its virtual table.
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

    add_library(${name} SHARED)
    target_include_directories(${name} INTERFACE include)
    target_link_libraries(${name} PRIVATE ${name}_objects ${ARG_RECORDS} INTERFACE ${ARG_RECORDS}_public)
    target_link_options(${name} PRIVATE LINKER:--version-script=${exports})
    set_target_properties(${name} PROPERTIES LINK_DEPENDS ${exports})

    get_target_property(structures ${ARG_RECORDS} PUBLIC_STRUCT_HEADER)
    install(TARGETS ${name})
    install(FILES include/${name}.h ${structures} TYPE INCLUDE)
endfunction()
