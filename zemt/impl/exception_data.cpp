#include "zemt/impl/exception_data.hpp"

#include <cstring>

#include "zemt/import.hpp"

namespace zemtc {
namespace {

constinit impl::HashLock s_lockwd[impl::hashLockCount];

/// Holds the lock that belongs to an address. The sections are a few instructions long, so there is no back-off.
class HashLockScope : non_copyable {
public:
    explicit HashLockScope(const void* address) noexcept
        : word_(impl::getHashLocks()[reinterpret_cast<std::uintptr_t>(address) % impl::hashLockCount].word) {
        std::uint32_t expected = 0;
        while (!word_.compare_exchange_weak(expected, 1, std::memory_order_acquire)) {
            expected = 0;
        }
    }
    ~HashLockScope() { word_.store(0, std::memory_order_release); }

private:
    std::atomic<std::uint32_t>& word_;
};

// The sizes of the blocks, without the text.
constexpr std::size_t dataAlignment = 16;
constexpr std::size_t dataBlockSize = 127;
constexpr std::size_t nodeBlockSize = 56;
static_assert(sizeof(exception_data) + dataAlignment - 1 <= dataBlockSize);
static_assert(sizeof(exception_node) <= nodeBlockSize);

std::size_t lengthOf(const char* text) noexcept {
    return text != nullptr ? std::strlen(text) : 0;
}

}  // namespace

impl::HashLock* impl::getHashLocks() noexcept {
    return s_lockwd;
}

exception_node::exception_node(const char* file, int line, int number, const char* text, std::size_t length) noexcept
    : file_(file), line_(line), number_(number) {
    message_.init(text, length);
}

exception_data::exception_data(allocator& owner, std::uint8_t offset, const char* file, int line, int number,
                               const char* text, std::size_t length) noexcept
    : allocator_(&owner), offset_(offset), head_(file, line, number, text, length) {}

exception_data* exception_data::create(allocator& owner, const char* file, int line, int number,
                                       const char* text) noexcept {
    const std::size_t length = lengthOf(text);
    auto* block = static_cast<char*>(owner.allocateNoThrow(dataBlockSize + message_node::text_room(length)));
    if (block == nullptr) {
        return nullptr;
    }
    const auto offset = static_cast<std::uint8_t>(-reinterpret_cast<std::uintptr_t>(block) % dataAlignment);
    return new (block + offset) exception_data(owner, offset, file, line, number, text, length);
}

void exception_data::destroy_chain(exception_data* data) noexcept {
    do {
        exception_data* successor = data->next();
        data->free();
        data = successor;
    } while (data != nullptr && data->unlink_pred());
}

void exception_data::free() noexcept {
    allocator& owner = *allocator_;
    head_.message_.destroy(owner);
    for (exception_node* node = head_.next_; node != nullptr;) {
        node->message_.destroy(owner);
        owner.deallocate(std::exchange(node, node->next_));
    }
    owner.deallocate(reinterpret_cast<char*>(this) - offset_);
}

exception_node& exception_data::last_node() noexcept {
    exception_node* node = &head_;
    while (node->next_ != nullptr) {
        node = node->next_;
    }
    return *node;
}

exception_node* exception_data::append_node(const char* file, int line, int number, const char* text) noexcept {
    const std::size_t length = lengthOf(text);
    void* block = allocator_->allocateNoThrow(nodeBlockSize + message_node::text_room(length));
    if (block == nullptr) {
        return nullptr;
    }
    return last_node().next_ = new (block) exception_node(file, line, number, text, length);
}

bool exception_data::append_chain(exception_data& other) noexcept {
    for (const exception_data* link = &other; link != nullptr; link = link->next()) {
        if (link == this) {
            return false;
        }
    }
    if (!other.lock_chain()) {
        return false;
    }
    exception_data* last = this;
    for (exception_data* successor = nullptr; !last->next_.compare_exchange_strong(successor, &other);) {
        last = std::exchange(successor, nullptr);
    }
    other.update_pred(*last);
    return true;
}

void exception_data::increment() noexcept {
    {
        const HashLockScope lock(&predecessor_);
        ++holders_;
    }
    set_processed(false);
}

bool exception_data::decrement() noexcept {
    const HashLockScope lock(&predecessor_);
    return --holders_ == 0 && predecessor_ == 0;
}

bool exception_data::lock_chain() noexcept {
    const HashLockScope lock(&predecessor_);
    if (predecessor_ != 0) {
        return false;
    }
    predecessor_ = PREV_LINK_LOCK;
    return true;
}

void exception_data::update_pred(const exception_data& predecessor) noexcept {
    std::uintptr_t found = 0;
    {
        const HashLockScope lock(&predecessor_);
        found = std::exchange(predecessor_, reinterpret_cast<std::uintptr_t>(&predecessor));
    }
    if (found != PREV_LINK_LOCK) {
        zemtc_extern::import::abort("zemt/base/impl/exception", 217,
                                    "Unexpected link, aborting: ", static_cast<std::int64_t>(found));
    }
}

bool exception_data::unlink_pred() noexcept {
    const HashLockScope lock(&predecessor_);
    predecessor_ = 0;
    return holders_ == 0;
}

}  // namespace zemtc
