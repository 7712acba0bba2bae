#pragma once

/// Reads a line of standard input, in UTF-8. A terminal shows `prompt`, on standard error, and not what is typed.
/// Returns false at the end of the input, or when a line that was typed doesn't fit.
bool readHiddenLine(const char* prompt, char* line, int size);
