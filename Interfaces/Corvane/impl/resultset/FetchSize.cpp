#include "Interfaces/Corvane/impl/resultset/FetchSize.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

void FetchSize::set(std::int64_t rows, const Inputs& inputs) {
    if (rows > 0) {
        m_rows = inputs.allowsLargeSizes ? rows : std::min(rows, MAX_SHORT);
        m_isDynamic = false;
    } else if (inputs.setting > 0) {
        m_rows = inputs.setting;
        m_isDynamic = false;
    } else if (!m_isDynamic) {
        m_isDynamic = true;
        updateDynamicFetchSize(inputs);
    }
}

void FetchSize::updateDynamicFetchSize(const Inputs& inputs) {
    const InterfacesCommon::TracedCall call(streamerOf(m_item), "ResultSet::updateDynamicFetchSize", &m_item);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "estRowSizeFromDescribe=" << inputs.estimatedRowSize << zemtc::endl;
    }
    if (m_weightedAvgRowSize == 0) {
        m_weightedAvgRowSize = inputs.estimatedRowSize;
    }
    if (!inputs.hasChunk) {
        return;
    }
    if (inputs.averageRowSize == 0) {
        setFetchSizeBasedOnRowSize(inputs.estimatedRowSize, inputs);
    } else {
        // One chunk of unusual rows moves the size only part of the way.
        m_weightedAvgRowSize = (inputs.estimatedRowSize + 10 * m_weightedAvgRowSize + 9 * inputs.averageRowSize) / 20;
        setFetchSizeBasedOnRowSize(m_weightedAvgRowSize, inputs);
    }
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "avgRowSize=" << inputs.averageRowSize << zemtc::endl;
        if (inputs.averageRowSize != 0) {
            *stream << "m_weightedAvgRowSize=" << m_weightedAvgRowSize << zemtc::endl
                    << "m_fetchsize=" << m_rows << zemtc::endl;
        }
    }
}

void FetchSize::setFetchSizeBasedOnRowSize(std::uint64_t rowSize, const Inputs& inputs) noexcept {
    const std::uint64_t fitting = rowSize != 0 ? inputs.packetSize / rowSize : 0;
    const std::uint64_t limit = inputs.allowsLargeSizes ? INT32_MAX : MAX_SHORT;
    m_rows = static_cast<std::int64_t>(std::clamp<std::uint64_t>(fitting, 1, limit));
}

}  // namespace Corvane
