// What the map's build gets of entities.

#include "mapdoc/entities/entity.h"

#include "mapdoc/world/modelhelper.h"

// Keys whose class says that they are numbers reach the game as such.
static std::string NormalizeKeyValue(const CMapGameDataNode& entity, const char* key, const char* value) {
    const CFGDVariable* variable = entity.GetGameClass()->FindVariable(key);
    const FGDType type = variable ? variable->m_Type.type : FGD_NONE;
    if (type == FGD_BOOLEAN) return entity.GetKeyValueBool(key) ? "1" : "0";
    if (type == FGD_INTEGER) return std::to_string(entity.GetKeyValueInt(key));
    return value;
}

static void WriteConnections(const CMapEntityIONode& node, KeyValues& keys) {
    const CUtlVector<CDmeConnectionData*> connections = node.GetConnections();
    if (connections.empty()) return;
    KeyValues& list = *keys.FindOrCreateKey("connections");
    for (const CDmeConnectionData* element : connections) {
        const MapEntityConnection_t connection = element->Get();
        KeyValues& entry = *list.AddSubKey(KeyValues("ConnectionData"));
        entry.SetString("outputName", connection.outputName);
        entry.SetInt("targetType", connection.targetType);
        entry.SetString("targetName", connection.targetName);
        entry.SetString("inputName", connection.inputName);
        entry.SetString("overrideParam", connection.overrideParam);
        entry.SetFloat("delay", connection.delay);
        entry.SetInt("timesToFire", connection.timesToFire);
    }
}

bool CMapEntity::WriteEntityKeyValues(KeyValues& keys) const {
    const CFGDClass* gameClass = GetGameClass();
    if (!gameClass || gameClass->m_Metadata.GetMemberBool("editor_only")) return false;
    keys.SetString("classname", GetGameClassName());
    const CEditGameClassProps* stored = m_EntityProperties;
    for (const auto& [key, value] : GetAllKeyValues()) {
        const std::string attribute = std::string("_attr_") + key;
        switch (stored->GetStoredType(key)) {
        case DmAttributeType_t::Int: keys.SetInt(attribute, GetKeyValueInt(key)); break;
        case DmAttributeType_t::Float: keys.SetFloat(attribute, GetKeyValueFloat(key)); break;
        default: keys.SetString(key, NormalizeKeyValue(*this, key, value));
        }
    }
    WriteConnections(*this, keys);

    if (const KeyValues3* fixed = gameClass->m_Metadata.FindMember("class_game_keys"))
        for (int i = 0; i < fixed->GetArrayElementCount(); ++i) {
            const KeyValues3& entry = *fixed->GetArrayElement(i);
            if (const char* key = entry.GetMemberString("key"); *key)
                keys.SetString(key, entry.GetMemberString("value"));
        }
    WriteNestedKeys(keys);
    return true;
}

std::optional<MapEntityRecord_t> CMapEntity::MakeRecord() const {
    MapEntityRecord_t record{.className = GetGameClassName(),
                             .model = {},
                             .origin = GetOrigin(),
                             .angles = GetAngles(),
                             .scales = GetScales()};
    if (!WriteEntityKeyValues(record.keyValues)) return {};
    const auto* helper = FindHelper<CModelHelper>();
    if (const char* model = GetKeyValue("model"))
        record.model = model;
    else if (helper && helper->GetInstance())
        record.model = helper->GetInstance()->GetModelName();
    return record;
}

void CMapEntity::CollectEntityRecords(std::vector<MapEntityRecord_t>& records) const {
    if (std::optional<MapEntityRecord_t> record = MakeRecord()) records.push_back(std::move(*record));
}
