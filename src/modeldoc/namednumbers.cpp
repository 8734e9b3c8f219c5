/*
 * Renames the keys of a table of numbers, and converts such tables to and from a stored array of
 * name and number pairs.
 */
#include "modeldoc/namednumbers.h"

#include "modeldoc/nameremap.h"

bool RemapNames(ModelDocNamedNumbers& numbers, const CModelDocNameRemapTable& table) {
    ModelDocNamedNumbers renamed;
    bool any = false;
    for (const auto& [name, number] : numbers) {
        CUtlString newName = name;
        any |= table.RemapString(newName, nullptr);
        // The first entry to reach a name keeps it: if "a" = 1 and "b" = 2 both become "c", the
        // one visited first gives its number and the other is dropped.
        renamed.try_emplace(newName, number);
    }
    if (any) numbers = std::move(renamed);
    return any;
}

void SaveNamedNumbers(const ModelDocNamedNumbers& numbers, const char* nameKey, const char* numberKey,
                      KeyValues3& stored) {
    // Sorted by name, so the saved order doesn't depend on that of the table.
    const std::map<CUtlString, float> sorted(numbers.begin(), numbers.end());
    stored.SetArrayElementCount(int(sorted.size()));
    int i = 0;
    for (const auto& [name, number] : sorted) {
        KeyValues3& element = *stored.GetArrayElement(i++);
        element.SetMemberString(nameKey, name);
        element.SetMemberFloat(numberKey, number);
    }
}

std::vector<std::pair<CUtlString, float>> LoadNamedNumbers(const KeyValues3& stored, const char* nameKey,
                                                           const char* numberKey) {
    std::vector<std::pair<CUtlString, float>> numbers;
    for (int i = 0; i < stored.GetArrayElementCount(); ++i) {
        const KeyValues3& element = *stored.GetArrayElement(i);
        const KeyValues3* name = element.FindMember(nameKey);
        // Elements without a string name are skipped; repeated names all stay, in stored order.
        if (name && name->IsString()) numbers.emplace_back(name->GetString(), element.GetMemberFloat(numberKey));
    }
    return numbers;
}
