#include "testserver/options.hpp"

#include <algorithm>

namespace testserver {
namespace {

bool isText(OptionType type) {
    return type == OptionType::String || type == OptionType::NString || type == OptionType::BString;
}

/// The width of the number after the type byte: the value, or a text's length. 0 for an unknown type.
std::size_t numberWidth(OptionType type) {
    switch (type) {
    case OptionType::TinyInt:
    case OptionType::Boolean: return 1;
    case OptionType::String:
    case OptionType::NString:
    case OptionType::BString: return 2;
    case OptionType::Int: return 4;
    case OptionType::BigInt:
    case OptionType::Double: return 8;
    }
    return 0;
}

std::int64_t loadNumber(ByteView data, std::size_t position, std::size_t width) {
    switch (width) {
    case 1: return load<std::uint8_t>(data, position);
    case 2: return load<std::int16_t>(data, position);
    case 4: return load<std::int32_t>(data, position);
    default: return load<std::int64_t>(data, position);
    }
}

}  // namespace

Bytes encodeOption(const Option& option) {
    Bytes bytes{static_cast<char>(option.id), static_cast<char>(option.type)};
    append<std::int64_t>(bytes, isText(option.type) ? std::ssize(option.text) : option.number);
    bytes.resize(2 + numberWidth(option.type));
    return bytes + option.text;
}

Options decodeOptions(ByteView data, std::size_t offset, Findings& findings) {
    Options options;
    std::size_t position = 0;
    const auto holds = [&](std::size_t size) {
        if (data.size() - position < size) {
            findings.add(offset + position, "the room for an option", std::to_string(data.size() - position),
                         "at least " + std::to_string(size));
        }
        return data.size() - position >= size;
    };
    while (position < data.size() && holds(2)) {
        Option option{
            load<std::uint8_t>(data, position), load<OptionType>(data, position + 1), 0, {}, offset + position};
        const std::size_t width = numberWidth(option.type);
        if (width == 0) {
            findings.add(option.offset + 1, "option type", std::to_string(static_cast<int>(option.type)),
                         "a known one");
            break;
        }
        if (!holds(2 + width)) {
            break;
        }
        const std::int64_t number = loadNumber(data, position + 2, width);
        if (!isText(option.type)) {
            option.number = number;
        } else if (number < 0) {
            findings.add(option.offset + 2, "text length", std::to_string(number), "at least 0");
            break;
        } else if (holds(2 + width + number)) {
            option.text = data.substr(position + 2 + width, number);
        } else {
            break;
        }
        if (option.type == OptionType::Boolean && number > 1) {
            findings.add(option.offset + 2, "boolean", std::to_string(number), "0 or 1");
        }
        position += 2 + width + option.text.size();
        options.push_back(std::move(option));
    }
    return options;
}

const Option* findOption(const Options& options, std::uint8_t id) {
    const auto found = std::find_if(options.begin(), options.end(), [id](const Option& one) { return one.id == id; });
    return found == options.end() ? nullptr : &*found;
}

void setOption(Options& options, const Option& option) {
    const auto found = std::ranges::find(options, option.id, &Option::id);
    (found != options.end() ? *found : options.emplace_back()) = option;
}

std::vector<int> idsOf(const Options& options) {
    std::vector<int> ids;
    for (const Option& option : options) {
        ids.push_back(option.id);
    }
    return ids;
}

}  // namespace testserver
