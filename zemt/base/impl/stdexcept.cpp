#include "zemt/stdexcept.hpp"

#include <iterator>
#include <type_traits>

#include "zemt/import.hpp"

namespace zemtc {
namespace {

using zemtc_extern::import;

constexpr unsigned short regexErrorType = 20;

/// By `regex_constants::error_type`.
// clang-format off
constexpr const char* regexTexts[] = {
    "regex_error(error_collate): The expression contained an invalid collating element name.",
    "regex_error(error_ctype): The expression contained an invalid character class name.",
    "regex_error(error_escape): The expression contained an invalid escaped character, or a trailing escape.",
    "regex_error(error_backref): The expression contained an invalid back reference.",
    "regex_error(error_brack): The expression contained mismatched [ and ].",
    "regex_error(error_paren): The expression contained mismatched ( and ).",
    "regex_error(error_brace): The expression contained mismatched { and }.",
    "regex_error(error_badbrace): The expression contained an invalid range in a { expression }.",
    "regex_error(error_range): The expression contained an invalid character range, such as [b-a] in most encodings.",
    "regex_error(error_space): There was insufficient memory to convert the expression into a finite state machine.",
    "regex_error(error_badrepeat): One of *?+{ was not preceded by a valid regular expression.",
    ("regex_error(error_complexity): The complexity of an attempted match against a regular expression exceeded a "
        "pre-set level."),
    ("regex_error(error_stack): There was insufficient memory to determine whether the regular expression could "
        "match the specified character sequence."),
    "regex_error(error_parse)",
    "regex_error(error_syntax)",
};
// clang-format on

const char* regexText(regex_constants::error_type type) noexcept {
    return static_cast<std::size_t>(type) < std::size(regexTexts) ? regexTexts[type] : "regex_error";
}

}  // namespace

// ---- Type numbers; 31 is system_error

ZEMT_DEFINE_EXCEPTION(bad_alloc, 1);
ZEMT_DEFINE_EXCEPTION(bad_cast, 2);
ZEMT_DEFINE_EXCEPTION(bad_typeid, 3);
ZEMT_DEFINE_EXCEPTION(bad_exception, 4);
ZEMT_DEFINE_EXCEPTION(logic_error, 5);
ZEMT_DEFINE_EXCEPTION(domain_error, 6);
ZEMT_DEFINE_EXCEPTION(invalid_argument, 7);
ZEMT_DEFINE_EXCEPTION(length_error, 8);
ZEMT_DEFINE_EXCEPTION(out_of_range, 9);
ZEMT_DEFINE_EXCEPTION(runtime_error, 10);
ZEMT_DEFINE_EXCEPTION(overflow_error, 11);
ZEMT_DEFINE_EXCEPTION(range_error, 12);
ZEMT_DEFINE_EXCEPTION(underflow_error, 13);
ZEMT_DEFINE_EXCEPTION(null_pointer, 14);
ZEMT_DEFINE_EXCEPTION(ios_base::failure, 15);
ZEMT_DEFINE_EXCEPTION(invalid_iterator_error, 16);
ZEMT_DEFINE_EXCEPTION(rvalue_error, 17);
ZEMT_DEFINE_EXCEPTION(incomparable_iterators, 18);
ZEMT_DEFINE_EXCEPTION(invalid_unicode_symbol, 19);
ZEMT_REGISTER_EXCEPTION(regex_error, regexErrorType);
ZEMT_DEFINE_EXCEPTION(wrong_enum_type, 21);
ZEMT_DEFINE_EXCEPTION(time_overflow_error, 22);
ZEMT_DEFINE_EXCEPTION(time_conversion_error, 23);
ZEMT_DEFINE_EXCEPTION(bad_weak_ptr, 24);
ZEMT_DEFINE_EXCEPTION(invalid_guid_symbol, 25);
ZEMT_DEFINE_EXCEPTION(bad_numa_alloc, 30);

void regex_error::store_type(ostream& stream) const {
    write_int(stream, impl::record_type_word + regexErrorType);
    write_int(stream, static_cast<unsigned int>(type_));
    write_int(stream, impl::record_end_marker);
}

auto_ptr<exception> regex_error::creator(istream& stream, allocator& owner) {
    const auto type = static_cast<regex_constants::error_type>(read_int(stream));
    impl::read_end_marker(stream);
    auto error = make_auto<regex_error>(owner);
    error->type_ = type;
    return error;
}

// ---- Constructors

void out_of_range::init_(std::int64_t index, std::int64_t first, std::int64_t last) noexcept {
    *this << message_argument("IDX", index) << message_argument("BEG", first) << message_argument("END", last);
}

wrong_enum_type::wrong_enum_type(const char* file, int line, int value, const char* description) noexcept
    : logic_error(file, line, zemt__ERR_ZEMT_INVALID_TYPE()) {
    *this << message_argument("TYP", value) << msgarg_text("DESRC", description);
}

time_overflow_error::time_overflow_error(const char* file, int line, const char* text, std::int64_t value) noexcept
    : overflow_error(file, line, zemt__ERR_ZEMT_TIME_OVERFLOW()) {
    *this << msgarg_text("MSG", text) << message_argument("VAL", value);
}

time_conversion_error::time_conversion_error(const char* file, int line, const char* text, std::int64_t value) noexcept
    : runtime_error(file, line, zemt__ERR_ZEMT_TIME_CONVERSION().value(), "Time conversion \"$MSG$\": $VAL$") {
    *this << msgarg_text("MSG", text) << message_argument("VAL", value);
}

time_conversion_error::time_conversion_error(const char* file, int line, unsigned int second, unsigned int minute,
                                             unsigned int hour, unsigned int day, unsigned int month,
                                             unsigned int year) noexcept
    : runtime_error(file, line, zemt__ERR_ZEMT_TIME_CONVERSION()) {
    *this << message_argument("SEC", second) << message_argument("MIN", minute) << message_argument("HRS", hour)
          << message_argument("DAY", day) << message_argument("MNT", month) << message_argument("YRS", year);
}

invalid_unicode_symbol::invalid_unicode_symbol(const char* file, int line) noexcept
    : runtime_error(file, line, zemt__ERR_ZEMT_INVALID_SYMBOL()) {}

invalid_guid_symbol::invalid_guid_symbol(int line, char symbol) noexcept
    : runtime_error("zemt/base/impl/guid", line, zemt__ERR_ZEMT_INVALID_SYMBOL().value(),
                    "Unexpected GUID symbol: $SYMB$") {
    *this << message_argument("SYMB", symbol);
}

regex_error::regex_error(const char* file, int line, regex_constants::error_type type, const char* text) noexcept
    : runtime_error(file, line, zemt__ERR_ZEMT_REGEXP()), type_(type) {
    *this << message_argument("ERR_NO", type) << msgarg_text("ERR_MSG", text != nullptr ? text : regexText(type));
}

ios_base::failure::failure(const char* file, int line) noexcept
    : exception(file, line, zemt__ERR_ZEMT_STREAM_FAILURE()) {}

ios_base::failure::failure(const char* file, int line, const char* text) noexcept
    : exception(file, line, zemt__ERR_ZEMT_STREAM_FAILURE().value(), text) {}

bad_weak_ptr::bad_weak_ptr(const char* file, int line) noexcept
    : exception(file, line, zemt__ERR_ZEMT_BAD_WEAK_PTR()) {}

rvalue_error::rvalue_error(const char* file, int line, const char* text) noexcept
    : exception(file, line, zemt__ERR_ZEMT_RVALUE_CAST()) {
    *this << msgarg_text("STR", text);
}

invalid_iterator_error::invalid_iterator_error(const char* file, int line) noexcept
    : exception(file, line, zemt__ERR_ZEMT_ITER_INVALID()) {}

incomparable_iterators::incomparable_iterators(const char* file, int line, const char* containerClass) noexcept
    : exception(file, line, zemt__ERR_ZEMT_ITER_MISMATCH()) {
    *this << msgarg_text("CLS", containerClass);
}

bad_alloc::bad_alloc(const char* file, int line, const char* reason, bool quiet)
    : twin_exception(*import::get_out_of_memory_allocator(), file, line, zemt__ERR_ZEMT_NOMEMORY(), reason) {
    if (!quiet) {
        import::out_of_memory_exception(*this);
    }
}

bad_cast::bad_cast(const char* file, int line, const void*) noexcept
    : twin_exception(default_allocator(), file, line, zemt__ERR_ZEMT_BAD_CAST(), "") {}

bad_cast::bad_cast(const char* file, int line, const std::bad_cast& original) noexcept
    : twin_exception(default_allocator(), file, line, zemt__ERR_ZEMT_BAD_CAST(), original.what()) {}

bad_typeid::bad_typeid(const char* file, int line, const void*) noexcept
    : twin_exception(default_allocator(), file, line, zemt__ERR_ZEMT_BAD_TYPEID(), "") {}

bad_typeid::bad_typeid(const char* file, int line, const std::bad_typeid& original) noexcept
    : twin_exception(default_allocator(), file, line, zemt__ERR_ZEMT_BAD_TYPEID(), original.what()) {}

bad_exception::bad_exception(const char* file, int line, const void*) noexcept
    : twin_exception(default_allocator(), file, line, zemt__ERR_ZEMT_BAD_EXCEPTION(), "") {}

bad_exception::bad_exception(const char* file, int line, const std::bad_exception& original) noexcept
    : twin_exception(default_allocator(), file, line, zemt__ERR_ZEMT_BAD_EXCEPTION(), original.what()) {}

// ---- Throw functions

void throwNullPointer(const char* file, int line) {
    tThrow(null_pointer(file, line));
}

void throwOverflow(const char* file, int line) {
    tThrow(overflow_error(file, line));
}

void throwInvalidSorting(const char* file, int line) {
    tThrow(runtime_error(file, line, zemt__ERR_ZEMT_INVALID_SORTING()));
}

void throwBadData(const char* file, int line, int value) {
    tThrow(runtime_error(file, line, zemt__ERR_ZEMT_BAD_DATA()) << message_argument("BAD_DATA", value));
}

void throwOutOfRange(const char* file, int line, std::int64_t index, std::int64_t begin, std::int64_t end) {
    tThrow(out_of_range(file, line, index, begin, end));
}

void impl::throwOutOfRange(const char* file, int line, const char* text) {
    tThrow(out_of_range(file, line, text));
}

void impl::timeOverflowError(const char* file, int line, const char* text, std::int64_t value) {
    tThrow(time_overflow_error(file, line, text, value));
}

template <bool Narrow>
template <class Char>
void impl::StringRvalueException<Narrow>::doThrow(int line, const Char* text) {
    char shown[128] = {};
    for (std::size_t i = 0; text != nullptr && i + 1 < sizeof shown && text[i] != 0; ++i) {
        const std::uint32_t character = static_cast<std::make_unsigned_t<Char>>(text[i]);
        shown[i] = character < 256 ? static_cast<char>(character) : '?';
    }
    tThrow(rvalue_error("zemt/string", line, shown));
}

template void impl::StringRvalueException<true>::doThrow(int, const char*);
template void impl::StringRvalueException<false>::doThrow(int, const wchar_t*);

void regex_error::doThrow(const char* file, int line, regex_constants::error_type type, const char* text) {
    tThrow(regex_error(file, line, type, text));
}

void regex_error::doThrowUserInterrupt(const char* file, int line) {
    tThrow(exception(file, line, zemt__ERR_ZEMT_ABORT_FLAG_SET()));
}

}  // namespace zemtc

void throw_zemt_bad_allocation(const char* file, int line) {
    zemtc::tThrow(zemtc::bad_alloc(file, line));
}

void throw_zemt_bad_weak_ptr(const char* file, int line) {
    zemtc::tThrow(zemtc::bad_weak_ptr(file, line));
}
