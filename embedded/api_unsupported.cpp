// The entry points that a loader insists on although the add-on never calls them.

#define DQAPI_IMPLEMENTATION
#include "Interfaces/node/dqapi/dqapi.h"
#include "embedded/api_call.hpp"

using namespace embedded;

namespace {

template <class Handle>
int refuse(Entry entry, Handle* handle) {
    return performOnSession(entry, handle, [entry](Session&) {
        throw Error{NotSupported, std::string(entry.name) + " is not supported"};
    });
}

}  // namespace

int vexel_execute_immediate(dqapi_connection* connection, const char* /*sql*/) {
    return refuse(__func__, connection);
}

dqapi_stmt* vexel_execute_direct(dqapi_connection* connection, const char* /*sql*/) {
    refuse(__func__, connection);
    return nullptr;
}

int vexel_clear_error(dqapi_connection* connection) {
    return refuse(__func__, connection);
}

int vexel_get_autocommit(dqapi_connection* connection, dqapi_bool* /*on*/) {
    return refuse(__func__, connection);
}

int vexel_fetch_absolute(dqapi_stmt* stmt, int32_t /*row*/) {
    return refuse(__func__, stmt);
}

int32_t vexel_get_batch_size(dqapi_stmt* stmt) {
    return refuse(__func__, stmt);
}

int32_t vexel_get_rowset_size(dqapi_stmt* stmt) {
    return refuse(__func__, stmt);
}

int vexel_set_param_bind_type(dqapi_stmt* stmt, size_t /*row_size*/) {
    return refuse(__func__, stmt);
}

int vexel_set_column_bind_type(dqapi_stmt* stmt, size_t /*row_size*/) {
    return refuse(__func__, stmt);
}

int vexel_set_rowset_pos(dqapi_stmt* stmt, int32_t /*row*/) {
    return refuse(__func__, stmt);
}

int vexel_reset_param_data(dqapi_stmt* stmt, int32_t /*index*/) {
    return refuse(__func__, stmt);
}
