#pragma once

#include "testserver/script.hpp"

namespace testserver {

/// A request while the server works on it.
struct Work {
    const Request& request;
    const Plan& plan;
    Findings& findings;
};

}  // namespace testserver
