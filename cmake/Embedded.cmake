# libdqapi_r.so, on Windows dqapi.dll: the database C API over SQLite.

talvo_find_sources(embedded embedded)
talvo_group_sources(embedded_code)
add_library(dqapi_r SHARED ${embedded_code})
target_link_libraries(dqapi_r PRIVATE SQLite::SQLite3)
target_compile_definitions(dqapi_r PRIVATE SQLITE_ENABLE_PREUPDATE_HOOK) # Declares it: the library has it.
target_link_options(dqapi_r PRIVATE LINKER:--exclude-libs,ALL LINKER:--gc-sections)
if(WIN32)
    set_target_properties(dqapi_r PROPERTIES PREFIX "" OUTPUT_NAME dqapi)
else()
    target_link_options(dqapi_r PRIVATE LINKER:-z,nodelete)
endif()
foreach(source IN LISTS embedded_tests)
    talvo_test(${source} dqapi_r SQLite::SQLite3)
endforeach()
add_dependencies(concurrent_tests dqapi_r)
