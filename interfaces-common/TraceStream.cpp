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
    return pptr() == pbase() || handOver(static_cast<std::size_t>(pptr() - pbase())) ? 0 : -1;
}

int TraceStream::overflow(int character) {
    if (character == traits_type::eof()) {
        sync();
        return 0;
    }
    m_buffer.back() = static_cast<char>(character);
    return handOver(m_buffer.size()) ? 0 : traits_type::eof();
}

bool TraceStream::handOver(std::size_t length) {
    try {
        if (m_writer != nullptr) {
            m_writer->write(m_buffer.data(), length);
        }
    } catch (const zemtc::bad_alloc& error) {
        // The stream would pass this error on whatever its mask says, into the code that is traced.
        error.ignore_on_purpose();
        return false;
    }
    setp(m_buffer.data(), &m_buffer.back());
    return true;
}

}  // namespace InterfacesCommon
