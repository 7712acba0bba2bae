// The lists of error codes and of exception types, and the records by which a type travels through a stream.
#include <cstdint>

#include "zemt/error_codes.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/import.hpp"
#include "zemt/istream.hpp"
#include "zemt/ostream.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

/// Written by static initialisers only, so it is read without a lock.
constinit exception::creator_function reg_types[UINT16_MAX + 1] = {};

}  // namespace

constinit std::atomic<const impl::ErrorCodeImpl*> impl::ErrorCodeImpl::first_{nullptr};

impl::ErrorCodeImpl::ErrorCodeImpl(int number, const char* messageTemplate, const char* symbolicName) noexcept
    : error_code(number, messageTemplate, generic_category()), name_(symbolicName) {
    register_error(*this);
}

const impl::ErrorCodeImpl* impl::ErrorCodeImpl::register_error(ErrorCodeImpl& definition) noexcept {
    const ErrorCodeImpl* head = first();
    do {
        definition.next_ = head;
    } while (!first_.compare_exchange_weak(head, &definition));
    return head;
}

error_code::error_code() noexcept : error_code(zemt__ERR_ZEMT_NO_ERROR()) {}

const char* error_code::error_no_to_text(int number) noexcept {
    for (const auto* definition = impl::ErrorCodeImpl::first(); definition != nullptr;
         definition = definition->next()) {
        if (definition->value() == number) {
            return definition->text();
        }
    }
    return "Unknown";
}

ostream& operator<<(ostream& stream, const error_code& code) {
    return stream << code.text() << ":" << code.value();
}

void register_exception_type(unsigned short type, exception::creator_function creator) noexcept {
    if (reg_types[type] != nullptr && reg_types[type] != creator) {
        zemtc_extern::import::abort("zemt/base/impl/error_registry", 42, "Exception type is already registered", type);
    }
    reg_types[type] = creator;
}

exception::creator_function exception_by_type(unsigned short type) noexcept {
    return reg_types[type];
}

void exception::write_int(ostream& stream, unsigned int value) {
    char bytes[4];
    impl::storeBigEndian<std::uint32_t>(bytes, value);
    stream.write(bytes, sizeof bytes);
}

unsigned int exception::read_int(istream& stream) {
    char bytes[4] = {};
    if (stream.read(bytes, sizeof bytes).gcount() != sizeof bytes) {
        return 0;
    }
    return impl::loadBigEndian<std::uint32_t>(bytes);
}

void impl::write_exception_record(ostream& stream, unsigned short type) {
    exception::write_int(stream, record_type_word + type);
    exception::write_int(stream, record_end_marker);
}

void impl::read_end_marker(istream& stream) {
    const unsigned int marker = exception::read_int(stream);
    if (marker != record_end_marker) {
        tThrow(runtime_error(__FILE__, __LINE__, zemt__ERR_ZEMT_MEM_ERROR())
               << message_argument("CURRENT", marker) << message_argument("EXPECT", record_end_marker));
    }
}

void exception::store_type(ostream& stream) const {
    impl::write_exception_record(stream, 0);
}

auto_ptr<exception> exception::default_creator(istream& stream, allocator& owner) {
    const unsigned int pattern = read_int(stream);
    if (pattern != impl::record_end_marker) {
        runtime_error error("zemt/base/impl/exception", 1214, zemt__ERR_ZEMT_RUNTIME());
        error.append_message(error.file(), error.line(), error.error_no(),
                             "Exception deserialization. Bad data pattern: $CURRENT$, expected: $EXPECT$");
        tThrow(error << message_argument("CURRENT", pattern) << message_argument("EXPECT", impl::record_end_marker));
    }
    return make_auto<exception>(owner, nullptr);
}

}  // namespace zemtc
