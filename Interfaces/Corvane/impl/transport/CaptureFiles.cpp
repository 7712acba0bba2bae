#include "Interfaces/Corvane/impl/transport/CaptureFiles.hpp"

#include <algorithm>
#include <cstring>

#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/impl/runtime/BuildInfo.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "protocol/PacketTrace.hpp"
#include "protocol/RequestPacketValidator.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/raise.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using Protocol::RawPacket;
using Protocol::RequestPacket;
using SynchronizationClient::LockedScope;

constexpr const char* REQUEST_FILE_ENDING = "_send.bin";
constexpr const char* REPLY_FILE_ENDING = "_recv.bin";
constexpr const char* END_OF_HEADER = "End of Header";

struct RunningCaptures {
    SynchronizationClient::SystemMutex lock;
    CaptureFiles* first = nullptr;
};
constinit zemtc::impl::never_destroyed<RunningCaptures> runningCaptures;

void writeRecord(PrivateFile& file, const void* bytes, std::size_t length) {
    unsigned char prefix[sizeof(std::uint32_t)];
    Protocol::storeLittleEndian(prefix, static_cast<std::uint32_t>(length));
    if (!file.isOpen() || file.write({reinterpret_cast<const char*>(prefix), sizeof prefix}) != sizeof prefix ||
        file.write({static_cast<const char*>(bytes), length}) != length) {
        zemtc::raise(CORVANE__ERR_CORVANE_CAPTURE_REPLAY_WRITE_FAIL());
    }
}

void startFile(PrivateFile& file, const zemtc::string& path, const char* title) {
    file.open(path.c_str(), PrivateFile::Existing::Remove);  // the first record tells of a failure
    for (const char* const text : {title, BuildInfo::SIMPLE_VERSION, END_OF_HEADER}) {
        writeRecord(file, text, std::strlen(text) + 1);
    }
}

bool holdsItsVarpart(const RequestPacket& packet, std::size_t length) noexcept {
    return length >= Protocol::PACKET_HEADER_SIZE && packet.getLength() <= length;
}

/// Replay never compares them, and a password can be guessed from a proof.
void eraseCredentials(unsigned char* bytes, std::size_t length) noexcept {
    const RequestPacket packet(reinterpret_cast<RawPacket*>(bytes));
    if (!holdsItsVarpart(packet, length)) {
        return;
    }
    for (auto segment = packet.getFirstSegment(); segment.isValid(); segment = packet.GetNextSegment(segment)) {
        if (segment.getLength() > static_cast<std::size_t>(bytes + length - bytesOf(segment.getRawSegment()))) {
            return;
        }
        for (Protocol::Part part = segment.getFirstPart(); part.isValid(); part = segment.GetNextPart(part)) {
            if (Protocol::holdsCredentials(part.getPartKind())) {
                unsigned char* const data = bytesOf(part.getRawPart()) + Protocol::PART_HEADER_SIZE;
                std::memset(data, 0, std::min<std::size_t>(part.getBufferLength(), bytes + length - data));
            }
        }
    }
}

}  // namespace

// ---- Opening and closing

zemtc::auto_ptr<CaptureFiles> CaptureFiles::open(const ConnectionURI& uri, zemtc::allocator& allocator) {
    const char* const state = uri.getArgument("captureReplayState");
    if (state == nullptr || *state == '\0') {
        return {};
    }
    const bool isReplay = zemtc::ascii::equalIgnoringCase(state, "replay");
    if (!isReplay && !zemtc::ascii::equalIgnoringCase(state, "capture")) {
        zemtc::raise(CORVANE__ERR_CORVANE_CAPTURE_REPLAY_BAD_STATE_ARG());
    }
    const char* const name = uri.getArgument("captureReplayTestName");
    if (name == nullptr) {
        zemtc::raise(CORVANE__ERR_CORVANE_CAPTURE_REPLAY_MISSING_FILE_PARAMETER());
    }

    auto files = zemtc::make_auto<CaptureFiles>(allocator, name, isReplay, allocator);
    if (isReplay) {
        files->openFiles();
    } else if (files->claimName()) {
        files->createFiles();
    } else {
        files.reset();
    }
    return files;
}

CaptureFiles::CaptureFiles(const char* name, bool isReplay, zemtc::allocator& allocator)
    : m_allocator(allocator), m_name(name, allocator), m_isReplay(isReplay) {}

void CaptureFiles::createFiles() {
    startFile(m_requestsOut, pathOf(REQUEST_FILE_ENDING), "Request Packets");
    startFile(m_repliesOut, pathOf(REPLY_FILE_ENDING), "Reply Packets");
}

void CaptureFiles::openFiles() {
    m_requestsIn.open(pathOf(REQUEST_FILE_ENDING));
    m_repliesIn.open(pathOf(REPLY_FILE_ENDING));
    m_requestsIn.skipHeader(m_allocator);
    m_repliesIn.skipHeader(m_allocator);
}

void CaptureFiles::close() noexcept {
    const LockedScope scope(m_mutex);
    m_requestsOut.close();
    m_repliesOut.close();
    m_requestsIn.close();
    m_repliesIn.close();
    releaseName();
}

zemtc::string CaptureFiles::pathOf(const char* ending) const {
    zemtc::string path(m_name.c_str(), m_allocator);
    path.append(ending);
    return path;
}

