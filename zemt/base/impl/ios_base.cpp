#include "zemt/ios_base.hpp"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <limits>
#include <utility>

#include "zemt/allocator.hpp"
#include "zemt/handle.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

constexpr int firstUserIndex = 5;

constinit std::atomic<int> indexCounter{0};

/// The source of all word blocks. It is never released: static streams return their blocks during exit.
allocator& getIOSAllocator() {
    static allocator* const instance = allocator::global_allocator().createSubAllocator("zemt::ios base", 0).detach();
    return *instance;
}

}  // namespace

ios_base::~ios_base() {
    deallocate_words_();
}

int ios_base::xalloc() noexcept {
    return indexCounter.fetch_add(1) + firstUserIndex;
}

ios_base::PIWords* ios_base::allocate_words_(int count) noexcept {
    return static_cast<PIWords*>(getIOSAllocator().allocateNoThrow(static_cast<std::size_t>(count) * sizeof(PIWords)));
}

void ios_base::deallocate_words_(PIWords* block) noexcept {
    getIOSAllocator().deallocate(block);
}

void ios_base::deallocate_words_() noexcept {
    if (word_count_ > inline_word_count) {
        deallocate_words_(std::exchange(words_, inline_words_));
    }
    word_count_ = 0;
}

ios_base::PIWords& ios_base::grow_words_(int index, bool longWordWanted) {
    assert(index >= 0);
    if (index < word_count_) {
        return words_[index];
    }
    if (index == std::numeric_limits<int>::max()) {
        return refuse_word_(longWordWanted, 162, "zemt::ios_base::grow_words_ is not valid");
    }
    const int count = std::max(index + 1, inline_word_count);
    PIWords* const block = count == inline_word_count ? inline_words_ : allocate_words_(count);
    if (block == nullptr) {
        return refuse_word_(longWordWanted, 147, "zemt::ios_base::grow_words_ allocation failed");
    }
    std::fill(std::copy_n(words_, word_count_, block), block + count, PIWords{});
    deallocate_words_();
    words_ = block;
    word_count_ = count;
    return words_[index];
}

ios_base::PIWords& ios_base::refuse_word_(bool longWordWanted, int line, const char* text) {
    state_ |= badbit;
    if ((state_ & exception_mask_) != goodbit) {
        throwIOSFailure("zemt/base/impl/ios_base", line, text);
    }
    if (longWordWanted) {
        fallback_word_.long_word = 0;
    } else {
        fallback_word_.pointer_word = nullptr;
    }
    return fallback_word_;
}

void ios_base::copy_words_(const ios_base& source, PIWords* block) noexcept {
    deallocate_words_();
    words_ = block != nullptr ? block : inline_words_;
    word_count_ = source.word_count_;
    std::copy_n(source.words_, word_count_, words_);
}

void ios_base::swap_format_(ios_base& other) noexcept {
    for (ios_base* const stream : {this, &other}) {
        if (stream->word_count_ != inline_word_count) {  // Unset words must not be read.
            std::ranges::fill(stream->inline_words_, PIWords{});
        }
    }
    std::swap(inline_words_, other.inline_words_);
    std::swap(word_count_, other.word_count_);
    std::swap(words_, other.words_);
    for (ios_base* const stream : {this, &other}) {
        if (stream->word_count_ <= inline_word_count) {
            stream->words_ = stream->inline_words_;
        }
    }
    std::swap(precision_, other.precision_);
    std::swap(width_, other.width_);
    std::swap(flags_, other.flags_);
    std::swap(exception_mask_, other.exception_mask_);
}

void ios_base::throwIOSFailure(const char* file, int line, const char* text) {
    tThrow(failure(file, line, text));
}

void ios_base::throwNullFacetPointer(const char* file, int line) {
    tThrow(null_pointer(file, line));
}

}  // namespace zemtc
