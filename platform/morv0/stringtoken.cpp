/*
 * Keeps the first text registered for each token in one process-wide map, and a mutex guards both
 * adding and looking up.
 */
#include "morv0/stringtoken.h"

#include <mutex>
#include <unordered_map>

constinit bool g_bUpdateStringTokenDatabase = false;

namespace {
struct Registry {
    std::mutex mutex;
    std::unordered_map<uint32_t, std::string> texts;
};
// Made on first use: static initialisers make tokens.
Registry& GetRegistry() {
    static Registry registry;
    return registry;
}
} // namespace

void RegisterStringToken(uint32_t token, TextView text) {
    Registry& registry = GetRegistry();
    const std::lock_guard lock(registry.mutex);
    // An entry that exists is left alone: "M_NAME" and "m_Name" share a token, so whichever comes
    // first stays.
    registry.texts.try_emplace(token, text);
}

std::string FindStringTokenText(uint32_t token) {
    Registry& registry = GetRegistry();
    const std::lock_guard lock(registry.mutex);
    const auto found = registry.texts.find(token);
    return found == registry.texts.end() ? "" : found->second;
}
