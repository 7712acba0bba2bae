#pragma once

#include <cstdint>
#include <span>

#include "Interfaces/Corvane/impl/statement/TranslatorCollection.hpp"
#include "protocol/Numbers.hpp"
#include "zemt/shared_ptr.hpp"

namespace Corvane {

/// The columns of a result. Made once from a RESULTSETMETADATA part and never changed, so that whoever holds it can go
/// on while the statement is prepared anew.
class ColumnDescription : public TranslatorCollection {
public:
    using Ptr = zemtc::shared_ptr<const ColumnDescription>;
    using TypeCode = Communication::Protocol::DataTypeCodeEnum;

    /// Returns an empty pointer, with the error on `item`, for a part that counts more columns than it holds, and for
    /// an encrypted column whose key can't be had.
    static Ptr create(const Communication::Protocol::Part& part, ConnectionItem& item);

    /// For `create`.
    ColumnDescription(const Communication::Protocol::Part& part, ConnectionItem& item);

    /// The types by which the values of a row are measured: an encrypted column is a VARBINARY.
    std::span<const TypeCode> typeCodes() const noexcept { return {m_typeCodes.data(), m_typeCodes.size()}; }
    /// The bytes that a row is expected to take at most.
    std::uint64_t estimatedRowSize() const noexcept { return m_estimatedRowSize; }
    bool hasLOBColumn() const noexcept { return m_hasLOBColumn; }

private:
    bool read(const Communication::Protocol::Part& part, ConnectionItem& item);

    zemtc::vector<TypeCode> m_typeCodes;
    std::uint64_t m_estimatedRowSize = 0;
    bool m_hasLOBColumn = false;
};

}  // namespace Corvane
