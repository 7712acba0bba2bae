#include "Authentication/Shared/Manager/Trace.hpp"

using DiagnoseClient::TraceTopic;

constinit TraceTopic TRACE_AUTHENTICATION("Authentication", "Detailed information about authentication processes");
constinit TraceTopic TRACE_AUTHENTICATION_CODEC("AuthenticationCodec",
                                                "Detailed information about authentication SQL codec");

namespace {

/// Never unregisters the topics: threads that outlive `main` still trace on them.
struct TopicInitializer {
    TopicInitializer() {
        TRACE_AUTHENTICATION.init();
        TRACE_AUTHENTICATION_CODEC.init();
    }
} const topicInitializer;

}  // namespace
