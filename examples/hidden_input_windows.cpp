#include "examples/hidden_input.hpp"

#include <windows.h>

#include <cstdio>
#include <iterator>

#include "kernel/flat/secure_clear.h"

// The C library would give the characters in the console's code page.
bool readHiddenLine(const char* prompt, char* line, int size) {
    const HANDLE input = GetStdHandle(STD_INPUT_HANDLE);
    DWORD mode = 0;
    if (!GetConsoleMode(input, &mode)) {
        return std::fgets(line, size, stdin) != nullptr;
    }
    SetConsoleMode(input, mode & ~DWORD{ENABLE_ECHO_INPUT});
    std::fputs(prompt, stderr);
    wchar_t typed[256];
    DWORD count = 0;
    ReadConsoleW(input, typed, std::size(typed), &count, nullptr);
    SetConsoleMode(input, mode);
    std::fputs("\n", stderr);

    if (count >= 2 && typed[count - 2] == L'\r') {
        typed[--count - 1] = L'\n';
    }
    const int length =
        WideCharToMultiByte(CP_UTF8, 0, typed, static_cast<int>(count), line, size - 1, nullptr, nullptr);
    SecureClearMemory(typed, sizeof typed);
    line[length] = '\0';
    return length != 0;
}
