#pragma once

#include <cstdint>

#include "BasisClient/Diagnose/TraceTopic.hpp"
#include "zemt/string.hpp"

namespace Authentication {

/// A major and a minor status code, of which 0 means none, and a prefix for their text. One thread uses a record.
class Error {
public:
    explicit Error(zemtc::allocator& allocator) : Error(allocator, "Authentication error: ") {}
    virtual ~Error() = default;

    std::uint32_t getMajorCode() const noexcept { return m_majorCode; }
    std::uint32_t getMinorCode() const noexcept { return m_minorCode; }

    // Each of these replaces `text`.

    virtual void getPrefix(zemtc::string& text) const { text.assign(m_prefix.view()); }
    /// What the code means; here just the code.
    virtual void getMajorString(zemtc::string& text) const { getMajorCodeAsString(text); }
    virtual void getMinorString(zemtc::string& text) const { getMinorCodeAsString(text); }
    /// Nothing for 0, and both readings of a code whose top bit is set: "4294967295/-1".
    void getMajorCodeAsString(zemtc::string& text) const { writeCode(m_majorCode, text); }
    void getMinorCodeAsString(zemtc::string& text) const { writeCode(m_minorCode, text); }

    /// The prefix and `Major: "TEXT [CODE]", minor: "TEXT [CODE]"`. Leaves `text` alone when both codes are 0.
    virtual void toString(zemtc::string& text) const;

    /// If the topic is on at this level, takes `prefix` (null: none) for good and traces the record. Else does nothing.
    virtual void trace(DiagnoseClient::TraceLevel level, const char* prefix, const char* file, unsigned int line);

protected:
    Error(zemtc::allocator& allocator, const char* prefix) : m_allocator(allocator), m_prefix(prefix, allocator) {}

    std::uint32_t m_majorCode = 0;
    std::uint32_t m_minorCode = 0;
    zemtc::allocator& m_allocator;

private:
    static void writeCode(std::uint32_t code, zemtc::string& text);

    zemtc::string m_prefix;
};

}  // namespace Authentication
