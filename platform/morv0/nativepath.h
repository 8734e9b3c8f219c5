#pragma once
// For those who open files: most paths are spelled as on disk, and need no look beforehand.

#include <string>
#include <string_view>

// ToNativePath, but in the letter case that the path has. Whoever finds nothing there asks that one.
std::string ToNativePathAsSpelled(std::string_view path);

// A file's descriptor, to read it, or -1. Then errno says why, and is 0 when the path maps to nothing. Devices and
// pipes are refused: some never end, and others let the reader wait for ever.
int OpenToRead(std::string_view path);
