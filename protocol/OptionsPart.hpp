// Parts whose data is a list of options, or several such lists ("lines").
//
//     option = id (1), type code (1), value       TINYINT, BOOLEAN: 1 byte; INT: 4; BIGINT, DOUBLE: 8;
//                                                 STRING, NSTRING, BSTRING: signed 16-bit length, bytes
//     line   = signed 16-bit number of options, options
//
// Reading all options of a list or of the current line:
//
//     for (bool more = part.firstOption(); more; more = part.nextOption() == PI_OK) {
//         switch (part.getOptionID()) { ... part.getOptionIntValue() ... }
//     }
#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "protocol/Segment.hpp"

namespace Communication::Protocol {

/// The type code and value of an option that is to be written. It doesn't copy a text.
class OptionValue {
    using Type = DataTypeCodeEnum;

public:
    /// The longest text or byte string. Longer ones are refused: their length field would let the rest pass as options.
    static constexpr std::uint32_t MAX_LENGTH = INT16_MAX;

    OptionValue() noexcept = default;

    static OptionValue TinyInt(std::uint8_t value) noexcept { return {Type::TINYINT, value}; }
    static OptionValue Bool(bool value) noexcept { return {Type::BOOLEAN, value ? 1U : 0U}; }
    static OptionValue Int(std::int32_t value) noexcept { return {Type::INT, static_cast<std::uint32_t>(value)}; }
    static OptionValue BigInt(std::int64_t value) noexcept { return {Type::BIGINT, static_cast<std::uint64_t>(value)}; }
    static OptionValue Double(double value) noexcept { return {Type::DOUBLE, std::bit_cast<std::uint64_t>(value)}; }
    static OptionValue String(const char* text, std::uint64_t length) noexcept { return {Type::STRING, length, text}; }
    /// A terminated text; null stands for an empty one.
    static OptionValue String(const char* text) noexcept {
        return String(text, text != nullptr ? std::strlen(text) : 0);
    }
    static OptionValue Binary(const void* bytes, std::uint64_t length) noexcept {
        return {Type::BSTRING, length, bytes};
    }

private:
    friend class OptionList;

    OptionValue(Type type, std::uint64_t number, const void* bytes = nullptr) noexcept
        : m_type(type), m_number(number), m_bytes(bytes) {}

    Type m_type = Type::BOOLEAN;
    std::uint64_t m_number = 0;  ///< The bits of a number, or the length of `m_bytes`.
    const void* m_bytes = nullptr;
};

/// What the two kinds of options parts share: the current option and the encoding.
class OptionList : public TypedPart {
public:
    using TypedPart::TypedPart;

    /// Whether the current option exists: its id byte lies in the used data.
    bool hasOption() const noexcept { return holds(m_position, 1); }

    // The current option. Its type code is not compared; a value that is cut short reads as 0 or false.
    DataTypeCodeEnum getOptionType() const noexcept { return static_cast<DataTypeCodeEnum>(getInt1(m_position + 1)); }
    std::uint8_t getOptionTinyIntValue() const noexcept { return getInt1(valueOffset()); }
    bool getOptionBoolValue() const noexcept { return getInt1(valueOffset()) != 0; }
    std::int32_t getOptionIntValue() const noexcept { return getInt4(valueOffset()); }
    std::int64_t getOptionBigIntValue() const noexcept { return getInt8(valueOffset()); }
    double getOptionDoubleValue() const noexcept { return getDouble(valueOffset()); }
    /// The bytes of a text or byte string; null with length 0 when it is empty or cut short.
    const char* getOptionStringValue(std::uint32_t& length) const noexcept;

    /// Overwrites the value of the current option: `PI_NOT_OK` unless it is a BIGINT, `PI_NO_DATA_FOUND` when it is
    /// cut short.
    PI_Retcode setOptionBigIntValue(std::int64_t value) noexcept;
    /// Overwrites the text or bytes of the current option: `PI_NOT_OK` unless it has exactly as many.
    PI_Retcode overwriteOptionString(std::span<const unsigned char> bytes) noexcept;

protected:
    static constexpr std::uint32_t OPTION_HEADER_SIZE = 2;
    static constexpr std::uint32_t LINE_HEADER_SIZE = 2;
    /// A position after all data.
    static constexpr std::int64_t NOWHERE = std::int64_t{1} << 32;

    /// Adds the bytes that an option with `value` takes to `size`; false when it is too long to be written.
    static bool measure(const OptionValue& value, std::uint64_t& size) noexcept;
    PI_Retcode writeOption(std::uint8_t id, const OptionValue& value) noexcept;

