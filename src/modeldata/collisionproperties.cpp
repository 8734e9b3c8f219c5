#include "modeldata/collisionproperties.h"

#include "iface/globals.h"
#include "morv0/kv3text.h"
#include "morv0/text.h"
#include "schemalib/serialize.h"

#include <map>
#include <mutex>

CLASS(CCollisionProperty, void)

CUtlString CCollisionProperty::GetInteractAsText() const {
    CUtlString text;
    for (const CUtlString& name : m_InteractAs) text += (&name == m_InteractAs.data() ? "" : ",") + name;
    return text;
}

using Properties = std::map<CUtlString, CCollisionProperty, NoCaseLess>;

// The first of several with one name counts. One that can't be read is left out.
static Properties LoadProperties() {
    Properties properties;
    CKeyValues3Context file;
    CUtlString error;
    const char* path = "scripts/collision_properties.txt";
    if (!g_pFullFileSystem || !LoadKV3FromFile(&file, &error, g_pFullFileSystem, path, "GAME")) return properties;
    const KeyValues3* list = file.Root()->FindMember("collision_properties");
    for (int i = 0; list && i < list->GetArrayElementCount(); ++i) {
        CCollisionProperty property;
        if (LoadObject(property, *list->GetArrayElement(i))) properties.try_emplace(property.m_Name, property);
    }
    return properties;
}

const CCollisionProperty* FindCollisionProperty(std::string_view name) {
    static std::mutex mutex;
    static Properties properties;
    std::lock_guard lock(mutex);
    if (properties.empty()) properties = LoadProperties();
    const auto found = properties.find(name);
    return found == properties.end() ? nullptr : &found->second;
}
