#pragma once

#include "Authentication/Shared/GSS/Oid.hpp"

namespace Authentication::GSS {

/// The process-wide access to the GSS library. The client doesn't load that library yet, so there are no mechanisms.
class Manager {
public:
    static Manager& getInstance() noexcept {
        static constinit Manager instance;
        return instance;
    }

    zemtc::vector<Oid> getProvidedMechanisms(zemtc::allocator& allocator) const {
        return zemtc::vector<Oid>(allocator);
    }
};

}  // namespace Authentication::GSS
