#include <algorithm>
#include <optional>

#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Common/Exception.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Primitive/Base64.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/raise.hpp"

namespace Crypto {

const char* toString(PrivateKeyType type) noexcept {
    constexpr const char* NAMES[] = {"Rsa", "Dsa", "Ec", "Pkcs8", "Encrypted", "Unknown"};
    const auto index = static_cast<std::size_t>(type);
    return index < std::size(NAMES) ? NAMES[index] : "Invalid";
}

namespace CryptoUtil {
namespace {

using std::string_view;

constexpr std::size_t NOWHERE = string_view::npos;
constexpr std::size_t LINE_LENGTH = 64;
constexpr const char* MASK = "***";
constexpr string_view DASHES = "-----";
constexpr string_view ANY_BEGIN = "-----BEGIN";
constexpr string_view LINE_BREAKS = "\r\n";
constexpr string_view WHITE_SPACE = "\r\n ";

struct Markers {
    string_view begin;
    string_view end;
};

constexpr Markers CERTIFICATE{"-----BEGIN CERTIFICATE-----", "-----END CERTIFICATE-----"};
constexpr Markers TRUSTED_CERTIFICATE{"-----BEGIN TRUSTED CERTIFICATE-----", "-----END TRUSTED CERTIFICATE-----"};

struct KeyLabel {
    Markers markers;
    PrivateKeyType type;
    const char* traceWord;
};

// clang-format off
/// In the order in which they are looked for.
constexpr KeyLabel KEY_LABELS[] = {
    {{"-----BEGIN RSA PRIVATE KEY-----",       "-----END RSA PRIVATE KEY-----"},       PrivateKeyType::Rsa,       "pkcs5"},
    {{"-----BEGIN PRIVATE KEY-----",           "-----END PRIVATE KEY-----"},           PrivateKeyType::Pkcs8,     "pkcs8"},
    {{"-----BEGIN EC PRIVATE KEY-----",        "-----END EC PRIVATE KEY-----"},        PrivateKeyType::Ec,        "ec"},
    {{"-----BEGIN DSA PRIVATE KEY-----",       "-----END DSA PRIVATE KEY-----"},       PrivateKeyType::Dsa,       "dsa"},
    {{"-----BEGIN ENCRYPTED PRIVATE KEY-----", "-----END ENCRYPTED PRIVATE KEY-----"}, PrivateKeyType::Encrypted, "encrypted"},
};
// clang-format on

bool contains(string_view text, string_view part) noexcept {
    return text.find(part) != NOWHERE;
}

/// Whether the text may hold a private key, also one whose marker is mistyped or missing: every key in Base64 begins
/// with "M" and has 60 characters or more.
bool mayHoldPrivateKey(string_view text) noexcept {
    constexpr std::size_t SHORTEST_KEY = 60;
    constexpr string_view LABEL = "PRIVATE KEY";
    const auto isSame = [](char character, char capital) { return zemtc::ascii::toUpper(character) == capital; };
    if (std::search(text.begin(), text.end(), LABEL.begin(), LABEL.end(), isSame) != text.end()) {
        return true;
    }

    std::size_t digits = 0;
    bool beginsLikeAKey = false;
    for (const char character : text) {
        if (zemtc::ascii::isLetterOrDigit(character) || string_view("+/=").find(character) != NOWHERE) {
            beginsLikeAKey = digits++ == 0 ? character == 'M' : beginsLikeAKey;
        } else if (string_view(" \t\r\n").find(character) == NOWHERE) {
            return false;
        }
    }
    return beginsLikeAKey && digits >= SHORTEST_KEY;
}

/// Returns the label of the text's key and sets `start`; returns null when there is no key.
const KeyLabel* findKeyLabel(string_view text, std::size_t& start) noexcept {
    for (const KeyLabel& label : KEY_LABELS) {
        start = text.find(label.markers.begin);
        if (start != NOWHERE) {
            return &label;
        }
    }
    return nullptr;
}

/// Returns the text from `start` through the next `endMarker`; empty when either is missing.
string_view blockAt(string_view text, std::size_t start, string_view endMarker) noexcept {
    const std::size_t end = text.find(endMarker, start);
    return end != NOWHERE ? text.substr(start, end + endMarker.size() - start) : string_view();
}

/// The search goes on `gap` characters after each block.
void appendBlocks(string_view text, const Markers& markers, std::size_t gap, PEMBlocks& blocks) {
    for (std::size_t position = 0;;) {
        const std::size_t start = text.find(markers.begin, position);
        const string_view block = blockAt(text, start, markers.end);
        if (block.empty()) {
            return;
        }
        blocks.push_back(block);
        position = start + block.size() + gap;
    }
}

void append(Buffer& out, string_view text) {
    out.append(text.data(), text.size());
}

/// Appends the characters of `text` that are not among `dropped`.
void appendWithout(Buffer& out, string_view text, string_view dropped) {
    out.resize(out.size_used() + text.size(), true);
    std::uint8_t* const start = out.get_nc() + out.size_used();
    const auto* const end = std::remove_copy_if(text.begin(), text.end(), start, [dropped](char character) {
        return character <= ' ' && dropped.find(character) != NOWHERE;
    });
    out.size_used(out.size_used() + static_cast<std::size_t>(end - start));
}

void appendInLines(Buffer& out, string_view body) {
    for (std::size_t position = 0; position < body.size(); position += LINE_LENGTH) {
        append(out, body.substr(position, LINE_LENGTH));
        append(out, "\n");
    }
}

/// An upper limit for the formatted size of any blocks that take `size` characters.
std::size_t formattedSizeOf(std::size_t size) noexcept {
    return size + size / 8 + 16;
}

std::size_t requireDashes(string_view text, std::size_t from) {
    const std::size_t position = text.find(DASHES, from);
    if (position == NOWHERE) {
        zemtc::raise<zemtc::invalid_argument>("PEM string is malformed");
    }
    return position;
}

/// The two lines with which an encrypted key of the traditional form begins.
struct EncryptionHeader {
    static constexpr string_view PROC_TYPE = "Proc-Type:";
    static constexpr string_view DEK_INFO = "DEK-Info:";

