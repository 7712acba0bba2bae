#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/impl/settings/ClientInfo.hpp"
#include "Interfaces/Corvane/impl/transport/PhysicalConnection.hpp"
#include "zemt/map.hpp"

namespace Corvane {

/// The server sessions of one logical connection, by client connection id and by routing target. One of them is the
/// anchor, the session of the connect or of the latest switch to another user. Used under the lock of the connection.
class PhysicalConnectionSet final : public ClientInfo::Owner {
public:
    using Member = zemtc::shared_ptr<PhysicalConnection>;
    using Members = zemtc::map<std::int32_t, Member>;

    /// The owner may be null.
    PhysicalConnectionSet(const RuntimeItem& item, PhysicalConnectionOwner* owner);
    PhysicalConnectionSet(const PhysicalConnectionSet&) = delete;
    PhysicalConnectionSet& operator=(const PhysicalConnectionSet&) = delete;
    /// Closes all members, and asks nothing of the owner any more.
    ~PhysicalConnectionSet();

    /// Replaces a member with the same id. The first session of a target stays the one that serves it. Throws
    /// `zemtc::bad_alloc`, and then leaves the set as it was.
    void addConnection(const Member& connection);
    void addAnchorConnection(const Member& connection);

    /// Closes a member and takes it out; its traffic goes on counting. Does nothing for an unknown id.
    void removeConnection(std::int32_t clientConnectionID);
    /// The traffic of the members that these two close no longer counts.
    void closeAllQSROrSMVRRouted();
    void closeAll();

    /// Makes a member the anchor, and leaves the others to what has begun on them: a further use of their targets opens
    /// new sessions. One with a secondary site or a replica can't be the anchor: then only the targets are forgotten.
    void retireAllBut(std::int32_t clientConnectionID) noexcept;
    /// Whether a member is one of those others.
    bool isRetired(std::int32_t clientConnectionID) const noexcept {
        return clientConnectionID != 0 && clientConnectionID <= m_lastRetiredID &&
               clientConnectionID != m_anchor.connectionID;
    }

    /// Returns an empty pointer for an unknown id.
    Member getConnection(std::int32_t clientConnectionID) const {
        const auto found = m_connections.find(clientConnectionID);
        return found != m_connections.end() ? found->second : Member();
    }
    /// The same without a reference: null, or valid until the set changes.
    PhysicalConnection* find(std::int32_t clientConnectionID) const noexcept {
        const auto found = m_connections.find(clientConnectionID);
        return found != m_connections.end() ? found->second.get() : nullptr;
    }
    /// Returns the id of the member that serves `target`, or 0.
    std::int32_t getConnectionBySiteTypeReplicaRoleVolumeID(const SiteTypeReplicaRoleVolumeID& target) const noexcept;

    /// The members (`first` the id, `second` the session) by ascending id.
    Members::const_iterator begin() const noexcept { return m_connections.begin(); }
    Members::const_iterator end() const noexcept { return m_connections.end(); }
    std::size_t size() const noexcept { return m_connections.size(); }
    bool empty() const noexcept { return m_connections.empty(); }

    // The anchor, as its location was when it became that. Without one: 0, an id that names nothing, and `NONE`.
    std::int32_t getAnchorConnectionID() const noexcept { return m_anchor.connectionID; }
    ServerSiteReplicaVolumeID getAnchorID() const noexcept { return m_anchor.id; }
    Communication::Protocol::SiteType getAnchorSiteType() const noexcept { return m_anchor.siteType; }
    Communication::Protocol::SMVRRole getAnchorSMVRRole() const noexcept { return m_anchor.smvrRole; }
    Member getAnchorConnection() const { return getConnection(m_anchor.connectionID); }

    /// Return whether this holds for at least one member.
    bool isConnected() const;
    bool isCompressed() const noexcept;

    /// Make every member send the session context, or the client info, with its next request.
    void signalChangeOfPrimarySession() noexcept;
    void signalChangeOfClientInfo() override;
    void forgetReportedVariable(const char* name) override;
    bool isPassportSet() const override;

    /// Return the bytes that went over the wire, at most 2^64 - 1.
    std::uint64_t getSentBytes() const noexcept;
    std::uint64_t getReceivedBytes() const noexcept;

    void distTrace(zemtc::ostream& stream) const;

private:
    struct Anchor {
        std::int32_t connectionID = 0;
        ServerSiteReplicaVolumeID id;
        Communication::Protocol::SiteType siteType = Communication::Protocol::SiteType::NONE;
        Communication::Protocol::SMVRRole smvrRole = Communication::Protocol::SMVRRole::NONE;
    };
    using TrafficOf = const Traffic& (PhysicalConnection::*)() const noexcept;

    Tracer* tracer() const;
    void makeAnchor(const PhysicalConnection& session) noexcept;
    /// Erases the entries of `m_connectionsByTarget` whose id fulfils `isMeant`.
    template <class Condition>
    void forgetTargets(Condition isMeant) noexcept;
    /// Closes a member and erases it from both maps.
    void takeOut(std::int32_t clientConnectionID);
    std::uint64_t sumBytes(std::uint64_t removed, TrafficOf traffic) const noexcept;

    PhysicalConnectionOwner* m_owner;
    Members m_connections;
    zemtc::map<SiteTypeReplicaRoleVolumeID, std::int32_t> m_connectionsByTarget;  ///< Holds only ids of members.
    Anchor m_anchor;
    /// All members up to this id are retired, except the anchor. No id is used twice, and later ones are higher.
    std::int32_t m_lastRetiredID = 0;
    std::uint64_t m_removedBytesSent = 0;
    std::uint64_t m_removedBytesReceived = 0;
};

}  // namespace Corvane
