# How a folder becomes a library. Sources are found by their names:
#
#   foo.cpp, foo.c   part of the component
#   foo_test.cpp     a test program of its own
#   foo_fuzz.cpp     a fuzz target; its corpus is the folder foo_corpus beside it
#   foo_main.cpp     the program "foo"
#
# A name with "_posix" or "_windows" at its end, or in front of "_test", is built for that system alone. So
# are the folders named OpenSSL (POSIX) and MSCrypto (Windows).

# Sorts the sources below the given folders into <prefix>_code, <prefix>_tests, <prefix>_fuzzers and <prefix>_mains.
function(talvo_find_sources prefix)
    set(all)
    foreach(folder IN LISTS ARGN)
        file(GLOB_RECURSE found CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${folder}/*.cpp ${folder}/*.c)
        list(APPEND all ${found})
    endforeach()
    if(WIN32)
        list(FILTER all EXCLUDE REGEX "_posix(_test)?\\.c(pp)?$|/OpenSSL/")
    else()
        list(FILTER all EXCLUDE REGEX "_windows(_test)?\\.c(pp)?$|/MSCrypto/")
    endif()
    set(kinds tests fuzzers mains)
    set(endings _test _fuzz _main)
    foreach(kind ending IN ZIP_LISTS kinds endings)
        set(matching ${all})
        list(FILTER matching INCLUDE REGEX "${ending}\\.cpp$")
        list(FILTER all EXCLUDE REGEX "${ending}\\.cpp$")
        set(${prefix}_${kind} ${matching} PARENT_SCOPE)
    endforeach()
    set(${prefix}_code ${all} PARENT_SCOPE)
endfunction()

# Makes `target` take every object of the named components, also those that nothing refers to: they may register error
# codes, exception creators or trace topics while they are loaded.
function(talvo_link_whole target)
    foreach(component IN LISTS ARGN)
        if(TARGET ${component})
            get_target_property(type ${component} TYPE)
            if(type STREQUAL "INTERFACE_LIBRARY") # a component without sources
                continue()
            endif()
        endif()
        set_property(TARGET ${target} PROPERTY LINK_LIBRARY_OVERRIDE_${component} WHOLE_ARCHIVE)
    endforeach()
endfunction()

add_custom_target(programs)

# What is linked into every program: on Windows a manifest, which makes its arguments, paths and environment UTF-8.
set(talvo_program_parts)
if(WIN32)
    set(talvo_program_parts ${PROJECT_BINARY_DIR}/program.obj)
    add_custom_command(OUTPUT ${talvo_program_parts}
        COMMAND ${CMAKE_RC_COMPILER} -O coff program_windows.rc ${talvo_program_parts}
        DEPENDS cmake/program_windows.rc cmake/program.manifest
        WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}/cmake VERBATIM)
endif()

# Adds the program "foo" for foo_main.cpp, linked with the remaining arguments.
function(talvo_program source)
    get_filename_component(name ${source} NAME_WE)
    string(REGEX REPLACE "_main$" "" name ${name})
    add_executable(${name} ${source} ${talvo_program_parts})
    target_link_libraries(${name} PRIVATE ${ARGN})
    talvo_link_whole(${name} talvo_base)
    add_dependencies(programs ${name})
endfunction()

# talvo_component(<name> FOLDERS <folder>... USES <library>... [TESTS_USE <library>...])
function(talvo_component name)
    cmake_parse_arguments(arg "" "" "FOLDERS;USES;TESTS_USE" ${ARGN})
    talvo_find_sources(own ${arg_FOLDERS})
    talvo_group_sources(own_code)
    if(own_code)
        add_library(${name} STATIC ${own_code})
        talvo_precompile(${name} "-O1;-fPIC" algorithm atomic functional memory mutex optional span string vector)
        target_link_libraries(${name} PUBLIC ${arg_USES})
    else()
        add_library(${name} INTERFACE)
        target_link_libraries(${name} INTERFACE ${arg_USES})
    endif()
    foreach(source IN LISTS own_tests)
        talvo_test(${source} ${name} ${arg_TESTS_USE})
    endforeach()
    foreach(source IN LISTS own_fuzzers)
        talvo_fuzzer(${source} ${name} ${arg_TESTS_USE})
    endforeach()
    foreach(source IN LISTS own_mains)
        talvo_program(${source} ${name})
    endforeach()
endfunction()
