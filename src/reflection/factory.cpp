/*
 * Finds classes by name and gathers their type infos, each by walking a class list and passing
 * over rows that give null.
 */
#include "reflection/factory.h"

#include "morv0/text.h"
#include "reflection/attributes.h"

#include <cassert>

namespace Reflection {

const ClassInfo* FindCreatableClass(const ClassList& classes, std::string_view name, bool exactCase) {
    constexpr NoCaseEqual isSameName;
    const ClassInfo* found = nullptr;
    for (const ClassListRow& row : classes.classes)
        if (const ClassInfo* info = row.Get();
            info && (exactCase ? info->Name() == name : isSameName(info->Name(), name))) {
            // The loop goes on after a match so that this can catch a second one; with NDEBUG the
            // last match wins.
            assert(!found);
            found = info;
        }
    // An abstract class still counts as a match above, so its name can't be repeated either.
    return found && !found->isAbstract ? found : nullptr;
}

std::vector<const CTypeInfo*> GetRegisteredTypes(const ClassList& classes, bool includeDeprecated) {
    std::vector<const CTypeInfo*> types;
    for (const ClassListRow& row : classes.classes) {
        const CTypeInfo* type = row.Get() ? &GetTypeInfo(*row.Get()) : nullptr;
        if (type && (includeDeprecated || !type->HasAttribute<Attribute::Deprecated>())) types.push_back(type);
    }
    return types;
}

} // namespace Reflection
