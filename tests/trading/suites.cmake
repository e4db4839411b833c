# kelo_trading_tests(LIBRARY RECORDS dictionary)
# The end-to-end tests of a trader library: the suites of this folder, and the sources of the calling one, which
# describes its library in library.h, surface.h and shapetables.cpp. The tests' names begin with "LIBRARY.".
function(kelo_trading_tests library)
    cmake_parse_arguments(ARG "" "RECORDS" "" ${ARGN})
    set(shared ${CMAKE_CURRENT_FUNCTION_LIST_DIR})
    include_directories(${CMAKE_CURRENT_SOURCE_DIR})

    # Linked with the library's objects, not with the shared library, so that tests can move its clock.
    file(GLOB sources CONFIGURE_DEPENDS ${shared}/*_test.cpp *.cpp)
    kelo_test(${library}_test THREADED PREFIX ${library}. SOURCES ${sources} ${shared}/customer.cpp ${shared}/shapes.cpp
        LIBS ${library}_objects ${ARG_RECORDS} front)

    # A customer's program of its own, to be killed.
    add_executable(${library}_mortal_customer ${shared}/mortal_customer.cpp)
    target_link_libraries(${library}_mortal_customer PRIVATE ${library} front)
    set_source_files_properties(${shared}/survival_test.cpp PROPERTIES
        COMPILE_DEFINITIONS MORTAL_CUSTOMER="$<TARGET_FILE:${library}_mortal_customer>")
    add_dependencies(${library}_test ${library}_mortal_customer)

    kelo_test(${library}_allocations_test PREFIX ${library}. SOURCES ${shared}/allocations.cpp LIBS ${library} front)
endfunction()
