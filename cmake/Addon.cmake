# talvo-client.node, the product, and the JavaScript tests that load it.

find_program(NODE node REQUIRED NO_CMAKE_FIND_ROOT_PATH)
if(NOT TALVO_NODE_ROOT)
    cmake_path(GET NODE PARENT_PATH TALVO_NODE_ROOT)
    cmake_path(GET TALVO_NODE_ROOT PARENT_PATH TALVO_NODE_ROOT)
endif()

# Node-API and libuv come from the host process: only their headers are needed.
add_library(node_api INTERFACE)
target_include_directories(node_api SYSTEM INTERFACE
    node_modules/node-api-headers/include node_modules/node-addon-api ${TALVO_NODE_ROOT}/include/node)
target_compile_definitions(node_api INTERFACE
    NAPI_VERSION=8 NAPI_DISABLE_CPP_EXCEPTIONS NODE_API_SWALLOW_UNTHROWABLE_EXCEPTIONS)

talvo_component(talvo_addon FOLDERS Interfaces/node USES talvo_text node_api)

set(exports ${PROJECT_SOURCE_DIR}/cmake/exports.map)
add_library(talvo-client MODULE)
set_target_properties(talvo-client PROPERTIES PREFIX "" SUFFIX .node LINK_DEPENDS ${exports})
target_sources(talvo-client PRIVATE $<TARGET_OBJECTS:talvo_addon>)
target_link_libraries(talvo-client PRIVATE talvo_client)
talvo_link_whole(talvo-client
    talvo_base talvo_text talvo_kernel talvo_protocol talvo_crypto talvo_authentication talvo_secure_store talvo_client)
# nodelete: Node.js unloads an add-on when the Worker that loaded it ends, while our threads may still run.
target_link_options(talvo-client PRIVATE LINKER:--version-script=${exports} LINKER:-z,nodelete LINKER:--gc-sections)
if(NOT TALVO_SANITIZE)
    target_link_options(talvo-client PRIVATE -static-libstdc++ -static-libgcc)
endif()

# Each foo.test.js is run by Node's own test runner, in a Node.js that fits the build.
set(node_command ${NODE})
if(CMAKE_CROSSCOMPILING)
    set(node_command ${CMAKE_CROSSCOMPILING_EMULATOR} ${TALVO_NODE_ROOT}/bin/node)
elseif(TALVO_SANITIZE)
    string(SUBSTRING ${TALVO_SANITIZE} 0 1 initial)
    set(preload)
    foreach(library lib${initial}san.so libstdc++.so)
        execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=${library}
            OUTPUT_VARIABLE path OUTPUT_STRIP_TRAILING_WHITESPACE)
        list(APPEND preload ${path})
    endforeach()
    list(JOIN preload ":" preload)
    set(node_command env LD_PRELOAD=${preload} ${NODE})
endif()
# For tests that start further processes.
list(JOIN node_command " " node_command_line)
list(APPEND TALVO_TEST_ENVIRONMENT "TALVO_NODE_COMMAND=${node_command_line}")

file(GLOB_RECURSE scripts CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} Interfaces/node/*.test.js lib/*.test.js)
foreach(script IN LISTS scripts)
    string(REPLACE "/" "_" name ${script})
    talvo_register_test(${name} ${script} ${node_command} --expose-gc ${PROJECT_SOURCE_DIR}/${script})
endforeach()
add_dependencies(concurrent_tests talvo-client)
