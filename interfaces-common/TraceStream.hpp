#pragma once

#include <array>

#include "interfaces-common/TraceStreamWriter.hpp"
#include "zemt/memory.hpp"
#include "zemt/ostream.hpp"

namespace InterfacesCommon {

/// One thread's buffer of trace text, with the stream that writes into it. The text goes to the writer when 1024
/// characters have collected, at a flush and at destruction. Only `TraceStreamer` needs this class.
class TraceStream : public zemtc::basic_streambuf<char> {
public:
    /// The writer must outlive this object; without one the text is dropped. Throws `zemtc::bad_alloc`.
    TraceStream(TraceStreamWriter* writer, zemtc::allocator& allocator);
    ~TraceStream() override;

    zemtc::ostream& stream() noexcept { return *m_stream; }

protected:
    /// Both fail, and keep the text, when the writer runs out of memory.
    int sync() override;
    int overflow(int character) override;

private:
    bool handOver(std::size_t length);

    TraceStreamWriter* m_writer;
    zemtc::auto_ptr<zemtc::ostream> m_stream;
    std::array<char, 1024> m_buffer;  ///< The last place is outside the put area: it takes the overflowing character.
};

}  // namespace InterfacesCommon
