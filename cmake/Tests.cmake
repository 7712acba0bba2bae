# Test programs and how CTest runs them. Tests carry the label "concurrent" when they are worth running under the
# thread sanitizer; the target concurrent_tests builds just these.

enable_testing()
add_custom_target(concurrent_tests)

set(TALVO_TEST_ENVIRONMENT
    LOCPATH=${TALVO_CACHE_DIR}/locales
    TALVO_BUILD_DIR=${PROJECT_BINARY_DIR}
    UBSAN_OPTIONS=print_stacktrace=1
    ASAN_OPTIONS=allocator_may_return_null=1
    LSAN_OPTIONS=print_suppressions=0:suppressions=${PROJECT_SOURCE_DIR}/testing/lsan.supp
    TSAN_OPTIONS=halt_on_error=1:allocator_may_return_null=1:suppressions=${PROJECT_SOURCE_DIR}/testing/tsan.supp)

# Registers a test of the given name and command; `source` is searched for tests with "Concurrent" in their names.
function(talvo_register_test name source)
    add_test(NAME ${name} COMMAND ${ARGN})
    set_tests_properties(${name} PROPERTIES ENVIRONMENT "${TALVO_TEST_ENVIRONMENT}" TIMEOUT 600)
    file(STRINGS ${PROJECT_SOURCE_DIR}/${source} concurrent REGEX "^ *(TEST|TYPED_TEST|test|describe).*[Cc]oncurrent")
    if(concurrent)
        set_tests_properties(${name} PROPERTIES LABELS concurrent)
        if(TARGET ${name})
            add_dependencies(concurrent_tests ${name})
        endif()
    endif()
endfunction()

# Adds the program for `source` in the build's folder tests/ and sets `name` to its target: the path with "_" for "/".
macro(talvo_test_program source)
    string(REGEX REPLACE "\\.cpp$" "" name ${source})
    string(REPLACE "/" "_" name ${name})
    add_executable(${name} ${source})
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/tests)
    talvo_link_whole(${name} talvo_base)
endmacro()

# A GoogleTest program, linked with the remaining arguments.
function(talvo_test source)
    talvo_test_program(${source})
    # The C++ library comes first, or mold takes what GoogleTest needs of std::string from whichever of our objects has a
    # copy, and with it all that this object needs, such as Node-API.
    target_link_libraries(${name} PRIVATE stdc++ ${ARGN} GTest::gmock_main)
    target_compile_options(${name} PRIVATE -O0) # optimising GoogleTest's macros costs far more than it gains
    talvo_register_test(${name} ${source} ${name} --gtest_brief=1)
endfunction()

# A fuzz target: with TALVO_FUZZ a libFuzzer program, otherwise a test that replays its corpus.
function(talvo_fuzzer source)
    talvo_test_program(${source})
    target_link_libraries(${name} PRIVATE ${ARGN})
    if(TALVO_FUZZ)
        target_link_options(${name} PRIVATE -fsanitize=fuzzer)
    else()
        target_sources(${name} PRIVATE testing/replay_corpus.cpp)
        string(REGEX REPLACE "_fuzz\\.cpp$" "_corpus" corpus ${PROJECT_SOURCE_DIR}/${source})
        talvo_register_test(${name} ${source} ${name} ${corpus})
    endif()
endfunction()
