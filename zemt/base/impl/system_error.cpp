#include "zemt/system_error.hpp"

#include "zemt/impl/never_destroyed.hpp"
#include "zemt/string.hpp"

namespace zemtc {
namespace {

class GenericErrorCategory final : public error_category {
    const char* name() const noexcept override { return "generic"; }
};

class IostreamErrorCategory final : public error_category {
    const char* name() const noexcept override { return "iostream"; }
};

class SystemErrorCategory final : public error_category {
    const char* name() const noexcept override { return "system"; }
};

constinit const impl::never_destroyed<GenericErrorCategory> genericCategory;
constinit const impl::never_destroyed<IostreamErrorCategory> iostreamCategory;
constinit const impl::never_destroyed<SystemErrorCategory> systemCategory;

}  // namespace

const error_category& generic_category() noexcept {
    return genericCategory.value;
}
const error_category& iostream_category() noexcept {
    return iostreamCategory.value;
}
const error_category& system_category() noexcept {
    return systemCategory.value;
}

error_condition error_category::default_error_condition(int value) const noexcept {
    return {value, *this};
}

bool error_category::equivalent(int value, const error_condition& condition) const noexcept {
    const error_condition own = default_error_condition(value);
    return &own.category() == &condition.category() && own.value() == condition.value();
}

bool error_category::equivalent(const error_code& code, int value) const noexcept {
    return &code.category() == this && code.value() == value;
}

system_error::system_error(const char* file, int line, const error_code& code, const string& text) noexcept
    : runtime_error(file, line, code.value(), text.c_str()), code_(code) {}

ZEMT_DEFINE_EXCEPTION(system_error, 31);

}  // namespace zemtc
