#include "Authentication/Client/Manager/EvalStatus.hpp"

#include "zemt/ostream.hpp"

namespace Authentication::Client {

const char* getEvalStatusText(EvalStatus status) noexcept {
    switch (status) {
    case EvalStatus::Initial: return "Initial";
    case EvalStatus::VerifierRequest: return "VerifierRequest";
    case EvalStatus::Continue: return "Continue";
    case EvalStatus::Final: return "Final";
    case EvalStatus::Complete: return "Complete";
    case EvalStatus::Error: return "Error";
    }
    return "(Unknown)";
}

zemtc::ostream& operator<<(zemtc::ostream& stream, EvalStatus status) {
    return stream << getEvalStatusText(status);
}

}  // namespace Authentication::Client
