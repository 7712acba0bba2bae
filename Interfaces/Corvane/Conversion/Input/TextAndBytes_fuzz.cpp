// Any bytes as any host type into a character, binary, spatial or vector parameter, whole or in pieces. Nothing may be
// touched outside the caller's buffer and the part; a refusal has an error, and an accepted value is exactly one field.
//
//     column, flags, host type, room, indicator, then for each piece: length, bytes
#include <span>

#include "Interfaces/Corvane/Conversion/TranslatorBench.hpp"
#include "testing/require.hpp"

namespace {

using namespace Corvane::Conversion;
using Type = Translator::TypeCode;
using testing::require;

constexpr Type COLUMNS[] = {Type::NVARCHAR, Type::VARBINARY, Type::GEOMETRY, Type::HALF_VECTOR};
constexpr std::size_t HEADER_SIZE = 5;

bool isOneField(std::string_view row) {
    const auto* const bytes = reinterpret_cast<const unsigned char*>(row.data());
    const std::uint8_t size = Communication::Protocol::PARAMETER_SIZES[bytes[0]];
    if (size != Communication::Protocol::VARIABLE_SIZE) {
        return row.size() == 1U + size;
    }
    return Translator::getEncryptedData(bytes + 1) + Translator::getEncryptedDataLength(bytes + 1) ==
           bytes + row.size();
}

/// A buffer of exactly the piece's size, or that of a number or structure.
std::vector<unsigned char> takePiece(std::span<const std::uint8_t>& rest, Corvane_HostType hostType) {
    const std::size_t length = std::min<std::size_t>(rest[0], rest.size() - 1);
    std::vector<unsigned char> piece(rest.begin() + 1, rest.begin() + 1 + static_cast<std::ptrdiff_t>(length));
    rest = rest.subspan(1 + length);
    const HostTypeInfo& info = hostTypeInfo(hostType);
    if (info.size > 0 && info.kind != HostKind::LOB) {
        piece.resize(static_cast<std::size_t>(info.size));
    }
    piece.shrink_to_fit();
    return piece;
}

/// Every indicator that is honest about a buffer of `size` bytes, and some that are invalid.
std::optional<long long> indicatorFor(std::uint8_t choice, long long size, Corvane_HostType hostType) {
    if (hostType == CORVANE_HOSTTYPE_DECIMAL) {
        return PackedDescriptor{choice, static_cast<std::uint8_t>(choice % 7)}.code();
    }
    switch (choice % 4) {
    case 0: return size;
    case 1: return std::nullopt;
    case 2: return -(choice / 4 % 8);
    default: return size + (1LL << 32);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size <= HEADER_SIZE) {
        return 0;
    }
    const auto flag = [data](unsigned bit) { return (data[1] >> bit & 1U) != 0; };
    testing::TranslatorBench bench;
    bench.connection.spatialTypes = 1;
    bench.connection.chopBlanksInput = flag(0);
    bench.connection.spaceOption = flag(1);
    bench.setRoom(data[3] * 4U);
    const auto encryption = !flag(2)  ? testing::Column::Plain
                            : flag(3) ? testing::Column::Random
                                      : testing::Column::Deterministic;
    const Translator::Pointer translator =
        bench.translatorFor({COLUMNS[data[0] % std::size(COLUMNS)], 100, 0, encryption});
    Corvane::Parameter parameter{.hostType = static_cast<Corvane_HostType>(data[2] % 46), .terminate = flag(4)};

    // At execute time nothing says how long the buffer of a decimal is.
    const bool inPieces = flag(5) && !HostTypes::DECIMALS.contains(parameter.hostType);
    std::span<const std::uint8_t> rest(data + HEADER_SIZE, size - HEADER_SIZE);
    Corvane_Retcode result = CORVANE_OK;
    long long offset = 0;
    bool isNull = false;
    for (bool isWhole = false; result == CORVANE_OK && !isWhole && !rest.empty(); offset = LATER_PIECE) {
        std::vector<unsigned char> piece = takePiece(rest, parameter.hostType);
        const auto length = static_cast<long long>(piece.size());
        if (inPieces) {
            result = translator->putData(bench.part, piece.data(), &length, parameter, offset, isNull, isWhole,
                                         bench.item, NO_SCALE, nullptr);
            continue;
        }
        std::optional<long long> indicator = indicatorFor(data[4], length, parameter.hostType);
        parameter.address = piece.data();
        parameter.length = length;
        parameter.indicators = indicator ? &*indicator : nullptr;
        result = translator->translateInput(bench.part, parameter, bench.item, 0, 0, NO_SCALE);
        isWhole = true;
    }

    require(static_cast<bool>(bench.item.error()) == (result == CORVANE_NOT_OK));
    if (result == CORVANE_OK) {
        bench.part.closeValue();
        require(!bench.written().empty() && isOneField(bench.written()));
        const auto type = static_cast<Type>(bench.written()[0]);
        require(encryption == testing::Column::Plain || type == Type::CIPHERTEXT || bench.written().size() == 1);
    }
    return 0;
}