    std::size_t start = 0;
    std::size_t end = 0;
    string_view procType;
    string_view dekInfo;
};

/// Reads `name` and the word after it, and moves `position` past both. Returns nothing for another name.
string_view readHeaderField(string_view text, std::size_t& position, string_view name) noexcept {
    const auto skipSpace = [&] { position = std::min(text.find_first_not_of(WHITE_SPACE, position), text.size()); };
    skipSpace();
    if (!text.substr(position).starts_with(name)) {
        return {};
    }
    position += name.size();
    skipSpace();
    const string_view value = text.substr(position, text.find_first_of(WHITE_SPACE, position) - position);
    position += value.size();
    return value;
}

std::optional<EncryptionHeader> findEncryptionHeader(string_view pem) noexcept {
    const std::size_t opening = pem.find(DASHES);
    const std::size_t closing = opening != NOWHERE ? pem.find(DASHES, opening + 1) : NOWHERE;
    if (closing == NOWHERE) {
        return std::nullopt;
    }
    EncryptionHeader header;
    header.start = header.end = closing + DASHES.size();
    header.procType = readHeaderField(pem, header.end, EncryptionHeader::PROC_TYPE);
    header.dekInfo = readHeaderField(pem, header.end, EncryptionHeader::DEK_INFO);
    return !header.procType.empty() && !header.dekInfo.empty() ? std::optional(header) : std::nullopt;
}

CertificateDefinitionInvalidException invalidFormat(string_view text) {
    const zemtc::string shown(maskPrivateKey(text), getAllocator());
    return zemtc::make_error<CertificateDefinitionInvalidException>("Invalid certificate format: $in$",
                                                                    zemtc::msgarg_text("in", shown.c_str()));
}

}  // namespace

const char* maskStoreName(const char* name) noexcept {
    if (name == nullptr) {
        return "";
    }
    const string_view text(name);
    const bool isText = contains(text, ANY_BEGIN) || text.find_first_of(LINE_BREAKS) != NOWHERE;
    return isText || mayHoldPrivateKey(text) ? MASK : name;
}

string_view maskPrivateKey(string_view text) noexcept {
    return mayHoldPrivateKey(text) ? MASK : text;
}

bool containsPEMCertificate(string_view text) noexcept {
    return contains(text, CERTIFICATE.begin);
}

void trimCertificatePEM(zemtc::string& text) {
    if (const std::size_t marker = text.view().find(ANY_BEGIN); marker != NOWHERE && marker != 0) {
        DynamicBuffer trimmed(text.size());
        appendWithout(trimmed, text.view().substr(0, marker), WHITE_SPACE);
        append(trimmed, text.view().substr(marker));
        text.assign(trimmed.view());
    }
}

std::size_t findPrivateKey(string_view text) noexcept {
    std::size_t start = NOWHERE;
    findKeyLabel(text, start);
    return start;
}

void extractPrivateKeyFromPEM(string_view text, std::size_t start, string_view& key, string_view endMarker) noexcept {
    if (const string_view block = blockAt(text, start, endMarker); !block.empty()) {
        key = block;
    }
}

void parseCertificates(string_view text, PEMBlocks& certificates) {
    appendBlocks(text, CERTIFICATE, 0, certificates);
    appendBlocks(text, TRUSTED_CERTIFICATE, 1, certificates);
}

PrivateKeyType parseOwnCertificatePEM(string_view text, PEMBlocks& certificates, string_view& key) {
    std::size_t start = NOWHERE;
    const KeyLabel* const label = findKeyLabel(text, start);
    if (label == nullptr) {
        zemtc::raise<MissingPrivateKeyException>("No private key given in own certificate");
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "found private key (" << label->traceWord << ")";
    extractPrivateKeyFromPEM(text, start, key, label->markers.end);
    parseCertificates(text, certificates);
    return label->type;
}

PrivateKeyType parseOwnCertificatePEM(string_view text, PEMBlocks& certificates) {
    string_view key;
    return parseOwnCertificatePEM(text, certificates, key);
}

void extractPEMEntries(string_view text, PEMBlocks& entries) {
    constexpr string_view BEGIN = "-----BEGIN ";
    DynamicBuffer endMarker(LINE_LENGTH);
    for (std::size_t start = text.find(BEGIN); start != NOWHERE;) {
        const std::size_t label = start + BEGIN.size();
        const std::size_t closing = text.find(DASHES, label);
        if (closing == NOWHERE) {
            return;
        }
        std::size_t next = closing + DASHES.size();
        endMarker.clear();
        append(endMarker, "-----END ");
        append(endMarker, text.substr(label, next - label));
        if (const std::size_t end = text.find(endMarker.view(), next); end != NOWHERE) {
            next = end + endMarker.size_used();
            entries.push_back(text.substr(start, next - start));
        }
        start = text.find(BEGIN, next);
    }
}

void normalizeCertificateFormat(string_view text, Buffer& der) {
    const string_view block = text.substr(std::min(text.find_first_not_of(WHITE_SPACE), text.size()));
    const Markers& markers = block.starts_with(CERTIFICATE.begin) ? CERTIFICATE : TRUSTED_CERTIFICATE;
    const std::size_t end = block.find(markers.end, markers.begin.size());
    if (!block.starts_with(markers.begin) || end == NOWHERE) {
        zemtc::tThrow(invalidFormat(text));
    }

    DynamicBuffer base64(block.size());
    appendWithout(base64, block.substr(markers.begin.size(), end - markers.begin.size()), WHITE_SPACE);
    appendWithout(base64, block.substr(end + markers.end.size()), WHITE_SPACE);
    try {
        Primitive::Base64::decode(base64.get(), base64.size_used(), der);
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& cause) {
        CertificateDefinitionInvalidException error = invalidFormat(text);
        error.append_exp(cause);
        zemtc::tThrow(error);
    }
}

void createPEMFromDER(const char* contentType, const Buffer& der, zemtc::string& pem) {
    if (contentType == nullptr) {
        zemtc::raise<zemtc::invalid_argument>("contentType is nullptr");
    }
    if (*contentType == '\0') {
        zemtc::raise<zemtc::invalid_argument>("contentType is empty");
    }
    if (der.empty()) {
        zemtc::raise<zemtc::invalid_argument>("contentDER is empty");
    }
    zemtc::string label(contentType, getAllocator());
    std::transform(label.begin(), label.end(), label.begin(), zemtc::ascii::toUpper);
    zemtc::string body(getAllocator());
    Primitive::Base64::encodeInternal(der.get(), der.size_used(), body, false);

    DynamicBuffer text(formattedSizeOf(body.size()) + 2 * label.size() + LINE_LENGTH);
    text << "-----BEGIN " << label << "-----\n";
    appendInLines(text, body);
    text << "-----END " << label << "-----";
    pem.assign(text.view());
}

void formatPEMString(string_view pem, Buffer& out) {
    const std::optional<EncryptionHeader> header = findEncryptionHeader(pem);
    DynamicBuffer flat(pem.size());
    appendWithout(flat, pem.substr(0, header ? header->start : 0), LINE_BREAKS);
    appendWithout(flat, pem.substr(header ? header->end : 0), LINE_BREAKS);

    const string_view text = flat.view();
    const std::size_t beginLine = requireDashes(text, 0);
    const std::size_t body = requireDashes(text, beginLine + 1) + DASHES.size();
    const std::size_t afterBody = requireDashes(text, body);

    // Dashes that blanks kept apart may have joined, so the END line is looked for again.
    DynamicBuffer restBuffer(text.size() - body);
    appendWithout(restBuffer, text.substr(body, afterBody - body), " ");
    append(restBuffer, text.substr(afterBody));
    const string_view rest = restBuffer.view();
    const std::size_t endLine = requireDashes(rest, 0);
    const std::size_t tail = requireDashes(rest, endLine + 1);

    out.resize(out.size_used() + formattedSizeOf(pem.size()), true);
    appendWithout(out, text.substr(0, beginLine), " ");
    append(out, text.substr(beginLine, body - beginLine));
    append(out, "\n");
    if (header) {
        for (const string_view piece :
             std::initializer_list<string_view>{EncryptionHeader::PROC_TYPE, " ", header->procType, "\n",
                                                EncryptionHeader::DEK_INFO, " ", header->dekInfo, "\n\n"}) {
            append(out, piece);
        }
    }
    appendInLines(out, rest.substr(0, endLine));
    append(out, rest.substr(endLine, tail - endLine));
    appendWithout(out, rest.substr(tail), " ");
}

void formatPEMString(zemtc::string& pem) {
    DynamicBuffer formatted;
    formatPEMString(pem.view(), formatted);
    pem.assign(formatted.view());
}

void normalizePEM(string_view text, Buffer& out) {
    PEMBlocks entries(getAllocator());
    extractPEMEntries(text, entries);
    out.resize(formattedSizeOf(text.size()) + 16);  // a buffer grows by no more than is asked for
    for (const string_view entry : entries) {
        formatPEMString(entry, out);
        append(out, "\n");
    }
}

}  // namespace CryptoUtil
}  // namespace Crypto
