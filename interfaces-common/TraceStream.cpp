#include "interfaces-common/TraceStream.hpp"

#include "zemt/stdexcept.hpp"

namespace InterfacesCommon {

TraceStream::TraceStream(TraceStreamWriter* writer, zemtc::allocator& allocator)
    : m_writer(writer), m_stream(zemtc::make_auto<zemtc::ostream>(allocator, this)) {
    setp(m_buffer.data(), &m_buffer.back());
}

TraceStream::~TraceStream() {
    m_stream->flush();
}

int TraceStream::sync() {
    if (pptr() != pbase()) {
        try {
            handOver(static_cast<std::size_t>(pptr() - pbase()));
        } catch (zemtc::bad_alloc const& error) {
            error.ignore_on_purpose();
            return -1;
        }
    }
    return 0;
}

int TraceStream::overflow(int character) {
    if (character == traits_type::eof()) {
        sync();
    } else {
        m_buffer.back() = static_cast<char>(character);
        handOver(m_buffer.size());
    }
    return 0;
}

void TraceStream::handOver(std::size_t length) {
    if (m_writer != nullptr) {
        m_writer->write(m_buffer.data(), length);
    }
    setp(m_buffer.data(), &m_buffer.back());
}

}  // namespace InterfacesCommon
