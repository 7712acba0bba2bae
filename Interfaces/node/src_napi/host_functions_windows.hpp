#pragma once

namespace orvik_talvo_client_2_28_20 {

/// Whether the program that has loaded the library exports Node-API. Without that, none of its functions may be called.
bool isHostedByNode();

}  // namespace orvik_talvo_client_2_28_20
