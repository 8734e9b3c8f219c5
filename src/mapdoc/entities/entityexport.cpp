// What the map's build gets of entities.

#include "mapdoc/entities/entity.h"

#include "mapdoc/entitymodels/extravertexdata.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/entitymodels/posedbones.h"
#include "mapdoc/gamedata/entitykeys.h"
#include "mapdoc/instances/instance.h"

// Keys whose class says that they are numbers reach the game as such.
static std::string NormalizeKeyValue(const CMapGameDataNode& entity, const char* key, const char* value) {
    // The class is used unchecked, so this must run only for entities that have one, as
    // WriteEntityKeyValues makes sure. A key the class doesn't declare counts as FGD_NONE and
    // keeps its text.
    const CFGDVariable* variable = entity.GetGameClass()->FindVariable(key);
    const FGDType type = variable ? variable->m_Type.type : FGD_NONE;
    // The text is read anew and spelled one way: a boolean key that reads as true becomes "1",
    // whatever was typed for it.
    if (type == FGD_BOOLEAN) return entity.GetKeyValueBool(key) ? "1" : "0";
    if (type == FGD_INTEGER) return std::to_string(entity.GetKeyValueInt(key));
    return value;
}

static void WriteBones(const CMapGameDataNode& entity, KeyValues& keys) {
    std::string text;
    for (const auto& [name, transform] : GetPosedBones(entity)) {
        // The scale is unpacked only to reach the turn behind it; the text leaves it out.
        const auto& [position, scale, turn] = transform;
        text += CUtlString::CreateFormatted("%s: %f %f %f %f %f %f %f;",
                                            name.Get(),
                                            position.x,
                                            position.y,
                                            position.z,
                                            turn.x,
                                            turn.y,
                                            turn.z,
                                            turn.w)
                    .Get();
    }
    if (!text.empty()) keys.SetString("boneTransforms", text);
}

// Connections keep their order. Each gets a subkey of its own, so several from the same output
// stand side by side.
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

// False means that the entity doesn't reach the game, and CollectEntityRecords then makes no
// record. The order of the steps matters where two of them set the same key.
bool CMapEntity::WriteEntityKeyValues(KeyValues& keys) const {
    const CFGDClass* gameClass = GetGameClass();
    if (!gameClass || gameClass->m_Metadata.GetMemberBool("editor_only")) return false;
    keys.SetString("classname", GetGameClassName());
    const CEditGameClassProps* stored = m_EntityProperties;
    for (const auto& [key, value] : GetAllKeyValues()) {
        // Values stored as numbers go out typed and only under the prefixed name: an Int 5 for
        // "count" becomes "_attr_count" and no plain "count" is written here. All other stored
        // types go out as text under their own key.
        const std::string attribute = std::string("_attr_") + key;
        switch (stored->GetStoredType(key)) {
        case DmAttributeType_t::Int: keys.SetInt(attribute, GetKeyValueInt(key)); break;
        case DmAttributeType_t::Float: keys.SetFloat(attribute, GetKeyValueFloat(key)); break;
        default: SetEntityKey(keys, key, NormalizeKeyValue(*this, key, value));
        }
    }
    WriteConnections(*this, keys);
    WriteBones(*this, keys);

    // Fixed keys of the class come after the entity's own, so that the class has the last word on
    // a plain key that both set.
    if (const KeyValues3* fixed = gameClass->m_Metadata.FindMember("class_game_keys"))
        for (int i = 0; i < fixed->GetArrayElementCount(); ++i) {
            const KeyValues3& entry = *fixed->GetArrayElement(i);
            // An entry without a key name is passed over.
            if (const char* key = entry.GetMemberString("key"); *key)
                keys.SetString(key, entry.GetMemberString("value"));
        }
    WriteNestedKeys(keys);
    return true;
}

