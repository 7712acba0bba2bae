# libdqapi_r.so: the database C API over SQLite.

talvo_find_sources(embedded embedded)
add_library(dqapi_r SHARED ${embedded_code})
target_link_libraries(dqapi_r PRIVATE SQLite::SQLite3)
target_link_options(dqapi_r PRIVATE LINKER:--exclude-libs,ALL LINKER:-z,nodelete LINKER:--gc-sections)
foreach(source IN LISTS embedded_tests)
    talvo_test(${source} dqapi_r Threads::Threads)
endforeach()
add_dependencies(concurrent_tests dqapi_r)
