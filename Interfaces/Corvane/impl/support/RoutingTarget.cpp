#include "Interfaces/Corvane/impl/support/RoutingTarget.hpp"

#include "zemt/ostream.hpp"

namespace Corvane {

using Communication::Protocol::SiteType;
using Communication::Protocol::SMVRRole;

const char* traceNameOf(SiteType siteType) noexcept {
    switch (siteType) {
    case SiteType::NONE: return "[NO SITE]";
    case SiteType::PRIMARY: return "PRIMARY";
    case SiteType::SECONDARY: return "SECONDARY";
    }
    return "[UNKNOWN]";
}

const char* traceNameOf(SMVRRole role) noexcept {
    switch (role) {
    case SMVRRole::NONE: return "[NO SMVR ROLE]";
    case SMVRRole::SOURCE: return "SOURCE";
    case SMVRRole::REPLICA: return "REPLICA";
    }
    return "[UNKNOWN]";
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const ServerSiteReplicaVolumeID& id) {
    if (!id.isValid()) {
        return stream << "[NOT VALID]";
    }
    stream << "SITE:" << id.site();
    if (id.replica() != 0) {
        stream << " REPLICA:" << id.replica();
    }
    return stream << " VOLUME:" << id.volume();
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const SiteTypeReplicaRoleVolumeID& target) {
    if (!target.isValid()) {
        return stream << "[NOT VALID]";
    }
    if (target.siteType != SiteType::NONE) {
        stream << "SITE_TYPE:";
    }
    stream << traceNameOf(target.siteType);
    if (target.smvrRole != SMVRRole::NONE) {
        stream << " SMVR_ROLE:" << traceNameOf(target.smvrRole);
    }
    stream << " VOLUME:" << target.volumeID;
    if (target.notFoundInTopology) {
        stream << " [SITE OR ROLE WAS NOT FOUND IN TOPOLOGY]";
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const zemtc::set<SiteTypeReplicaRoleVolumeID>& targets) {
    const char* separator = "";
    for (const SiteTypeReplicaRoleVolumeID& target : targets) {
        stream << separator << target;
        separator = ", ";
    }
    return stream;
}

}  // namespace Corvane
