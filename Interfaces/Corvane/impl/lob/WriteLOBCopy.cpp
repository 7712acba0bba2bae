#include "Interfaces/Corvane/impl/lob/values/WriteLOBCopy.hpp"

#include <climits>
#include <mutex>

#include "Interfaces/Corvane/Conversion/TranslatorCall.hpp"
#include "Interfaces/Corvane/Text/CharEncoding.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/lob/values/Failure.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOBHost.hpp"

namespace Corvane::Conversion {
namespace {

/// The most bytes that one position of a value takes in a host type.
long long bytesPerPosition(Corvane_HostType hostType) noexcept {
    return hostType == CORVANE_HOSTTYPE_UTF8
               ? 3
               : static_cast<long long>(support::UC::terminatorSize(hostTypeInfo(hostType).encoding));
}

}  // namespace

Corvane_Retcode WriteLOBCopy::loadBoundData(ConnectionItem& item) {
    const BoundValue& bound = boundValue();
    if (bound.info().kind != HostKind::LOB) {
        return failOn(item, ErrorCode::LobCopyTypeMismatch, getColumn());
    }
    const std::uint64_t serial = bound.load<LOBData>().handle;
    Connection* const connection = LOB::findConnection(serial);
    if (connection == nullptr) {
        return failOn(item, ErrorCode::InvalidLob);
    }
    // Two connections that copy from each other would wait for ever.
    if (!connection->lockObject().tryLock()) {
        return failOn(item, ErrorCode::ConnectionLockFailed);
    }
    const std::lock_guard lock(*connection, std::adopt_lock);
    const LOB::Ptr source = LOB::find(serial);
    if (!source || !source->isOpen()) {
        return failOn(item, ErrorCode::InvalidLob);
    }
    if (source->getDataHostType() != bound.info().pieceType) {
        return failOn(item, ErrorCode::LobCopyTypeMismatch, getColumn());
    }
    return readFully(*source, item);
}

Corvane_Retcode WriteLOBCopy::readFully(LOB& source, ConnectionItem& item) {
    const TranslatorCall call(item, "WriteLOBCopy::readFully");
    Diagnostics& ofOwner = source.getOwner().diagnostics();
    Diagnostics& ofHost = source.getHost().hostItem().diagnostics();
    ofOwner.clear();
    ofHost.clear();

    const Corvane_HostType hostType = source.getDataHostType();
    const long long length = source.getLength();
    if (length < 0 || length > LLONG_MAX / bytesPerPosition(hostType)) {
        return call.returns(failOn(item, ErrorCode::LobCopyInvalidLength, length));
    }
    const long long capacity = length * bytesPerPosition(hostType);
    m_buffer =
        zemtc::make_buffer<unsigned char>(item.getAllocator(), static_cast<std::size_t>(std::max(capacity, 1LL)));
    long long bytes = 0;
    if (source.getAllData(m_buffer.get(), bytes, capacity) != CORVANE_OK) {
        ofOwner.assignIfDestEmpty(ofHost);
        failOn(item, ErrorCode::LobReadFailed, getColumn());
        item.error().add(ofOwner.errors);
        return call.returns(CORVANE_NOT_OK);
    }
    return call.returns(setPiece({hostType, m_buffer.get(), bytes}, /*dropsPartialUnit=*/false, item));
}

}  // namespace Corvane::Conversion
