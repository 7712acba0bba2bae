#include "Interfaces/Corvane/Conversion/TranslatorCall.hpp"

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::Conversion {

InterfacesCommon::TraceStreamer* TranslatorCall::prepare(const ConnectionItem& item, const char* prefix,
                                                         const char* operation) noexcept {
    if (operation == nullptr) {
        return nullptr;
    }
    BasisClient::snprintf(m_name, sizeof(m_name), "%s%s", prefix, operation);
    return streamerOf(item);
}

}  // namespace Corvane::Conversion
