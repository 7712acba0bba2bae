// `Corvane_LOB`. Its variable may have outlived the handle and the owner, so nothing is touched before its number has
// been found among the living ones.
#include <mutex>

#include "Interfaces/Corvane/impl/api/Frame.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"
#include "Interfaces/Corvane/impl/lob/values/ReadLOBHost.hpp"

namespace Corvane {
namespace {

using namespace api;
using Encoding = Corvane_StringEncodingType::Encoding;

static_assert(sizeof(Corvane_LOB) == sizeof(LOBData) && std::is_trivially_copyable_v<Corvane_LOB>);

struct LOBs {
    using Item = ConnectionItem;
    static constexpr const char* CLASS_NAME = "Corvane_LOB";
    static constexpr auto ITEM_TYPE = Corvane_PassportEventData::ITEM_LOB;
};

/// One call on a variable.
class LOBFrame {
public:
    LOBFrame(std::uint64_t serial, const Corvane_LOB* variable, const char* method = __builtin_FUNCTION()) noexcept
        : m_variable(variable), m_method(method) {
        if (Connection* const connection = LOB::findConnection(serial)) {
            m_lock = std::unique_lock(*connection);
            m_lob = LOB::find(serial);
        }
    }

    /// Returns `operation(handle)` for a handle that is open, and `invalid` for any other.
    template <unsigned Rules, class Result, class Operation>
    Result run(Result invalid, Result failure, const Operation& operation) const noexcept {
        return runOnAny<Rules>(invalid, failure, [&](LOB& lob) { return lob.isOpen() ? operation(lob) : invalid; });
    }
    /// The same for the observed calls. With `HeedsHost` a warning of the handle's host counts like one of its owner.
    template <bool HeedsHost = true, class Operation>
    Corvane_Retcode observe(const Operation& operation) const noexcept {
        return run<OBSERVED>(CORVANE_INVALID_OBJECT, CORVANE_NOT_OK,
                             [&](LOB& lob) { return withWarnings(lob, operation(lob), HeedsHost); });
    }

    Corvane_Retcode put(const void* data, const long long* indicator, std::optional<Encoding> encoding) const noexcept {
        return observe([&](LOB& lob) {
            if (lob.getOwner().getPutvalHost() == nullptr) {
                lob.getOwner().error().setRuntimeError(lob.getOwner(), ErrorCode::InvalidLob);
                return CORVANE_NOT_OK;
            }
            return lob.putData(data, indicator, encoding);
        });
    }

    /// Returns `operation(handle)` for a living handle, whatever its state.
    template <unsigned Rules, class Result, class Operation>
    Result runOnAny(Result invalid, Result failure, const Operation& operation) const noexcept {
        if (!m_lob) {
            return invalid;
        }
        const auto operate = [&](ConnectionItem& owner) -> Result {
            LOBHost& host = m_lob->getHost();
            if (Connection& connection = *owner.getConnection(); filtersByStatementHash(connection)) {
                connection.ownTracer().setCurrentStatementHash(host.getStatementHashDirectForLOB());
            }
            Diagnostics& ofHost = host.hostItem().diagnostics();
            ofHost.clear();
            const Result result = operation(*m_lob);
            if (ofHost.errors && &ofHost != &owner.diagnostics()) {
                owner.diagnostics().assignIfDestEmpty(ofHost);
            }
            return result;
        };
        return frame().run<Rules | CLEARS | KEEPS_HASH>(operate, failure);
    }

    static Corvane_Retcode withWarnings(LOB& lob, Corvane_Retcode result, bool heedsHost) noexcept {
        return modifyReturnCodeForWarningAPI(lob.getOwner(), result, heedsHost ? &lob.getHost().hostItem() : nullptr);
    }

