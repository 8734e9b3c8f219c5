/*
 * Finds collision properties by name in a table that is read from the game's KV3 file and then
 * kept as long as the program runs.
 */
#include "modeldata/collisionproperties.h"

#include "iface/globals.h"
#include "morv0/kv3text.h"
#include "morv0/text.h"
#include "schemalib/serialize.h"

#include <map>
#include <mutex>
#include <optional>

CLASS(CCollisionProperty, void)

CUtlString CCollisionProperty::GetInteractAsText() const {
    CUtlString text;
    // Comparing addresses instead of text finds the first entry even when names repeat: "a" and
    // "a" give "a,a".
    for (const CUtlString& name : m_InteractAs) text += (&name == m_InteractAs.data() ? "" : ",") + name;
    return text;
}

using Properties = std::map<CUtlString, CCollisionProperty, NoCaseLess>;

// The first of several with one name counts. One that can't be read is left out. Nothing when there is no such file.
static std::optional<Properties> LoadProperties() {
    CKeyValues3Context file;
    CUtlString error;
    const char* path = "scripts/collision_properties.txt";
    if (!g_pFullFileSystem || !LoadKV3FromFile(&file, &error, g_pFullFileSystem, path, "GAME")) return {};
    const KeyValues3* list = file.Root()->FindMember("collision_properties");
    if (!list) return {};
    Properties properties;
    for (int i = 0; i < list->GetArrayElementCount(); ++i) {
        CCollisionProperty property;
        if (LoadObject(property, *list->GetArrayElement(i))) properties.try_emplace(property.m_Name, property);
    }
    return properties;
}

const CCollisionProperty* FindCollisionProperty(std::string_view name) {
    static std::mutex mutex;
    static std::optional<Properties> properties;
    // Held while loading too, so two threads can't both fill the table. Once filled it doesn't
    // change, which keeps returned pointers good after the lock is gone.
    std::lock_guard lock(mutex);
    // A file with an empty list still counts as loaded.
    if (!properties) properties = LoadProperties();
    if (!properties) return nullptr;
    const auto found = properties->find(name);
    return found == properties->end() ? nullptr : &found->second;
}