// What was painted or baked, for as many vertices as the model has. Data that has not four numbers for each is only
// seen in the editor, but its draw call is listed.
static void AddVertexData(const CMapNode& node, const MapModelDrawCall_t& call, const char* material,
                          MapEntityRecord_t& record) {
    // Each lookup may come back null; the loop below then doesn't run and nothing is recorded.
    const CDmExtraVertexData* data = GetExtraVertexData(node);
    const CDmExtraVertexStream* stream = data ? data->FindStream(call.mesh, call.drawCall) : nullptr;
    const CDmeVertexData* vertices = stream ? stream->m_VertexData.Get() : nullptr;
    MapEntityRecord_t::DrawCall result{call.mesh, call.drawCall, material};
    bool hasData = false;
    for (int i = 0; vertices && i < vertices->m_VertexFormat.Count(); ++i) {
        const CDmAttribute* values = vertices->GetFieldData(i);
        const CDmArrayRef<int32_t> indices = vertices->GetFieldIndices(i);
        const int count = values && indices.IsValid() ? values->GetElementCount() : 0;
        // A field counts only when it has values and exactly as many indices.
        if (count == 0 || indices.Count() != count) continue; // cleared or damaged
        // Set before the type is checked, so a draw call with only other kinds of data is listed
        // with no streams.
        hasData = true;
        if (values->GetType() != DmAttributeType_t::Vector4Array) continue;
        MapEntityRecord_t::VertexStream& field = result.streams.emplace_back();
        field.name = vertices->m_VertexFormat[i].String();
        field.values = values->GetValue<CUtlVector<Vector4D>>();
        // Cut or lengthened to the draw call: 100 values for 120 vertices become 120.
        field.values.resize(size_t(call.vertexCount));
    }
    if (hasData) record.vertexData.push_back(std::move(result));
}

// The helper must have its model instance already; the caller checks that.
static void AddModel(const CModelHelper& helper, MapEntityRecord_t& record) {
    const IMapModelInstance& model = *helper.GetInstance();
    const auto* entity = ElementCast<CMapGameDataNode>(helper.GetOwnerNode());
    const char* state = entity ? entity->GetKeyValue("model_state") : nullptr;
    if (state && *state) record.modelState = model.GetMeshGroupsOfState(state);
    for (const MapModelDrawCall_t& call : model.GetDrawCalls()) {
        const CMaterialHandle& other = helper.GetMaterialOverride();
        // Only real changes are recorded. Of three draw calls, one of which has the override's
        // material anyway, two are listed.
        if (other && !(other == call.material) && *other.GetName())
            record.materialOverrides.push_back({call.mesh, call.drawCall, other.GetName()});
        if (helper.HasFlag(MAPMODEL_EXTRA_VERTEX_DATA))
            AddVertexData(*helper.GetOwnerNode(), call, helper.ResolveMaterial(call.material).GetName(), record);
    }
}

// Keys are written to a local first, so that an entity that isn't exported leaves no half-filled
// record behind.
void CMapEntity::CollectEntityRecords(std::vector<MapEntityRecord_t>& records) const {
    KeyValues keys("entity");
    if (!WriteEntityKeyValues(keys)) return;
    MapEntityRecord_t& record = records.emplace_back();
    record.className = GetGameClassName();
    record.origin = GetOrigin();
    record.angles = GetAngles();
    record.scales = GetScales();
    record.keyValues = MakeRecordKeys(keys);
    record.bones = GetPosedBones(*this);
    const auto* helper = FindHelper<CModelHelper>();
    const IMapModelInstance* model = helper ? helper->GetInstance() : nullptr;
    // The entity's own key goes before the name of the loaded model, and is recorded even when no
    // model is loaded.
    if (const char* name = GetKeyValue("model"))
        record.model = name;
    else if (model)
        record.model = model->GetModelName();
    if (model) AddModel(*helper, record);
}

// Unlike the entity records, this asks neither for a game class nor whether the entity is editor
// only: a model instance is enough.
void CMapEntity::CollectModels(std::span<CMapInstance* const> path, std::vector<MapModelRecord_t>& models) const {
    const auto* helper = FindHelper<CModelHelper>();
    if (!helper || !helper->GetInstance()) return;
    matrix3x4_t toMap;
    // The entity's scaled transform applies first, then that of the instances on the path.
    // Swapped, the model would land elsewhere as soon as an instance is turned.
    ConcatTransforms(GetInstancePathTransform({path.begin(), path.end()}, this), GetScaledTransformMatrix(), toMap);
    MapModelRecord_t& record = models.emplace_back(helper->GetInstance(), GetGameClass());
    CTransformFromAxes(record.transform, toMap.Column(0), toMap.Column(1), toMap.Column(2), toMap.Position());
    record.scales = GetScales();
}