    /// The size of the option at `position`, which may reach beyond the data. `PI_NO_DATA_FOUND` when the list ends
    /// there, `PI_NOT_OK` for a type code of unknown size.
    PI_Retcode sizeAt(std::int64_t position, std::uint32_t& size) const noexcept;
    /// Makes the option at `position` the current one and the first of its list; whether it exists.
    bool startAt(std::int64_t position) noexcept;
    /// Writes an option over the current one, or in front of it, and makes `segment` fit.
    PI_Retcode replaceCurrent(Segment& segment, std::uint8_t id, const OptionValue& value, bool inFront) noexcept;
    /// Moves what follows the current option over it, and leaves zeros at the end of the data.
    PI_Retcode closeGap() noexcept;
    /// Steps on in a list of `count` options.
    PI_Retcode step(std::int32_t count) noexcept;
    std::uint8_t currentID() const noexcept { return getInt1(m_position); }

private:
    std::int64_t valueOffset() const noexcept { return m_position + OPTION_HEADER_SIZE; }

    std::int64_t m_position = 0;  ///< Of the current option.
    std::int32_t m_index = 1;     ///< Of the current option in its list, from 1.
};

/// An option list whose ids are those of `Enum`.
template <class Enum>
class TypedOptionList : public OptionList {
public:
    struct Option {
        Enum id{};
        OptionValue value;
    };

    using OptionList::OptionList;

    Enum getOptionID() const noexcept { return static_cast<Enum>(currentID()); }

    /// Appends an option, whole or not at all, and counts nothing. `PI_NOT_OK` for a value above
    /// `OptionValue::MAX_LENGTH`, `PI_BUFFER_FULL` without room.
    PI_Retcode addOption(Enum id, const OptionValue& value) noexcept {
        return writeOption(static_cast<std::uint8_t>(id), value);
    }
    PI_Retcode addTinyIntOption(Enum id, std::uint8_t value) noexcept {
        return addOption(id, OptionValue::TinyInt(value));
    }
    PI_Retcode addBoolOption(Enum id, bool value) noexcept { return addOption(id, OptionValue::Bool(value)); }
    PI_Retcode addIntOption(Enum id, std::int32_t value) noexcept { return addOption(id, OptionValue::Int(value)); }
    PI_Retcode addBigIntOption(Enum id, std::int64_t value) noexcept {
        return addOption(id, OptionValue::BigInt(value));
    }
    PI_Retcode addDoubleOption(Enum id, double value) noexcept { return addOption(id, OptionValue::Double(value)); }
    PI_Retcode addStringOption(Enum id, const char* text, std::uint64_t length) noexcept {
        return addOption(id, OptionValue::String(text, length));
    }
    PI_Retcode addBinaryOption(Enum id, const void* bytes, std::uint64_t length) noexcept {
        return addOption(id, OptionValue::Binary(bytes, length));
    }
};

/// One list; the argument count is the number of options. The first option is current from the start, and is there
/// whatever the count says.
template <class Enum>
class OptionsPart : public TypedOptionList<Enum> {
public:
    using typename TypedOptionList<Enum>::Option;
    using TypedOptionList<Enum>::TypedOptionList;

    /// As `addOption`, and counts the option when it was written.
    PI_Retcode addCountedOption(Enum id, const OptionValue& value) noexcept {
        const PI_Retcode result = this->addOption(id, value);
        if (result == PI_OK) {
            this->incrementArgumentCount();
        }
        return result;
    }

    /// Stops at the first option that fails; those before it stay.
    PI_Retcode addCountedOptions(std::initializer_list<Option> options) noexcept {
        for (const Option& option : options) {
            if (const PI_Retcode result = addCountedOption(option.id, option.value); result != PI_OK) {
                return result;
            }
        }
        return PI_OK;
    }

    /// Takes the current option out and counts one less. The part keeps its length, so that it may lie in the middle
    /// of a segment. `PI_NOT_OK` when the option is not whole.
    PI_Retcode removeOption() noexcept {
        const PI_Retcode result = this->closeGap();
        if (result == PI_OK) {
            this->setArgumentCount(this->getArgumentCount() - 1);
        }
        return result;
    }

    /// Puts an option in place of the one with its id, whatever its length was, or in front of all when there is none.
    /// The part must be closed, and grows or shrinks within `segment`. Fails as `addOption` does, and changes nothing
    /// then.
    PI_Retcode replaceOption(Segment& segment, Enum id, const OptionValue& value) noexcept {
        const bool isNew = findOption(id) != PI_OK;
        if (isNew) {
            firstOption();
        }
        const PI_Retcode result = this->replaceCurrent(segment, static_cast<std::uint8_t>(id), value, isNew);
        if (result == PI_OK && isNew) {
            this->incrementArgumentCount();
        }
        return result;
    }

