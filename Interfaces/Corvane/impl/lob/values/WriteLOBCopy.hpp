#pragma once

#include "Interfaces/Corvane/impl/lob/values/WriteLOB.hpp"
#include "zemt/memory.hpp"

namespace Corvane {
class LOB;
}

namespace Corvane::Conversion {

/// A write-LOB whose one piece is all of another large object. It reads that into memory before its first transfer.
class WriteLOBCopy final : public WriteLOB {
public:
    /// The data of `value` is the application's `LOBData`.
    WriteLOBCopy(const Origin& origin, const BoundValue& value, ConnectionItem& item) : WriteLOB(origin, value, item) {
        setSource(Source::Bound);
    }

private:
    // These need the source's connection, and so are defined one folder up.
    Corvane_Retcode loadBoundData(ConnectionItem& item) override;
    Corvane_Retcode readFully(LOB& source, ConnectionItem& item);

    zemtc::auto_ptr<unsigned char> m_buffer;
};

}  // namespace Corvane::Conversion
