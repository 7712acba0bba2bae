// Records a session into two files, or replays it from them without a server. With the URI arguments
// captureReplayState=capture or =replay and captureReplayTestName=NAME the files are NAME_send.bin and NAME_recv.bin.
//
// A file is a sequence of records: a length of 4 bytes, little-endian, and that many bytes. The first three are the
// terminated texts "Request Packets" or "Reply Packets", the library's version and "End of Header". Then follow each
// request before compression, and the bytes of each raw receive.
#pragma once

#include <cstddef>
#include <cstdint>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/impl/trace/PrivateFile.hpp"
#include "zemt/memory.hpp"
#include "zemt/string.hpp"

namespace Corvane {

class ConnectionURI;

/// The files of one communication. Any thread may call it. Failures are the errors ERR_CORVANE_CAPTURE_REPLAY_*.
class CaptureFiles {
public:
    /// Returns null when the URI asks for neither mode. Also for a capture under a name that another communication of
    /// the process is capturing under: a cancel connection or a further session must not replace the running capture.
    static zemtc::auto_ptr<CaptureFiles> open(const ConnectionURI& uri, zemtc::allocator& allocator);

    /// For `open` alone.
    CaptureFiles(const char* name, bool isReplay, zemtc::allocator& allocator);
    CaptureFiles(const CaptureFiles&) = delete;
    CaptureFiles& operator=(const CaptureFiles&) = delete;
    ~CaptureFiles() { close(); }

    bool isReplay() const noexcept { return m_isReplay; }

    /// Records the greeting, or passes over the recorded one.
    void noteInfoRequest(const void* bytes, std::size_t length);
    /// Records a request with zeros for its credentials, or checks that it is the recorded one.
    void noteRequest(const void* packet, std::size_t length);

    void recordReceived(const void* bytes, std::size_t length);
    /// Fills the buffer from whole records.
    void replayReceived(void* buffer, std::size_t length);

    /// Closes the files and frees their name. Every later record fails.
    void close() noexcept;

private:
    /// A file that is replayed.
    class Reader {
    public:
        Reader() = default;
        Reader(const Reader&) = delete;
        Reader& operator=(const Reader&) = delete;
        ~Reader() { close(); }

        void open(const zemtc::string& path);
        void close() noexcept;
        void skipHeader(zemtc::allocator& allocator);

        /// Reads a record of at most `capacity` bytes, and returns its length.
        std::size_t readInto(char* buffer, std::size_t capacity);
        zemtc::auto_ptr<char> readRecord(zemtc::allocator& allocator, std::uint32_t& length);

    private:
        std::uint32_t readLength();
        void requireBytes(std::size_t count) const;
        void read(void* buffer, std::size_t length);

        int m_file = -1;
        std::uint64_t m_remaining = 0;
    };

    bool claimName() noexcept;
    void releaseName() noexcept;
    void createFiles();
    void openFiles();
    zemtc::string pathOf(const char* ending) const;

    zemtc::allocator& m_allocator;
    const zemtc::string m_name;
    const bool m_isReplay;
    CaptureFiles* m_nextCapture = nullptr;  ///< In the process's list of running captures, under that list's lock.

    SynchronizationClient::SystemMutex m_mutex;  ///< A heartbeat is sent, or fails, while another thread receives.
    PrivateFile m_requestsOut;
    PrivateFile m_repliesOut;
    Reader m_requestsIn;
    Reader m_repliesIn;
};

}  // namespace Corvane
