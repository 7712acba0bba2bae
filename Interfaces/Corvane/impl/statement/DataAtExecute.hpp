#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/impl/statement/Attempts.hpp"
#include "Interfaces/Corvane/impl/statement/ParameterDescription.hpp"
#include "protocol/ParametersPart.hpp"

namespace Corvane {

class LOBUpload;
struct Parameter;

namespace Conversion {
class WriteLOB;
}

/// The execution of one row whose values, or some of them, the application hands over in pieces. Its request stays
/// open between the calls, and the row is never sent twice.
///
/// The row must be complete before the data of a large object can follow it, so those are asked for last. A piece of
/// an ordinary value grows the packet. One of a large object fills it; then it is sent, and all that follows goes in
/// WRITELOB requests.
class DataAtExecute {
public:
    /// Whether the execution of `statement`, whose inputs are bound, needs this class.
    static bool isWantedBy(const PreparedStatement& statement) noexcept;

    DataAtExecute(PreparedStatement& statement, std::uint32_t timeout) noexcept;

    /// Opens the request. Returns CORVANE_NEED_DATA, or fails.
    Corvane_Retcode begin();

    /// Returns whether `index` is 0 or names the parameter that is due; else false, with the error.
    bool isNext(std::int32_t index);
    /// Ends the current value. Returns CORVANE_NEED_DATA with the next one, or else the result of the execution.
    Corvane_Retcode nextParameter(std::int32_t& index, void*& address);

    /// Whether `nextParameter` has asked for a value.
    bool hasCurrentParameter() const noexcept { return m_asked != 0; }
    /// Returns CORVANE_NO_DATA_FOUND for an empty piece of a large object, which is no failure.
    Corvane_Retcode putData(const void* data, const long long* indicator);

private:
    /// What is known of the value that is coming.
    struct Current {
        std::uint32_t index = 0;
        bool hasPiece = false;
        bool nullOrDefault = false;
        bool integral = false;
    };

    const Conversion::Translator& translatorOf(std::uint32_t index) const noexcept;
    const Parameter& bindingOf(std::uint32_t index) const noexcept;
    LOBUpload& upload() const noexcept;
    Conversion::WriteLOB& currentWriteLOB() const noexcept;

    bool plan();
    /// Converts the bound values before the parameter `index`. For 0 it completes the row.
    bool writeRowUpTo(std::uint32_t index);
    /// For a large object that comes in pieces.
    bool addDescriptor(std::uint32_t index);
    bool closeCurrentPutData();
    Corvane_Retcode putPiece(const void* data, const long long* indicator);
    bool makeRoom(const void* data, const long long* indicator);
    Corvane_Retcode putLOBPiece(const void* data, const long long* indicator);
    bool sendRequest();
    bool moveRowTo(StatementRequest& request);

    PreparedStatement& m_statement;
    std::uint32_t m_timeout;
    Attempts m_attempts;
    StatementRequest m_request;  ///< Holds the row until that is complete, and is never sent itself.
    Communication::Protocol::ParametersPart m_part;
    ReplyPacket m_reply;
    ParameterDescription::Ptr m_description;

    zemtc::vector<std::uint32_t> m_order;  ///< The indexes of the values that come in pieces, as they are asked for.
    std::size_t m_asked = 0;               ///< How many of them have been.
    std::size_t m_written = 0;             ///< The inputs that are in the row, or are being put there.
    bool m_isRowComplete = false;
    bool m_isSent = false;
    Current m_current;
};

}  // namespace Corvane
