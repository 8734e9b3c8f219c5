#pragma once
#include <cstdlib>

// Whether there is a display for windows. A program that opens one without is ended by Qt, which advises to install the
// program anew.
inline bool HasDisplay() {
    return std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY") || std::getenv("QT_QPA_PLATFORM");
}
