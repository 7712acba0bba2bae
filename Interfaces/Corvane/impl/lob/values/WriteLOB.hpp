// One large object on its way to the server. It writes three things:
//
//     its descriptor, into its row:   type code (1), options (1), length (4), offset of the data in the part (4)
//     what fits of its data, after the rows of that part
//     the rest, into WRITELOB requests, once the server has named it
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "Interfaces/Corvane/Conversion/BoundValue.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/lob/values/LocatorID.hpp"
#include "protocol/LOBParts.hpp"
#include "protocol/ParametersPart.hpp"

namespace Corvane::Conversion {

/// Bytes are copied and text is converted to CESU-8, both straight from the application's buffer into the part. Nothing
/// is carried from one piece to the next, so each must end with a whole character. Errors go to the item of each call.
class WriteLOB {
public:
    using ParametersPart = Communication::Protocol::ParametersPart;
    using WriteLOBRequestPart = Communication::Protocol::WriteLOBRequestPart;
    using TypeCode = Communication::Protocol::DataTypeCodeEnum;

    static constexpr std::uint32_t DESCRIPTOR_SIZE = 10;

    /// Where the data comes from.
    enum class Source : std::uint8_t {
        Bound,          ///< All of it is at hand.
        DataAtExecute,  ///< Pieces, while the statement is executing.
        Handle,         ///< Pieces, after it has executed.
    };

    struct Origin {
        std::uint32_t column = 0;  ///< The index of the parameter.
        std::int64_t row = 0;      ///< From 1.
        TypeCode dataType = TypeCode::BLOB;
        bool deferData = false;  ///< No data goes after the rows.
    };

    /// `value` is not NULL. Its indicator and its host type tell the source.
    WriteLOB(const Origin& origin, const BoundValue& value, ConnectionItem& item);
    WriteLOB(const WriteLOB&) = delete;
    WriteLOB& operator=(const WriteLOB&) = delete;
    virtual ~WriteLOB() = default;

    std::uint32_t getColumn() const noexcept { return m_origin.column; }
    std::int64_t getRow() const noexcept { return m_origin.row; }
    Source getSource() const noexcept { return m_source; }
    /// Whether the last data is in a request.
    bool isFinished() const noexcept { return m_lastData; }
    /// The bytes of the current piece that have gone into requests.
    long long getBytesTaken() const noexcept { return static_cast<long long>(m_taken); }

    const LocatorID& getLocator() const noexcept { return m_locator; }
    void setLocator(const LocatorID& locator) noexcept { m_locator = locator; }

    /// Notes that the server's value may have a hole. From now on every call fails, so that it is never finished.
    void invalidate() noexcept { m_isInvalid = true; }
    bool isInvalid() const noexcept { return m_isInvalid; }

    /// Adds the descriptor to the open row. Returns CORVANE_BUFFER_FULL, without an error, when it doesn't fit.
    Corvane_Retcode putExecuteDescriptor(ParametersPart& part, ConnectionItem& item);

    /// Takes the next piece, of BINARY or a text type. Its bytes must stay until the transfers have taken them.
    Corvane_Retcode setData(const BoundValue& piece, ConnectionItem& item);
    /// Takes an empty piece, for a transfer that only ends the value.
    Corvane_Retcode setDataEnd(ConnectionItem& item);

    // The transfers go on with the current piece, and with `closeAtEnd` end the value after it. They return
    // CORVANE_DATA_TRUNC when the part is full first, and CORVANE_NEED_DATA before the first piece of data at execute.

    /// For the part with the descriptor, whose rows are committed. `reserve` bytes of it stay free. No other value's
    /// data may come between two transfers.
    Corvane_Retcode transferStream(ParametersPart& part, ConnectionItem& item, bool closeAtEnd, std::uint32_t reserve);
    /// Adds one entry, or none when it fails or nothing fits.
    Corvane_Retcode transferStream(WriteLOBRequestPart& part, ConnectionItem& item, bool closeAtEnd);

protected:
    /// Called before a transfer while there is no piece yet. Gives that to `setPiece`.
    virtual Corvane_Retcode loadBoundData(ConnectionItem& item);
    /// Works out where the piece ends. With `dropsPartialUnit` a last unit that is cut off is left out.
    Corvane_Retcode setPiece(const BoundValue& piece, bool dropsPartialUnit, ConnectionItem& item);

    const BoundValue& boundValue() const noexcept { return m_bound; }
    void setSource(Source source) noexcept { m_source = source; }

private:
    struct Filled {
        std::uint32_t length;
        bool isDone;  ///< All of the piece has been taken.
    };

    Corvane_Retcode checkUsable(ConnectionItem& item) const;
    Corvane_Retcode prepareTransfer(ConnectionItem& item);
    /// Copies or converts what fits. Returns nothing, with the error, for malformed text.
    std::optional<Filled> fill(std::span<unsigned char> room, ConnectionItem& item);
    /// Returns the options for the data that was just written.
    Communication::Protocol::LOBOptions conclude(const Filled& filled, bool closeAtEnd) noexcept;

    Origin m_origin;
    BoundValue m_bound;
    Source m_source = Source::Bound;
    LocatorID m_locator;
    std::uint32_t m_descriptorOffset = 0;  ///< In the data of its part, which may move.
    bool m_lastData = false;
    bool m_isInvalid = false;

    Corvane_HostType m_pieceType = CORVANE_HOSTTYPE_NOT_SET;  ///< Not set before the first piece.
    std::span<const unsigned char> m_piece;
    std::size_t m_taken = 0;
};

}  // namespace Corvane::Conversion
