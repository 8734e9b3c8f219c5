/*
 * Passes messages to one handler shared by the whole program, kept in a function's static that is
 * made on first use.
 */
#include "mapdoc/usermessages.h"

static std::function<void(const char*, uint32_t)>& GetHandler() {
    static std::function<void(const char*, uint32_t)> handler;
    return handler;
}

void SetMapMessageHandler(std::function<void(const char* text, uint32_t flags)> handler) {
    GetHandler() = std::move(handler);
}

void ShowMapMessage(const char* text, uint32_t flags) {
    if (GetHandler()) GetHandler()(text, flags);
}
