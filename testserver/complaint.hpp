// What the server has to say about a request that isn't as it must be.
#pragma once

#include <cstdint>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

namespace testserver {

struct Complaint {
    std::size_t connection = 0;  ///< Counted from 1.
    std::size_t request = 0;     ///< Counted from 1; 0 is the info exchange.
    std::size_t offset = 0;      ///< In the request, decompressed.
    std::string subject;
    std::string found;
    std::string expected;
};

inline std::ostream& operator<<(std::ostream& out, const Complaint& complaint) {
    return out << "connection " << complaint.connection << ", request " << complaint.request << ", offset "
               << complaint.offset << ": " << complaint.subject << " is " << complaint.found << ", expected "
               << complaint.expected;
}

/// Gathers the complaints about one request. They are shown to people: never put a proof or a cookie into one.
class Findings {
public:
    /// Findings that are not wanted stay empty, and a check that only complains may be left out.
    explicit Findings(bool wanted) : m_wanted(wanted) {}

    bool areWanted() const { return m_wanted; }

    void add(std::size_t offset, std::string subject, std::string found, std::string expected) {
        if (m_wanted) {
            m_complaints.push_back({0, 0, offset, std::move(subject), std::move(found), std::move(expected)});
        }
    }

    /// Complains unless the two numbers are equal, and says whether they are.
    bool expect(std::size_t offset, const char* subject, std::int64_t found, std::int64_t expected) {
        if (m_wanted && found != expected) {
            add(offset, subject, std::to_string(found), std::to_string(expected));
        }
        return found == expected;
    }

    std::vector<Complaint> take() { return std::exchange(m_complaints, {}); }

private:
    bool m_wanted;
    std::vector<Complaint> m_complaints;
};

/// Numbers as a complaint lists them: "29, 67, 33".
template <class Numbers>
std::string listed(const Numbers& numbers) {
    std::string text;
    for (const auto number : numbers) {
        text += text.empty() ? "" : ", ";
        text += std::to_string(static_cast<int>(number));
    }
    return text.empty() ? "none" : text;
}

}  // namespace testserver
