#pragma once
// What a user should hear of at once, since nobody reads a log while he works. Warnings are in the log as well.

#include <cstdint>
#include <functional>

// An editor says how messages are shown. Without that they aren't.
void SetMapMessageHandler(std::function<void(const char* text, uint32_t flags)> handler);

inline constexpr uint32_t MAPMESSAGE_LOST = 0x401;    // something of the map was given up
inline constexpr uint32_t MAPMESSAGE_REFUSED = 0x101; // something wasn't done
void ShowMapMessage(const char* text, uint32_t flags);
