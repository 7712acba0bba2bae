#include "zemt/ext/buffer_stream.hpp"

namespace zemtc::impl {

FixedBufferStream::FixedBufferStream(char* array, std::size_t size) : buffer_(array), size_(size), stream_(this) {
    setp_(array, size != 0 ? array + size - 1 : array);
}

int FixedBufferStream::sync() {
    terminate_();
    return 0;
}

int FixedBufferStream::overflow(int c) {
    if (stream_.set_badbit()) {
        ios_base::throwIOSFailure("zemt/ext/buffer_stream", 142, "buffer_stream::overflow");
    }
    return c != traits_type::eof() ? c : 0;
}

}  // namespace zemtc::impl
