#pragma once

#include "zemt/error_code.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string_fwd.hpp"

namespace zemtc {

/// An exception that carries an `error_code` beside its message. The code's value is its number, `text` its template.
class system_error : public runtime_error {
public:
    system_error() noexcept = default;
    system_error(const char* file, int line, const error_code& code, const string& text) noexcept;
    system_error(const char* file, int line, int value, const error_category& category, const string& text) noexcept
        : system_error(file, line, error_code(value, category), text) {}
    ZEMT_DECLARE_EXCEPTION(system_error);

    const error_code& code() const noexcept { return code_; }

private:
    error_code code_;
};

}  // namespace zemtc