    /// Goes back to the first option; whether there is one.
    bool firstOption() noexcept { return this->startAt(0); }
    /// `PI_NO_DATA_FOUND` after the last option, `PI_NOT_OK` when the current one has a type code of unknown size.
    /// The current option stays in both cases.
    PI_Retcode nextOption() noexcept { return this->step(this->getArgumentCount()); }

    /// Steps from the current option to the first with `id`; fails as `nextOption` does.
    PI_Retcode seekOption(Enum id) noexcept {
        PI_Retcode result = this->hasOption() ? PI_OK : PI_NO_DATA_FOUND;
        while (result == PI_OK && this->getOptionID() != id) {
            result = nextOption();
        }
        return result;
    }
    /// The same from the first option.
    PI_Retcode findOption(Enum id) noexcept {
        firstOption();
        return seekOption(id);
    }

    // The value of the option that `findOption` finds.

    bool getBooleanOption(Enum id) noexcept { return findOption(id) == PI_OK && this->getOptionBoolValue(); }
    std::int32_t getIntOption(Enum id, std::int32_t whenAbsent) noexcept {
        return findOption(id) == PI_OK ? this->getOptionIntValue() : whenAbsent;
    }
    /// Leaves `value` alone when the search fails.
    PI_Retcode readIntOption(Enum id, std::int32_t& value) noexcept {
        const PI_Retcode result = findOption(id);
        if (result == PI_OK) {
            value = this->getOptionIntValue();
        }
        return result;
    }
    const char* getStringOption(Enum id, std::uint32_t& length) noexcept {
        length = 0;
        return findOption(id) == PI_OK ? this->getOptionStringValue(length) : nullptr;
    }
};

/// Several lists; the argument count is the number of lines. No line is current before the first `nextLine`.
template <class Enum>
class MultiLineOptionsPart : public TypedOptionList<Enum> {
public:
    using typename TypedOptionList<Enum>::Option;

    MultiLineOptionsPart() noexcept = default;
    explicit MultiLineOptionsPart(const Part& part) noexcept : TypedOptionList<Enum>(part) { firstOption(); }

    /// Appends a line, with all its options or not at all, and counts it. Fails as `addOption` does; `minimumRoom`
    /// asks for more free bytes than the line takes.
    PI_Retcode appendLine(std::span<const Option> options, std::uint64_t minimumRoom = 0) noexcept {
        std::uint64_t size = OptionList::LINE_HEADER_SIZE;
        for (const Option& option : options) {
            if (!OptionList::measure(option.value, size)) {
                return PI_NOT_OK;
            }
        }
        if (!this->hasRoom(size) || !this->hasRoom(minimumRoom)) {
            return PI_BUFFER_FULL;
        }
        this->AddInt2(static_cast<std::int16_t>(options.size()));
        for (const Option& option : options) {
            this->addOption(option.id, option.value);
        }
        this->setArgumentCount(this->getArgumentCount() + 1);
        return PI_OK;
    }
    /// A line of one option.
    PI_Retcode appendLine(Enum id, const OptionValue& value) noexcept {
        const Option line[] = {{id, value}};
        return appendLine(line);
    }

    /// Goes to the next line and its first option. `PI_NO_DATA_FOUND` after the last line, and when the current line
    /// can't be read to its end.
    PI_Retcode nextLine() noexcept {
        const std::int64_t header = endOfLine();
        if (m_linesRead >= this->getArgumentCount() || !this->holds(header, OptionList::LINE_HEADER_SIZE) ||
            this->getInt2(header) < 0) {
            return PI_NO_DATA_FOUND;
        }
        ++m_linesRead;
        m_optionCount = this->getInt2(header);
        m_firstOption = header + OptionList::LINE_HEADER_SIZE;
        firstOption();
        return PI_OK;
    }

    /// As the line's header has it.
    std::int32_t getOptionCount() const noexcept { return m_optionCount; }
    /// Goes back to the first option of the line; whether there is one.
    bool firstOption() noexcept { return this->startAt(m_optionCount > 0 ? m_firstOption : OptionList::NOWHERE); }
    /// As in `OptionsPart`, within the line.
    PI_Retcode nextOption() noexcept { return this->step(m_optionCount); }

private:
    std::int64_t endOfLine() const noexcept {
        std::int64_t position = m_firstOption;
        for (std::int32_t i = 0; i < m_optionCount; ++i) {
            std::uint32_t size = 0;
            if (this->sizeAt(position, size) != PI_OK) {
                return OptionList::NOWHERE;
            }
            position += size;
        }
        return position;
    }

    std::int64_t m_firstOption = 0;  ///< The position after the current line's header.
    std::int32_t m_optionCount = 0;
    std::int32_t m_linesRead = 0;
};

}  // namespace Communication::Protocol
