# The standard headers and GoogleMock, parsed once for all sources. Clang saves half its time by this, GCC little: its
# builds go without, and show where an include is missing.

# Makes `target` take the given system headers precompiled. `options` are those of its compiler options that matter to
# them. The file lies in the cache, since ccache gives clones each other's objects only when they use the same one.
function(talvo_precompile target options)
    if(NOT CMAKE_CXX_COMPILER_ID STREQUAL "Clang" OR TALVO_FUZZ)
        return()
    endif()
    set(property "precompiled ${options} ${ARGN}")
    get_property(file GLOBAL PROPERTY "${property}")
    if(NOT file)
        list(TRANSFORM ARGN REPLACE "(.+)" "#include <\\1>\n" OUTPUT_VARIABLE includes)
        string(JOIN "" includes ${includes})
        set(source ${PROJECT_BINARY_DIR}/precompiled.hpp)
        file(WRITE ${source} "${includes}")
        set(compile ${CMAKE_CXX_COMPILER} -std=c++20 -fvisibility=hidden -fvisibility-inlines-hidden
            ${options} ${sanitizer_flags})
        execute_process(COMMAND ${compile} -E -C -dD -P ${source} OUTPUT_VARIABLE text COMMAND_ERROR_IS_FATAL ANY)
        string(SHA256 key "${compile} ${text}") # another one after an update of the system
        set(file ${TALVO_CACHE_DIR}/precompiled/${key}.pch)
        if(NOT EXISTS ${file})
            file(WRITE ${file}.hpp "${includes}")
            execute_process(COMMAND ${compile} -fpch-instantiate-templates -Xclang -fno-pch-timestamp
                -x c++-header ${file}.hpp -o ${file} COMMAND_ERROR_IS_FATAL ANY)
        endif()
        set_property(GLOBAL PROPERTY "${property}" ${file})
    endif()
    target_compile_options(${target} PRIVATE
        "$<$<COMPILE_LANGUAGE:CXX>:SHELL:-include-pch ${file} -Xclang -fno-pch-timestamp>")
endfunction()
