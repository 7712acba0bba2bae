#pragma once

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/node/src_napi/quenda.hpp"

namespace orvik_talvo_client_2_28_20 {

/// Whose session it is. They travel with the sessions of an explicit pool; the C API gets them as connect properties.
struct Credentials {
    static constexpr auto kEncoding = Corvane::EncodedString::Encoding::UTF8;

    Corvane::EncodedString _user{kEncoding, node_global_allocator()};
    Corvane::EncodedString _password{kEncoding, node_global_allocator(), /*secure=*/true};
};

}  // namespace orvik_talvo_client_2_28_20
