#include "Interfaces/node/src_napi/js_result.hpp"

#include "Interfaces/node/src_napi/dqapi_types.hpp"

namespace orvik_talvo_client_2_28_20 {

Napi::Value getResultSet(Napi::Env env, PackedResult& result, ErrorInfo& error, std::int32_t rowsAffected) {
    InternalResultSetBuilder& builder = result.builder;
    if (!error.failed() && builder.error().failed()) {
        builder.fillError(error);
    }
    if (error.failed() || result.functionCode == 0) {
        return env.Undefined();
    }
    if (rowsAffected >= 0) {
        return Napi::Number::New(env, rowsAffected);
    }
    if (builder.columnCount() == 0) {
        return env.Undefined();
    }
    std::size_t size = 0;
    const char* const bytes = builder.getBinaryResultSet(size);
    if (bytes == nullptr) {
        getErrorMsg(AddonError::InternalError, "Internal Error: rs_builder.getBinaryResultSet returned NULL buffer",
                    error);
        return env.Undefined();
    }
    return Napi::Buffer<char>::Copy(env, bytes, size);
}

void setColumnInfo(Napi::Env env, Napi::Object& object, const ColumnInfo& column) {
    object.Set("columnName", column.name);
    object.Set("originalColumnName", column.original_name);
    if (column.table_name) {
        object.Set("tableName", *column.table_name);
    }
    if (column.owner_name) {
        object.Set("ownerName", *column.owner_name);
    }
    object.Set("type", Napi::Number::New(env, column.type));
    object.Set("typeName", getTypeName(column.type));
    object.Set("nativeType", Napi::Number::New(env, column.native_type));
    object.Set("nativeTypeName", getNativeTypeName(column.native_type));
    object.Set("precision", column.precision);
    object.Set("scale", column.scale);
    object.Set("maxSize", column.max_size);
    object.Set("nullable", column.nullable ? 1 : 0);
}

Napi::Array createColumnInfoArray(Napi::Env env, const ColumnInfos& columns) {
    Napi::Array array = Napi::Array::New(env, columns.size());
    std::uint32_t index = 0;
    for (const ColumnInfo& column : columns) {
        Napi::Object object = Napi::Object::New(env);
        setColumnInfo(env, object, column);
        array.Set(index++, object);
    }
    return array;
}

// Works on a copy: making an object may start a collection, whose finalisers give buffers back.
Napi::Value InternalResultSetBufferManager::getInfo(Napi::Env env) const {
    const auto [limits, counts, capacities] = snapshot();

    Napi::Object settings = Napi::Object::New(env);
    settings.Set("cachedBuffers", limits.maxCachedBuffers);
    settings.Set("initialBufferKB", limits.initialBufferSize / 1024);
    settings.Set("maxCachedBufferKB", limits.maxCachedBufferSize / 1024);

    Napi::Array sizes = Napi::Array::New(env, capacities.size());
    for (std::uint32_t index = 0; index < capacities.size(); ++index) {
        sizes.Set(index, capacities[index] / 1024);
    }

    Napi::Object statistics = Napi::Object::New(env);
    statistics.Set("numSuccessfulExec", counts.numSuccessfulExec);
    statistics.Set("numFailedExec", counts.numFailedExec);
    statistics.Set("numReallocs", counts.numReallocs);
    if (counts.numSuccessfulExec > 0) {
        statistics.Set("avgUsedBufferSizeKB", counts.totalUsedKB / counts.numSuccessfulExec);
    }
    statistics.Set("maxUsedBufferSizeKB", counts.maxUsedKB);
    statistics.Set("numCacheHits", counts.numCacheHits);
    statistics.Set("numCacheMisses", counts.numCacheMisses);
    statistics.Set("numCachedBuffers", capacities.size());
    statistics.Set("cachedBufferSizesKB", sizes);

    Napi::Object info = Napi::Object::New(env);
    info.Set("settings", settings);
    info.Set("statistics", statistics);
    return info;
}

}  // namespace orvik_talvo_client_2_28_20
