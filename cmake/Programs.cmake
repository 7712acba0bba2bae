# Example programs and benchmarks.

talvo_find_sources(examples examples)
list(REMOVE_ITEM examples_mains examples/sql_main.cpp)
add_library(talvo_example_support STATIC ${examples_code})
foreach(source IN LISTS examples_mains)
    talvo_program(${source} talvo_client talvo_example_support)
endforeach()

# This one is built as an application is: from the public header and the shared library.
add_executable(sql examples/sql_main.cpp ${talvo_program_parts})
target_link_libraries(sql PRIVATE talvo-client)
add_dependencies(programs sql)

# foo_test.cpp tries the example "foo", and may use the test server and the secure store. TALVO_EXAMPLE_COMMAND is how a
# shell starts the example.
foreach(source IN LISTS examples_tests)
    string(REGEX REPLACE "^examples/(.*)_test\\.cpp$" "\\1" example ${source})
    list(JOIN CMAKE_CROSSCOMPILING_EMULATOR " " emulator)
    talvo_test(${source} talvo_testserver talvo_secure_store)
    add_dependencies(examples_${example}_test ${example})
    set(command "${emulator} '$<TARGET_FILE:${example}>'")
    if(WIN32)
        set(command "\\\"Z:$<TARGET_FILE:${example}>\\\"")
    endif()
    target_compile_definitions(examples_${example}_test PRIVATE "TALVO_EXAMPLE_COMMAND=\"${command}\"")
endforeach()

if(TALVO_BENCHMARKS)
    add_custom_target(benchmarks)
    add_library(talvo_comparison STATIC EXCLUDE_FROM_ALL benchmarks/comparison.cpp)
    file(GLOB sources CONFIGURE_DEPENDS benchmarks/*_benchmark.cpp)
    foreach(source IN LISTS sources)
        get_filename_component(name ${source} NAME_WE)
        add_executable(${name} EXCLUDE_FROM_ALL ${source})
        set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/benchmarks)
        # A benchmark names the components that it needs in a line "// Links: ...".
        file(STRINGS ${source} links REGEX "^// Links: ")
        string(REGEX MATCHALL "[^ ]+" links "${links}")
        list(REMOVE_ITEM links // Links:)
        target_link_libraries(${name} PRIVATE talvo_comparison talvo_base ${links} talvo_testing)
        add_dependencies(benchmarks ${name})
    endforeach()

    # The other side of large_value_benchmark.js
    add_executable(incremental_blob EXCLUDE_FROM_ALL benchmarks/incremental_blob.c)
    set_target_properties(incremental_blob PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/benchmarks)
    target_link_libraries(incremental_blob PRIVATE SQLite::SQLite3)
    add_dependencies(benchmarks incremental_blob)
endif()
