// Any bytes as any column type into any host. The value and the buffer are blocks of their exact size, and nothing may
// be touched outside them; a refusal has an error, and a text that is reported whole lies within the buffer.
//
//     type, host type, flags (2), precision, scale (2), buffer length, shape (2), start position, then the value
//
// From 138 on, the host type is that of an encrypted column.
#include <vector>

#include "Interfaces/Corvane/Conversion/DataConversion.hpp"
#include "Interfaces/Corvane/Conversion/HostTypes.hpp"
#include "Interfaces/Corvane/Conversion/OutputConversionException.hpp"
#include "testing/require.hpp"

namespace {

using namespace Corvane::Conversion;
using testing::require;

constexpr std::size_t HEADER_SIZE = 11;

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < HEADER_SIZE) {
        return 0;
    }
    const auto flag = [data](unsigned bit) { return (data[2 + bit / 8] >> bit % 8 & 1U) != 0; };
    const ColumnInfo column{
        .length = static_cast<std::int8_t>(data[4]), .fraction = data[5] | data[6] << 8, .encrypted = data[1] >= 138};
    const ConversionOptions options{.terminate = flag(0),
                                    .chopBlanks = flag(1),
                                    .startPosition = static_cast<std::int8_t>(data[10]),
                                    .decimalAsDigitArray = flag(2),
                                    .hasWireHeader = !flag(3),
                                    .tavecTimeFormat = flag(4),
                                    .timestampPadding = flag(5),
                                    .emptyTimestampIsNull = flag(6),
                                    .isoTimestampOutput = flag(7),
                                    .columnInfo = flag(8) ? nullptr : &column,
                                    .typeCode = static_cast<Communication::Protocol::DataTypeCodeEnum>(data[0]),
                                    .hostType = static_cast<Corvane_HostType>(data[1] % 46),
                                    .dataFormatVersion = flag(9) ? 1 : 8,
                                    .clampIntegers = flag(10),
                                    .decFloatStrLimited = flag(11),
                                    .decFloatStrNormalized = flag(12)};

    // The buffer of a host of a fixed size has that size, whatever its length says; a shape in a length tells the size.
    const HostTypeInfo& info = hostTypeInfo(options.hostType);
    const PackedDescriptor shape{data[8], data[9]};
    const bool hasShapeInLength = flag(13) && options.hostType == CORVANE_HOSTTYPE_DECIMAL;
    std::vector<unsigned char> buffer(hasShapeInLength ? shape.byteCount() : info.size > 0 ? info.size : data[7]);
    const std::vector<unsigned char> value(data + HEADER_SIZE, data + size);
    long long indicator = flag(14) ? shape.code() : 0;
    HostValue host{flag(15) ? nullptr : buffer.data(), hasShapeInLength ? shape.code() : data[7], &indicator};

    try {
        const Corvane_Retcode result = DataConversion::convertDatabaseToHostValue(
            options.typeCode, {value.data(), static_cast<std::uint32_t>(value.size())}, options.hostType, host,
            options);
        require(result == CORVANE_OK || result == CORVANE_DATA_TRUNC || result == CORVANE_NO_DATA_FOUND);
        require(result != CORVANE_OK || (indicator >= CORVANE_NULL_DATA && indicator <= std::ssize(buffer)));
    } catch (const OutputConversionException& failure) {
        require(failure.error().getErrorCode() != 0);
    }
    return 0;
}
