#pragma once
// For those who open files: most paths are spelled as on disk, and need no look beforehand.

#include <string>
#include <string_view>

// ToNativePath, but in the letter case that the path has. Whoever finds nothing there asks that one.
std::string ToNativePathAsSpelled(std::string_view path);
