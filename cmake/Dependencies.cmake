# Outside libraries. What goes into a shared library is linked statically: Node.js exports its own copies of
# several libraries, and these would win over shared ones.

set(TALVO_CACHE_DIR "$ENV{HOME}/.cache/talvo-client" CACHE PATH "Where tools/setup.sh keeps what it fetches and builds")

find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
find_package(OpenSSL REQUIRED COMPONENTS Crypto SSL) # for the test server, tests and benchmarks only

function(talvo_import_archive target archive)
    find_library(file lib${archive}.a NO_CACHE REQUIRED)
    add_library(${target} STATIC IMPORTED)
    set_target_properties(${target} PROPERTIES IMPORTED_LOCATION ${file})
    if(WIN32)
        cmake_path(GET file PARENT_PATH folder)
        target_include_directories(${target} INTERFACE ${folder}/../include)
    endif()
endfunction()

talvo_import_archive(decimal::decimal bidgcc000) # the variant that Decimal.cpp is written for
talvo_import_archive(double-conversion::double-conversion double-conversion)
talvo_import_archive(lz4::lz4 lz4)
talvo_import_archive(SQLite::SQLite3 sqlite3)
target_link_libraries(SQLite::SQLite3 INTERFACE Threads::Threads m ${CMAKE_DL_LIBS})

set(poco ${TALVO_CACHE_DIR}/poco-${CMAKE_SYSTEM_PROCESSOR})
if(WIN32)
    set(poco ${TALVO_CACHE_DIR}/poco-windows)
    string(APPEND CMAKE_CXX_STANDARD_LIBRARIES " -lws2_32 -liphlpapi -lbcrypt -lcrypt32 -lntdll")
endif()
add_library(Poco::Net INTERFACE IMPORTED)
target_include_directories(Poco::Net INTERFACE ${poco}/include)
target_compile_definitions(Poco::Net INTERFACE POCO_STATIC)
target_link_libraries(Poco::Net INTERFACE ${poco}/lib/libPocoNet.a ${poco}/lib/libPocoFoundation.a Threads::Threads)
