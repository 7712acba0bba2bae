#include "Authentication/Shared/Manager/CodecParameter.hpp"

#include <utility>

#include "Authentication/Shared/Manager/Trace.hpp"
#include "zemt/raise.hpp"

namespace Authentication {
namespace {

using zemtc::message_argument;

constexpr std::size_t LONGEST_WITH_SHORT_HEADER = 245;

void checkValueSize(std::size_t length) {
    if (length > CodecParameter::MAX_VALUE_SIZE) {
        zemtc::raise<zemtc::out_of_range>("size of parameter bigger then 2 Bytes");
    }
}

void checkNotEmpty(const CodecParameterCollection::Items& items) {
    if (items.empty()) {
        zemtc::raise<zemtc::out_of_range>("no parameters to write");
    }
}

std::size_t sizeWithHeader(std::size_t length) {
    checkValueSize(length);
    return CodecParameter::getParameterHeaderSize(length) + length;
}

/// The parent's share in a nested collection; a shared pointer cannot be converted to one of its base class.
class NestedCollection final : public CodecParameter {
public:
    explicit NestedCollection(zemtc::shared_ptr<CodecParameterCollection> collection) noexcept
        : m_collection(std::move(collection)) {}

    std::size_t calculateSizeForWriting() const override { return m_collection->calculateSizeForWriting(); }
    void writeTo(Crypto::Buffer& out) const override { m_collection->writeTo(out); }

private:
    zemtc::shared_ptr<CodecParameterCollection> m_collection;
};

}  // namespace

std::size_t CodecParameter::getParameterHeaderSize(std::size_t length) noexcept {
    return length <= LONGEST_WITH_SHORT_HEADER ? 1 : 3;
}

void CodecParameter::writeParameterHeader(std::size_t length, Crypto::Buffer& out) {
    checkValueSize(length);
    const auto low = static_cast<std::uint8_t>(length);
    if (length <= LONGEST_WITH_SHORT_HEADER) {
        out.append(&low, sizeof(low));
    } else {
        const std::uint8_t header[] = {0xFF, static_cast<std::uint8_t>(length >> 8), low};
        out.append(header, sizeof(header));
    }
}

std::size_t CodecParameterReference::calculateSizeForWriting() const {
    if (get() == nullptr && !empty()) {
        zemtc::raise<zemtc::null_pointer>("empty pointer for parameter");
    }
    return sizeWithHeader(size_used());
}

void CodecParameterReference::writeTo(Crypto::Buffer& out) const {
    writeParameterHeader(size_used(), out);
    if (get() != nullptr) {
        out.append(*this);
    }
}

void CodecParameterCollection::addParameter(const void* data, std::size_t length) {
    addItem(zemtc::make_shared<CodecParameter, CodecParameterReference>(m_items.get_allocator(), data, length));
}

void CodecParameterCollection::addParameters(const CodecParameters& parameters) {
    for (const CodecParameterReference& parameter : parameters) {
        addParameter(parameter);
    }
}

zemtc::shared_ptr<CodecParameterCollection> CodecParameterCollection::addParameterCollection() {
    zemtc::allocator& allocator = m_items.get_allocator();
    auto collection = zemtc::make_shared<CodecParameterCollection>(allocator, allocator);
    collection->m_nested = true;
    addItem(zemtc::make_shared<CodecParameter, NestedCollection>(allocator, collection));
    return collection;
}

std::size_t calculateSizeForWritingParameterCollection(const CodecParameterCollection::Items& items) {
    checkNotEmpty(items);
    if (items.size() > CodecParameter::MAX_PARAMETER_COUNT) {
        zemtc::raise<zemtc::out_of_range>("too many parameters (>255) parameters to write");
    }
    std::size_t total = CodecParameter::COUNT_SIZE;
    for (std::size_t i = 0; i < items.size(); ++i) {
        const std::size_t size = items[i]->calculateSizeForWriting();
        if (size > SIZE_MAX - total) {
            zemtc::raise<zemtc::overflow_error>("adding param[$paramNr$] would overflow!",
                                                message_argument("paramNr", i));
        }
        total += size;
    }
    if (total > CodecParameter::MAX_CODEC_SIZE) {
        zemtc::raise<zemtc::out_of_range>("needed size bigger then max codec size: $codecSize$ > $max$",
                                          message_argument("codecSize", total),
                                          message_argument("max", CodecParameter::MAX_CODEC_SIZE));
    }
    return total;
}

std::size_t CodecParameterCollection::calculateSizeForWriting() const {
    const std::size_t contentSize = calculateSizeForWritingParameterCollection(m_items);
    return m_nested ? sizeWithHeader(contentSize) : contentSize;
}

void CodecParameterCollection::writeTo(Crypto::Buffer& out) const {
    checkNotEmpty(m_items);
    if (m_items.size() > MAX_PARAMETER_COUNT) {
        zemtc::raise<zemtc::out_of_range>("too many parameters to write: $paramCount$ > 255",
                                          message_argument("paramCount", m_items.size()));
    }
    if (m_nested) {
        writeParameterHeader(calculateSizeForWritingParameterCollection(m_items), out);
    }
    const std::uint8_t count[CodecParameter::COUNT_SIZE] = {static_cast<std::uint8_t>(m_items.size()), 0};
    out.append(count, sizeof(count));
    for (const auto& item : m_items) {
        item->writeTo(out);
    }
}

void CodecParameterCollection::assignTo(Crypto::Buffer& out) const {
    out.resize(calculateSizeForWriting());
    writeTo(out);
}

bool CodecParameterCollection::tryAssignTo(Crypto::Buffer& out, const char* failureText) const {
    try {
        assignTo(out);
        return true;
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& error) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << failureText << ": " << error;
        error.mark_processed();
        return false;
    }
}

}  // namespace Authentication
