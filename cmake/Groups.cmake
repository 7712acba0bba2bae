# Sources compiled together. Alone, each spends most of its time on headers that its neighbours read too. The sanitizers'
# and the other targets' builds compile a folder in groups, and the lint checks it so. The release build, which everybody
# makes, compiles each source alone, and so shows where an include is missing.
#
# Two sources of a folder can't have the same private name for different things, unless one is listed here.
set(TALVO_UNGROUPED
    # The names that the members of these families have in common say more than distinct ones would.
    "Interfaces/Corvane/Conversion/Input/.*Translators?"
    "Interfaces/Corvane/impl/api/.*Handle"
    Interfaces/Corvane/impl/lob/values/WriteLOB
    Interfaces/Corvane/impl/runtime/impl/ClientRuntimeLogon
    testserver/types
    "zemt/impl/checksum/.*_core"
    zemt/impl/time_parser
    # Poco's headers bring in the macros of Windows.
    "Interfaces/Corvane/impl/support/(HttpAnswer|ProxyRequests|WebSocketChannel)"
    # Has a compiler option of its own.
    Authentication/Client/Manager/MethodExternalBase)
list(JOIN TALVO_UNGROUPED "|" TALVO_UNGROUPED)

set(TALVO_GROUP_SIZE 10)
file(WRITE ${PROJECT_BINARY_DIR}/groups.txt "") # a line for each group, for the lint

# Replaces the sources in the list named `sources` by groups, where the build has these.
function(talvo_group_sources sources)
    set(result)
    set(folders)
    foreach(source IN LISTS ${sources})
        if(source MATCHES "_(posix|windows)\\.c(pp)?$|/(OpenSSL|MSCrypto)/|^(${TALVO_UNGROUPED})\\.c(pp)?$")
            list(APPEND result ${source})
        else()
            string(REGEX REPLACE "[^/]*(\\.c(pp)?)$" "group\\1" folder ${source}) # C and C++ apart
            list(APPEND folders ${folder})
            list(APPEND "sources of ${folder}" ${source})
        endif()
    endforeach()
    list(REMOVE_DUPLICATES folders)
    foreach(folder IN LISTS folders)
        list(LENGTH "sources of ${folder}" count)
        math(EXPR groups "(${count} + ${TALVO_GROUP_SIZE} - 1) / ${TALVO_GROUP_SIZE}")
        foreach(group RANGE 1 ${groups})
            math(EXPR begin "${count} * (${group} - 1) / ${groups}")
            math(EXPR size "${count} * ${group} / ${groups} - ${begin}")
            list(SUBLIST "sources of ${folder}" ${begin} ${size} members)
            list(JOIN members " " line)
            file(APPEND ${PROJECT_BINARY_DIR}/groups.txt "${line}\n")

            # Relative to the repository, as the paths in exceptions, so that all clones have the same text.
            list(JOIN members "\"\n#include \"" text)
            string(REGEX REPLACE "group(\\.c(pp)?)$" "group${group}\\1" file ${PROJECT_BINARY_DIR}/groups/${folder})
            file(CONFIGURE OUTPUT ${file} CONTENT "#include \"${text}\"\n" @ONLY)
            if(file MATCHES "\\.cpp$") # GCC takes the classes in an included file for those of a header.
                set_source_files_properties(${file} PROPERTIES
                    COMPILE_OPTIONS $<$<CXX_COMPILER_ID:GNU>:-Wno-subobject-linkage>)
            endif()
            list(APPEND result ${file})
        endforeach()
    endforeach()
    if(TALVO_SANITIZE OR CMAKE_CROSSCOMPILING)
        set(${sources} ${result} PARENT_SCOPE)
    endif()
endfunction()
