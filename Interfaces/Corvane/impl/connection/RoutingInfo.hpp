#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Communication::Protocol {
class RequestSegment;
enum class ClientRoutingInfoDescriptionType : std::int32_t;
}  // namespace Communication::Protocol

namespace Corvane {

/// A connection's remarks on why statements went where they did, which wait for a request to take them to the server.
class RoutingInfo : public ConnectionItem {
public:
    using Type = Communication::Protocol::ClientRoutingInfoDescriptionType;

    struct Entry {
        Type type;
        zemtc::string text;
        bool flag;  ///< Goes to the server as it is.
    };

    static constexpr std::size_t MAX_ENTRIES = 5;

    RoutingInfo(Connection& connection, zemtc::allocator& allocator) noexcept;
    /// Without a connection. The tracer may be null.
    RoutingInfo(zemtc::allocator& allocator, Tracer* tracer) noexcept
        : ConnectionItem(allocator, tracer, false, false), m_entries(allocator) {}

    /// Drops a remark that is there already, and all beyond `MAX_ENTRIES`. A null text is the empty one.
    virtual void add(Type type, const char* text, bool flag);

    /// Adds a CLIENT ROUTING INFO part, unless there are no remarks; they stay until `clear`. When they don't fit, it
    /// returns CORVANE_BUFFER_FULL with the error and forgets them, or they would fail every later request too.
    virtual Corvane_Retcode addRoutingInfoPart(Communication::Protocol::RequestSegment& segment, ConnectionItem& item,
                                               Diagnostics& diagnostics);

    virtual void clear() { m_entries.clear(); }
    virtual const zemtc::vector<Entry>& list() const { return m_entries; }

private:
    zemtc::vector<Entry> m_entries;
};

}  // namespace Corvane
