#include "Interfaces/Corvane/Conversion/HostDateTime.hpp"

#include "BasisClient/StringUtil.hpp"

namespace Corvane::Conversion {

DateTimeText::DateTimeText(const BoundValue& value, Fields fields) {
    const auto shown = [fields](std::uint16_t field) {
        return fields == Fields::Signed ? int{static_cast<std::int16_t>(field)} : int{field};
    };
    if (value.hostType == CORVANE_HOSTTYPE_DATE) {
        const auto date = value.load<tagDATE_STRUCT>();
        m_length = BasisClient::snprintf(m_text.data(), m_text.size(), "%.04d-%.02d-%.02d", date.year,
                                         shown(date.month), shown(date.day));
    } else if (value.hostType == CORVANE_HOSTTYPE_TIME) {
        const auto time = value.load<tagSQL_TIME_STRUCT>();
        m_length = BasisClient::snprintf(m_text.data(), m_text.size(), "%.02d:%.02d:%.02d", shown(time.hour),
                                         shown(time.minute), shown(time.second));
    } else {
        const auto stamp = value.load<tagSQL_TIMESTAMP_STRUCT>();
        m_length = BasisClient::snprintf(m_text.data(), m_text.size(), "%.04d-%.02d-%.02d %.02d:%.02d:%.02d.%.09d",
                                         stamp.year, shown(stamp.month), shown(stamp.day), shown(stamp.hour),
                                         shown(stamp.minute), shown(stamp.second), static_cast<int>(stamp.fraction));
    }
}

}  // namespace Corvane::Conversion
