// The options of a commit and of the requests of a distributed (XA) transaction.
#pragma once

#include <cstdint>

#include "protocol/OptionsPart.hpp"

namespace Communication::Protocol {

/// The one option, a BOOLEAN, is written with `addBoolOption` and not counted: the server gets the argument count 0.
enum class CommitOptionsEnum : std::uint8_t { Option1 = 1 };

class CommitOptionsPart : public OptionsPart<CommitOptionsEnum> {
public:
    using OptionsPart::OptionsPart;
};

enum class XATransactionInfoEnum : std::uint8_t {
    Flags = 1,         ///< INT
    OnePhase = 3,      ///< BOOLEAN
    NumberOfXIDs = 4,  ///< BIGINT
    XIDList = 5,       ///< BSTRING of `TransactionIdentifierInfo` records
};

class XATransactionInfoPart : public OptionsPart<XATransactionInfoEnum> {
public:
    using OptionsPart::OptionsPart;
};

/// An XID as it travels. It is copied into and out of a part, where it lies at any alignment.
struct TransactionIdentifierInfo {
    std::int32_t formatID = 0;
    std::int32_t gtrid_length = 0;
    std::int32_t bqual_length = 0;
    char data[128] = {};  ///< The global transaction id and, right after it, the branch qualifier.
};
static_assert(sizeof(TransactionIdentifierInfo) == 140);

}  // namespace Communication::Protocol
