/*
 * Searches a class and its bases depth first for one that satisfies a predicate, with a list of
 * the classes already visited.
 */
#include "fgdlib/family.h"

#include "fgdlib/gamedata.h"

#include <algorithm>

const CFGDClass* FindInFamily(const CFGDClass& fgdClass, const std::function<bool(const CFGDClass&)>& has) {
    std::vector<const CFGDClass*> asked; // few, as a rule, and maps ask this of each entity
    asked.reserve(16);
    const auto find = [&](auto& self, const CFGDClass& asking) -> const CFGDClass* {
        if (std::ranges::find(asked, &asking) != asked.end()) return nullptr;
        // Noted before the bases are entered, so even a class that is its own base ends the
        // search.
        asked.push_back(&asking);
        for (const CFGDClass* base : asking.m_Bases)
            if (const CFGDClass* found = self(self, *base)) return found;
        return has(asking) ? &asking : nullptr;
    };
    return find(find, fgdClass);
}
