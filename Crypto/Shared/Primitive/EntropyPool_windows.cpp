#include "Crypto/Shared/Primitive/EntropyPool.hpp"

#include "Crypto/Shared/Primitive/SysRNG.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace Crypto::Primitive {
namespace {

void feed(SHA1& hash, const auto& value) {
    hash.update(&value, sizeof value);
}

template <class Function>
Function* find(HMODULE library, const char* name) {
    return reinterpret_cast<Function*>(reinterpret_cast<void*>(::GetProcAddress(library, name)));
}

/// Loaded only now, and for good: a service need not have a desktop.
void feedDesktop(SHA1& hash) {
    const HMODULE user32 = ::LoadLibraryExA("user32.dll", nullptr, LOAD_LIBRARY_SEARCH_SYSTEM32);
    if (user32 == nullptr) {
        return;
    }
    const auto foregroundWindow = find<decltype(::GetForegroundWindow)>(user32, "GetForegroundWindow");
    if (const HWND window = foregroundWindow != nullptr ? foregroundWindow() : nullptr) {
        feed(hash, window);
    }
    if (const auto queueStatus = find<decltype(::GetQueueStatus)>(user32, "GetQueueStatus")) {
        constexpr UINT ALL_INPUT = 0x4BF;
        feed(hash, queueStatus(ALL_INPUT));
    }
}

void feedHeaps(SHA1& hash, HANDLE snapshot) {
    constexpr int MOST_ENTRIES = 33;
    const DWORD start = ::GetTickCount();
    const auto hasTime = [&] { return ::GetTickCount() - start < 500; };
    HEAPLIST32 heap{};
    heap.dwSize = sizeof heap;
    for (BOOL more = ::Heap32ListFirst(snapshot, &heap); more; more = ::Heap32ListNext(snapshot, &heap) && hasTime()) {
        feed(hash, heap);
        HEAPENTRY32 entry{};
        entry.dwSize = sizeof entry;
        int entries = 0;
        for (BOOL found = ::Heap32First(&entry, heap.th32ProcessID, heap.th32HeapID); found;
             found = ++entries < MOST_ENTRIES && hasTime() && ::Heap32Next(&entry)) {
            feed(hash, entry);
        }
    }
}

template <class Entry>
void feedList(SHA1& hash, HANDLE snapshot, BOOL (*first)(HANDLE, Entry*), BOOL (*next)(HANDLE, Entry*)) {
    Entry entry{};
    entry.dwSize = sizeof entry;
    for (BOOL more = first(snapshot, &entry); more; more = next(snapshot, &entry)) {
        feed(hash, entry);
    }
}

}  // namespace

bool EntropyPool::hashSystemEntropy() {
    // All the rest can be guessed by another process of the machine.
    FixedSizeBuffer<SEED_SIZE, true> random;
    if (!SysRNG().read(random.get_nc(), SEED_SIZE)) {
        return false;
    }
    m_gatherer.update(random.get(), SEED_SIZE);

    MEMORYSTATUS memory{};
    ::GlobalMemoryStatus(&memory);
    feed(m_gatherer, memory);
    feed(m_gatherer, ::GetCurrentProcessId());
    if (LARGE_INTEGER counter; ::QueryPerformanceCounter(&counter)) {
        feed(m_gatherer, counter);
    }
    feedDesktop(m_gatherer);
    if (const auto snapshot = zemtc::impl::own_file(::CreateToolhelp32Snapshot(TH32CS_SNAPALL, 0))) {
        feedHeaps(m_gatherer, snapshot.get());
        feedList(m_gatherer, snapshot.get(), ::Process32First, ::Process32Next);
        feedList(m_gatherer, snapshot.get(), ::Thread32First, ::Thread32Next);
    }
    return true;
}

}  // namespace Crypto::Primitive