bool CaptureFiles::claimName() noexcept {
    RunningCaptures& running = runningCaptures.value;
    const LockedScope scope(running.lock);
    for (const CaptureFiles* other = running.first; other != nullptr; other = other->m_nextCapture) {
        if (other->m_name == m_name) {
            return false;
        }
    }
    m_nextCapture = std::exchange(running.first, this);
    return true;
}

void CaptureFiles::releaseName() noexcept {
    RunningCaptures& running = runningCaptures.value;
    const LockedScope scope(running.lock);
    for (CaptureFiles** link = &running.first; *link != nullptr; link = &(*link)->m_nextCapture) {
        if (*link == this) {
            *link = m_nextCapture;
            return;
        }
    }
}

// ---- Records

void CaptureFiles::noteInfoRequest(const void* bytes, std::size_t length) {
    const LockedScope scope(m_mutex);
    if (m_isReplay) {
        std::uint32_t recordedLength = 0;
        m_requestsIn.readRecord(m_allocator, recordedLength);
    } else {
        writeRecord(m_requestsOut, bytes, length);
    }
}

void CaptureFiles::noteRequest(const void* packet, std::size_t length) {
    const LockedScope scope(m_mutex);
    if (!m_isReplay) {
        const auto copy = zemtc::make_buffer<unsigned char>(m_allocator, length);
        std::memcpy(copy.get(), packet, length);
        eraseCredentials(copy.get(), length);
        writeRecord(m_requestsOut, copy.get(), length);
        return;
    }

    std::uint32_t recordedLength = 0;
    const auto record = m_requestsIn.readRecord(m_allocator, recordedLength);
    RequestPacket captured(reinterpret_cast<RawPacket*>(record.get()));
    const RequestPacket generated(static_cast<RawPacket*>(const_cast<void*>(packet)));  // it is only read
    if (!captured.validate(recordedLength, /*otherByteOrder=*/false) || !holdsItsVarpart(generated, length) ||
        !Protocol::validPacket(generated, captured)) {
        zemtc::raise(CORVANE__ERR_CORVANE_CAPTURE_REPLAY_SEND_PACKET_FAIL());
    }
}

void CaptureFiles::recordReceived(const void* bytes, std::size_t length) {
    const LockedScope scope(m_mutex);
    writeRecord(m_repliesOut, bytes, length);
}

void CaptureFiles::replayReceived(void* buffer, std::size_t length) {
    const LockedScope scope(m_mutex);
    for (std::size_t received = 0; received < length;) {
        received += m_repliesIn.readInto(static_cast<char*>(buffer) + received, length - received);
    }
}

// ---- Reading

void CaptureFiles::Reader::open(const zemtc::string& path) {
    bool lockFailed = false;
    m_file = FileAccessClient::fileOpen(path.c_str(), FileAccessClient::Mode::ReadOnly, 0, FileAccessClient::MUST_EXIST,
                                        lockFailed);
    if (m_file == FileAccessClient::INVALID_FILE_DESCRIPTOR) {
        zemtc::raise(CORVANE__ERR_CORVANE_CAPTURE_REPLAY_FILE_DNE(), zemtc::msgarg_text("filename", path.c_str()));
    }
    m_remaining = static_cast<std::uint64_t>(std::max<std::int64_t>(FileAccessClient::fileSize(m_file), 0));
}

void CaptureFiles::Reader::close() noexcept {
    if (m_file != FileAccessClient::INVALID_FILE_DESCRIPTOR) {
        FileAccessClient::fileClose(std::exchange(m_file, FileAccessClient::INVALID_FILE_DESCRIPTOR));
    }
    m_remaining = 0;
}

void CaptureFiles::Reader::skipHeader(zemtc::allocator& allocator) {
    for (bool isEnd = false; !isEnd;) {
        std::uint32_t length = 0;
        const auto record = readRecord(allocator, length);
        const std::string_view text(record.get(), length);
        isEnd = text.substr(0, text.find('\0')) == END_OF_HEADER;
    }
}

std::size_t CaptureFiles::Reader::readInto(char* buffer, std::size_t capacity) {
    const std::uint32_t length = readLength();
    if (length > capacity) {
        zemtc::raise(CORVANE__ERR_CORVANE_CAPTURE_REPLAY_BUFFER_SIZE_FAIL());
    }
    read(buffer, length);
    return length;
}

zemtc::auto_ptr<char> CaptureFiles::Reader::readRecord(zemtc::allocator& allocator, std::uint32_t& length) {
    length = readLength();
    requireBytes(length);
    auto record = zemtc::make_buffer(allocator, std::max<std::size_t>(length, 1));
    read(record.get(), length);
    return record;
}

std::uint32_t CaptureFiles::Reader::readLength() {
    unsigned char bytes[sizeof(std::uint32_t)];
    read(bytes, sizeof bytes);
    return Protocol::loadLittleEndian<std::uint32_t>(bytes);
}

void CaptureFiles::Reader::requireBytes(std::size_t count) const {
    if (count > m_remaining) {
        zemtc::raise(CORVANE__ERR_CORVANE_CAPTURE_REPLAY_READ_FAIL());
    }
}

void CaptureFiles::Reader::read(void* buffer, std::size_t length) {
    requireBytes(length);
    m_remaining -= length;
    for (std::size_t done = 0; done < length;) {
        const std::int64_t count = FileAccessClient::fileRead(m_file, static_cast<char*>(buffer) + done, length - done);
        if (count <= 0) {
            zemtc::raise(CORVANE__ERR_CORVANE_CAPTURE_REPLAY_READ_FAIL());
        }
        done += static_cast<std::size_t>(count);
    }
}

}  // namespace Corvane
