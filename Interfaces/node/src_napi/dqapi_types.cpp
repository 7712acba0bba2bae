#include "Interfaces/node/src_napi/dqapi_types.hpp"

namespace orvik_talvo_client_2_28_20 {

const char* getTypeName(dqapi_data_type type) {
    switch (type) {
    case A_INVALID_TYPE: return "INVALID_TYPE";
    case A_BINARY: return "BINARY";
    case A_STRING: return "STRING";
    case A_DOUBLE: return "DOUBLE";
    case A_VAL64: return "VAL64";
    case A_UVAL64: return "UVAL64";
    case A_VAL32: return "VAL32";
    case A_UVAL32: return "UVAL32";
    case A_VAL16: return "VAL16";
    case A_UVAL16: return "UVAL16";
    case A_VAL8: return "VAL8";
    case A_UVAL8: return "UVAL8";
    case A_FLOAT: return "FLOAT";
    }
    return "UNKNOWN";
}

const char* getNativeTypeName(dqapi_native_type type) {
    switch (type) {
    case NATIVE_NULL: return "NULL";
    case NATIVE_DATE: return "DATE";
    case NATIVE_TIME: return "TIME";
    case NATIVE_TIMESTAMP: return "TIMESTAMP";
    case NATIVE_DATETIMEX: return "DATETIMEX";
    case NATIVE_VARCHAR: return "VARCHAR";
    case NATIVE_CHAR:
    case NATIVE_CHAR_ALT: return "CHAR";
    case NATIVE_LONG_VARCHAR: return "LONG VARCHARCHAR";
    case NATIVE_DOUBLE: return "DOUBLE";
    case NATIVE_FLOAT: return "FLOAT";
    case NATIVE_DECIMAL: return "DECIMAL";
    case NATIVE_INT: return "INT";
    case NATIVE_SMALLINT: return "SMALLINT";
    case NATIVE_BINARY: return "BINARY";
    case NATIVE_LONG_BINARY: return "LONG BINARY";
    case NATIVE_TINYINT: return "TINYINT";
    case NATIVE_BIGINT: return "BIGINT";
    case NATIVE_UNSIGNED_INT: return "UNSINT";
    case NATIVE_UNSIGNED_SMALLINT: return "UNSSMALLINT";
    case NATIVE_UNSIGNED_BIGINT: return "UNSBIGINT";
    case NATIVE_BIT: return "BIT";
    case NATIVE_NCHAR:
    case NATIVE_NCHAR_ALT: return "NCHAR";
    case NATIVE_NVARCHAR: return "NVARCHAR";
    case NATIVE_LONG_NVARCHAR: return "LONG NVARCHAR";
    case NATIVE_BOOLEAN: return "BOOLEAN";
    }
    return "UNKNOWN";
}

}  // namespace orvik_talvo_client_2_28_20
