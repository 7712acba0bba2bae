# Test programs and how CTest runs them. Tests carry the label "concurrent" when they are worth running under the
# thread sanitizer; the target concurrent_tests builds just these.

enable_testing()
add_custom_target(concurrent_tests)

# A runtime keeps its trace settings in the user's secure store: the tests must neither take nor change the developer's.
file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/store)

set(TALVO_TEST_ENVIRONMENT
    ZQB_USE_STORE_PATH=${PROJECT_BINARY_DIR}/store
    LOCPATH=${TALVO_CACHE_DIR}/locales
    TALVO_BUILD_DIR=${PROJECT_BINARY_DIR}
    TALVO_SOURCE_DIR=${PROJECT_SOURCE_DIR}
    UBSAN_OPTIONS=print_stacktrace=1
    ASAN_OPTIONS=allocator_may_return_null=1
    LSAN_OPTIONS=print_suppressions=0:suppressions=${PROJECT_SOURCE_DIR}/testing/lsan.supp
    TSAN_OPTIONS=halt_on_error=1:allocator_may_return_null=1:suppressions=${PROJECT_SOURCE_DIR}/testing/tsan.supp)

if(WIN32)
    list(APPEND TALVO_TEST_ENVIRONMENT WINEPATH=Z:${PROJECT_BINARY_DIR})
endif()

# The operating system's share of the helpers in testing/
talvo_find_sources(helpers testing)
list(FILTER helpers_code INCLUDE REGEX "_(posix|windows)\\.cpp$")
add_library(talvo_testing STATIC ${helpers_code})
target_compile_options(talvo_testing PRIVATE -O0)
target_link_libraries(talvo_testing PUBLIC GTest::gmock)
if(WIN32)
    # GoogleTest is built to use our regular expressions, which need the stack that a program has on Linux.
    set_target_properties(talvo_testing PROPERTIES CXX_EXTENSIONS ON)
    target_include_directories(talvo_testing PUBLIC testing/windows)
    target_link_libraries(talvo_testing PUBLIC OpenSSL::Crypto) # for the stand-ins
    target_compile_definitions(talvo_testing PUBLIC GTEST_HAS_POSIX_RE=1)
    target_link_options(talvo_testing INTERFACE LINKER:--stack,8388608 LINKER:--undefined=_Z7regfreeP7regex_t)
endif()

list(JOIN TALVO_TEST_ENVIRONMENT "\n" lines)
file(WRITE ${PROJECT_BINARY_DIR}/test_environment "${lines}\n") # for ./run debug

# Registers a test of the given name and command; `source` is searched for tests with "Concurrent" in their names.
function(talvo_register_test name source)
    add_test(NAME ${name} COMMAND ${ARGN})
    set_tests_properties(${name} PROPERTIES ENVIRONMENT "${TALVO_TEST_ENVIRONMENT}"
        ENVIRONMENT_MODIFICATION "ZQB_CORVANE_TRACEFILE=unset:;ZQB_CORVANE_TRACEOPTS=unset:;ZQB_USE_IDENT=unset:")
    file(STRINGS ${PROJECT_SOURCE_DIR}/${source} uses_stores REGEX "^#include .testing/system_stores_windows")
    if(uses_stores)
        set_tests_properties(${name} PROPERTIES RESOURCE_LOCK system_stores)
    endif()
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
    target_link_libraries(${name} PRIVATE stdc++ ${ARGN} talvo_testing GTest::gmock_main)
    talvo_precompile(${name} "-O0;-fPIE;-DGTEST_HAS_PTHREAD=1"
        algorithm atomic functional map memory mutex optional span string thread vector gmock/gmock.h)
    target_compile_options(${name} PRIVATE -O0) # optimising GoogleTest's macros costs far more than it gains
    target_compile_options(${name} PRIVATE $<$<CXX_COMPILER_ID:Clang>:-Wno-missing-braces>) # GCC has it in C alone
    set(command ${name})
    if(source MATCHES "/GSS/.*_windows_test")
        set(command ${PROJECT_SOURCE_DIR}/tools/with_kerberos.sh ${CMAKE_CROSSCOMPILING_EMULATOR} $<TARGET_FILE:${name}>)
    elseif(source MATCHES "/TlsSetUp_windows_test")
        set(command ${PROJECT_SOURCE_DIR}/tools/with_tls_server.sh ${CMAKE_CROSSCOMPILING_EMULATOR} $<TARGET_FILE:${name}>)
    endif()
    talvo_register_test(${name} ${source} ${command} --gtest_brief=1)
endfunction()

# A fuzz target: with TALVO_FUZZ a libFuzzer program, otherwise a test that replays its corpus.
function(talvo_fuzzer source)
    talvo_test_program(${source})
    target_link_libraries(${name} PRIVATE ${ARGN} talvo_testing)
    if(TALVO_FUZZ)
        target_link_options(${name} PRIVATE -fsanitize=fuzzer)
    else()
        target_sources(${name} PRIVATE testing/replay_corpus.cpp)
        string(REGEX REPLACE "_fuzz\\.cpp$" "_corpus" corpus ${PROJECT_SOURCE_DIR}/${source})
        talvo_register_test(${name} ${source} ${name} ${corpus})
    endif()
endfunction()
