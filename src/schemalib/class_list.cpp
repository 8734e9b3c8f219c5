/*
 * Keeps one registry of classes by name, which RegisterClasses fills and the two lookups search.
 * Lookups share the lock and can run side by side, while registration holds it alone.
 */
#include "schemalib/class_list.h"

#include <mutex>
#include <shared_mutex>
#include <unordered_map>

namespace {

// Names repeat between families of classes, never within one.
struct Registry {
    std::shared_mutex mutex;
    // The keys only view the names, so the text behind them must live as long as the registry.
    std::unordered_multimap<std::string_view, const ClassInfo*> classes;
};

Registry& GetRegistry() {
    static Registry* registry = new Registry; // never destroyed: documents may load until the very end
    return *registry;
}

} // namespace

void RegisterClasses(const ClassList& list) {
    Registry& registry = GetRegistry();
    std::unique_lock lock(registry.mutex);
    for (const ClassListRow& row : list.classes) {
        const ClassInfo* info = row.Get();
        if (!info) continue;
        auto [first, last] = registry.classes.equal_range(info->Name());
        if (std::none_of(first, last, [&](const auto& entry) { return entry.second == info; }))
            registry.classes.emplace(info->Name(), info);
    }
}

const ClassInfo* FindClass(std::string_view name, const ClassInfo& base) {
    // The base is found without the lock and even if it was never registered.
    if (name == base.Name()) return &base;
    Registry& registry = GetRegistry();
    std::shared_lock lock(registry.mutex);
    auto [first, last] = registry.classes.equal_range(name);
    // If two families each have a class of this name, descent from the base decides which one is
    // meant.
    for (auto it = first; it != last; ++it)
        if (it->second->DerivesFrom(base)) return it->second;
    return nullptr;
}

std::vector<const ClassInfo*> FindClasses(std::string_view name) {
    Registry& registry = GetRegistry();
    std::shared_lock lock(registry.mutex);
    std::vector<const ClassInfo*> found;
    for (auto [it, last] = registry.classes.equal_range(name); it != last; ++it) found.push_back(it->second);
    return found;
}