    /// It has no item unless the handle lives.
    BasicFrame<LOBs> frame() const noexcept {
        return {m_lob ? &m_lob->getOwner() : static_cast<ConnectionItem*>(nullptr), m_variable, m_method};
    }
    bool isAlive() const noexcept { return static_cast<bool>(m_lob); }

private:
    const Corvane_LOB* m_variable;
    const char* m_method;
    std::unique_lock<Connection> m_lock;
    LOB::Ptr m_lob;  ///< The call may lose its session, and the host lets go of the handle then.
};

/// Observers call this, from inside a call that holds the lock, so it takes none.
template <class Getter>
long long peek(std::uint64_t serial, const void* owner, Getter getter) noexcept {
    return LOB::findConnection(serial) != nullptr ? getter(*static_cast<const ConnectionItem*>(owner)) : 0;
}

}  // namespace

Corvane_Retcode Corvane_LOB::putData(void* data, long long* lengthIndicator) {
    return LOBFrame(m_handle, this).put(data, lengthIndicator, std::nullopt);
}

Corvane_Retcode Corvane_LOB::putData(void* data, long long* lengthIndicator, Encoding encoding) {
    return LOBFrame(m_handle, this).put(data, lengthIndicator, encoding);
}

Corvane_Retcode Corvane_LOB::getData(void* buffer, long long* lengthIndicator, long long size, bool terminate) {
    return LOBFrame(m_handle, this).observe</*HeedsHost=*/false>([&](LOB& lob) {
        return lob.getData(buffer, lengthIndicator, size, std::nullopt, terminate);
    });
}

Corvane_Retcode Corvane_LOB::getData(void* buffer, long long* lengthIndicator, long long size, long long position,
                                     bool terminate) {
    return LOBFrame(m_handle, this).observe([&](LOB& lob) {
        return lob.getData(buffer, lengthIndicator, size, position, terminate);
    });
}

Corvane_Retcode Corvane_LOB::getData(void* buffer, long long* lengthIndicator, long long size, long long startPosition,
                                     void* pattern, long long patternLength, long long* foundPosition, bool terminate) {
    return LOBFrame(m_handle, this).observe([&](LOB& lob) {
        return lob.getData(buffer, lengthIndicator, size, startPosition, pattern, patternLength, foundPosition,
                           terminate);
    });
}

Corvane_Retcode Corvane_LOB::close() {
    return LOBFrame(m_handle, this).observe([](LOB& lob) { return lob.close(); });
}

long long Corvane_LOB::getLength() {
    return LOBFrame(m_handle, this).run<PLAIN>(-1LL, -1LL, [](LOB& lob) { return lob.getLength(); });
}

long long Corvane_LOB::getPosition() {
    return LOBFrame(m_handle, this).run<PLAIN>(0LL, 0LL, [](LOB& lob) { return lob.getPosition(); });
}

Corvane_Retcode Corvane_LOB::setKeepAlive(bool keepAlive) {
    return LOBFrame(m_handle, this).runOnAny<PLAIN>(CORVANE_INVALID_OBJECT, CORVANE_NOT_OK, [&](LOB& lob) {
        LOBData variable = lob.variable();
        const Corvane_Retcode result =
            lob.getOwner().getGetvalHost()->setKeepAlive(keepAlive, lob, variable, /*quiet=*/false);
        m_handle = variable.handle;
        m_owner = variable.item;
        return LOBFrame::withWarnings(lob, result, /*heedsHost=*/true);
    });
}

long long Corvane_LOB::getPreferredDataSize() {
    constexpr long long WITHOUT_CONNECTION = 0x7FFFFFFE;
    const LOBFrame call(m_handle, this);
    if (!call.isAlive()) {
        return WITHOUT_CONNECTION;
    }
    return call.frame().run<KEEPS_HASH>(
        [](ConnectionItem& /*owner*/) -> long long { return Connection::getPreferredLOBSize(); }, WITHOUT_CONNECTION);
}

long long Corvane_LOB::peekServerProcessingTime() const {
    return peek(m_handle, m_owner, [](const ConnectionItem& owner) { return owner.getServerProcessingTime(); });
}

long long Corvane_LOB::peekServerCPUTime() const {
    return peek(m_handle, m_owner, [](const ConnectionItem& owner) { return owner.getServerCPUTime(); });
}

long long Corvane_LOB::peekServerMemoryUsage() const {
    return peek(m_handle, m_owner, [](const ConnectionItem& owner) { return owner.getServerMemoryUsage(); });
}

}  // namespace Corvane
