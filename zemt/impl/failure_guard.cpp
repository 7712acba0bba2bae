#include "zemt/impl/failure_guard.hpp"

#include <cxxabi.h>

#include <exception>

#include "zemt/stdexcept.hpp"

namespace zemtc::impl {

// A cancellation has no exception object, so its handler's reference is null by design.
template <class Char, class Traits>
__attribute__((no_sanitize("null"))) void handleStreamException(basic_ios<Char, Traits>& stream) {
    try {
        throw;
    } catch (const abi::__forced_unwind&) {
        stream.set_badbit();
        throw;
    } catch (const bad_alloc&) {
        stream.set_badbit();
        throw;
    } catch (exception& error) {
        if (stream.set_badbit()) {
            throw;
        }
        error.dump();
    } catch (const std::exception&) {
        if (stream.set_badbit()) {
            throw;
        }
    }
}

template void handleStreamException(basic_ios<char>&);
template void handleStreamException(basic_ios<wchar_t>&);

}  // namespace zemtc::impl
