#pragma once

#include <algorithm>

#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Authentication::GSS {

/// The object identifier of a mechanism.
class Oid {
public:
    Oid(const char* dottedText, zemtc::allocator& allocator) : m_dottedText(dottedText, allocator) {}

    bool operator==(const Oid& other) const noexcept { return m_dottedText.view() == other.m_dottedText.view(); }

    bool containedIn(const zemtc::vector<Oid>& list) const noexcept {
        return std::find(list.begin(), list.end(), *this) != list.end();
    }

private:
    zemtc::string m_dottedText;
};

}  // namespace Authentication::GSS
