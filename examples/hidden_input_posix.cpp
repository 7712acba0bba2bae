#include "examples/hidden_input.hpp"

#include <termios.h>
#include <unistd.h>

#include <cstdio>

bool readHiddenLine(const char* prompt, char* line, int size) {
    termios settings{};
    if (tcgetattr(STDIN_FILENO, &settings) != 0) {
        return std::fgets(line, size, stdin) != nullptr;
    }
    termios silent = settings;
    silent.c_lflag = (silent.c_lflag & ~ECHO) | ECHONL;
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &silent);
    std::fputs(prompt, stderr);
    const bool wasRead = std::fgets(line, size, stdin) != nullptr;
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &settings);
    return wasRead;
}
