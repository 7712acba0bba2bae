# Language levels, warnings, sanitizers and what makes builds quick.

set(CMAKE_C_STANDARD 17)
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_C_FLAGS_RELEASE -O2)
set(CMAKE_CXX_FLAGS_RELEASE -O2)
set(CMAKE_C_FLAGS_DEBUG "-O0 -g")
set(CMAKE_CXX_FLAGS_DEBUG "-O0 -g")
set(CMAKE_C_FLAGS_SANITIZE "-O1 -g1")
set(CMAKE_CXX_FLAGS_SANITIZE "-O1 -g1")

include_directories(${PROJECT_SOURCE_DIR})
add_compile_definitions(_GNU_SOURCE $<$<CONFIG:Release>:NDEBUG>)
add_compile_options(
    -Wall -Wextra -Wformat=2 -Wno-format-nonliteral -Wimplicit-fallthrough -Wvla -Wundef
    $<$<COMPILE_LANGUAGE:CXX>:-Wsuggest-override>
    $<$<COMPILE_LANGUAGE:C>:-Wstrict-prototypes>
    -ffunction-sections -fdata-sections)
if(WIN32)
    # We use MinGW's own printf, which knows the formats of standard C, and have our formats checked against it.
    add_compile_definitions(_WIN32_WINNT=0x0A00 NOMINMAX WIN32_LEAN_AND_MEAN _FILE_OFFSET_BITS=64
        __USE_MINGW_ANSI_STDIO=1 __printf__=__gnu_printf__)
    add_compile_options(-Wa,-mbig-obj)
endif()
if(TALVO_WERROR)
    add_compile_options(-Werror)
endif()

if(TALVO_SANITIZE STREQUAL "address")
    set(sanitizer_flags -fsanitize=address,undefined -fno-sanitize-recover=undefined)
elseif(TALVO_SANITIZE STREQUAL "thread")
    set(sanitizer_flags -fsanitize=thread)
elseif(TALVO_SANITIZE)
    message(FATAL_ERROR "TALVO_SANITIZE must be address or thread")
endif()
if(TALVO_SANITIZE)
    add_compile_options(${sanitizer_flags} -fno-omit-frame-pointer)
    add_link_options(${sanitizer_flags})
    if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang") # GCC defines it by itself
        string(TOUPPER ${TALVO_SANITIZE} name)
        add_compile_definitions(__SANITIZE_${name}__=1)
    endif()
endif()
if(TALVO_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link)
endif()

find_program(CCACHE ccache)
if(CCACHE)
    # With a base directory, clones in different places share their results. In depend mode, a miss costs no run of the
    # preprocessor.
    set(CMAKE_C_COMPILER_LAUNCHER env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1
        CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_C_COMPILER_LAUNCHER})
endif()
find_program(MOLD mold)
if(MOLD AND NOT CMAKE_CROSSCOMPILING)
    add_link_options(-fuse-ld=mold)
endif()

# Exceptions record their source file: keep it relative to the repository, also where ccache has made the path relative
# to the build folder. Clones share their results nevertheless, since ccache leaves the value of this option aside.
file(RELATIVE_PATH source_from_build ${PROJECT_BINARY_DIR} ${PROJECT_SOURCE_DIR})
add_compile_options(-fmacro-prefix-map=${PROJECT_SOURCE_DIR}/= -fmacro-prefix-map=${source_from_build}=)
