/*
 * Turns an entity's keys into running particle effects, one for each chain of instances through
 * which the entity is visible, and answers where their control points and starting points lie. A
 * key that matters leads either to SyncEffects, which matches the effects with the visible places,
 * or to FindTargetsAgain, which forgets the entities found by name and restarts what plays.
 * Targets are looked up when a control point is asked for and then remembered by handle.
 * UpdateFrame compares places and targets with the map again, for changes that reached no
 * callback.
 */
#include "mapdoc/particles/particlehelper.h"
#include "mapdoc/instances/neighbors.h"

#include "mapdoc/editoroptions.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/paths/path.h"
#include "morv0/parse.h"

std::unique_ptr<CBaseHelper> CreateParticleHelper(const CFGDClassHelper& description, CMapNode&) {
    // The first parameter names the key that holds the particle system; without parameters it is
    // "effect_name".
    const std::vector<CUtlString>& parameters = description.parameters;
    return std::make_unique<CParticleHelper>(parameters.empty() ? "effect_name" : parameters[0]);
}

const CMapGameDataNode* CParticleHelper::GetEntity() const { return ElementCast<CMapGameDataNode>(GetOwnerNode()); }

// --- Control points -------------------------------------------------------------------------------------

// The entity that the key "cpoint3" names.
CMapNode* CParticleHelper::FindTarget(int index) {
    const CMapGameDataNode* entity = GetEntity();
    const char* name = entity ? entity->GetKeyValue(CUtlString::CreateFormatted("cpoint%d", index).c_str()) : nullptr;
    if (!name || !*name) return nullptr;
    const auto known = m_Targets.find(index);
    auto* target = known == m_Targets.end() ? nullptr : g_pDataModel->GetElement<CMapNode>(known->second);
    // A deleted node may still be behind its handle, but without a document, and is then looked up
    // again.
    if (target && target->GetMapDoc()) return target;
    // A null handle records a search that found nothing, so that it isn't repeated whenever the
    // control point is asked for.
    if (known != m_Targets.end() && !known->second) return nullptr; // there was none
    const CMapWorld* world = entity->GetOwningWorld();
    const CUtlVector<CMapGameDataNode*> found =
        world ? world->FindEntitiesByName(name) : CUtlVector<CMapGameDataNode*>();
    target = found.empty() ? nullptr : found[0];
    m_Targets[index] = target ? target->GetHandle() : DmElementHandle_t();
    // Changes of the target then reach OnNodeItDependsOnChanged, which restarts the effects.
    if (target) target->AddDependentNode(GetOwnerNode());
    return target;
}

std::optional<matrix3x4_t> CParticleHelper::GetControlPoint(const CMapInstancePath& path, int index) {
    const CMapGameDataNode* entity = GetEntity();
    if (index < 0 || index >= CONTROL_POINT_COUNT) return {};
    const CMapNode* node = FindTarget(index);
    // A named entity goes before the values, and the tint before the data: with both keys at 5,
    // point 5 is the colour. The default -1 matches no index, since negative ones were refused
    // above.
    if (!node && entity)
        for (const auto& [key, valueKey] : {std::pair("tint_cp", "tint_cp_color"), {"data_cp", "data_cp_value"}}) {
            float value[3];
            const char* text = entity->GetKeyValueInt(key, -1) == index ? entity->GetKeyValue(valueKey) : nullptr;
            // Text without three numbers counts as unset, and the next pair gets its turn.
            if (!text || ScanFloats(text, value) != 3) continue;
            matrix3x4_t matrix;
            matrix.SetColumn(3, {value[0], value[1], value[2]});
            return matrix;
        }
    // Only point 0 falls back to the entity itself.
    if (!node && index == 0) node = GetOwnerNode();
    if (!node) return {};
    matrix3x4_t matrix;
    // The node's own transform comes first, then the one that the instances on the path add.
    ConcatTransforms(GetNeighborTransform(path, *node), node->GetTransformMatrix(), matrix);
    return matrix;
}

// --- Snapshots ------------------------------------------------------------------------------------------

const char* CParticleHelper::GetSnapshotFile() const {
    const char* name = GetEntity() ? GetEntity()->GetKeyValue("snapshot_file") : nullptr;
    return name && GetResourceTypeFromExtension(name) == ResourceType("ksnap") ? name : "";
}

CMapNode* CParticleHelper::FindSnapshotNode() const {
    const CMapGameDataNode* entity = GetEntity();
    const CMapWorld* world = entity ? entity->GetOwningWorld() : nullptr;
    const int id = entity ? entity->GetKeyValueInt("snapshot_mesh") : 0;
    return world && id > 0 ? world->FindNodeByID(id) : nullptr;
}

ParticleSnapshot_t CParticleHelper::GetSnapshotPoints() const {
    const CMapNode* node = FindSnapshotNode();
    return node ? node->GetParticleSnapshot() : ParticleSnapshot_t();
}

// --- Effects --------------------------------------------------------------------------------------------

std::vector<CMapInstancePath> CParticleHelper::GetPlaces() const {
    const CMapNode* owner = GetOwnerNode();
    const bool isShown = owner && owner->GetMapDoc() && owner->IsVisible() && GetEditorOptions().m_bShowParticles;
    return isShown && !m_Definition.IsEmpty() ? owner->GetInstancePaths(MapPaths::Visible)
                                              : std::vector<CMapInstancePath>();
}

void CParticleHelper::SyncEffects() {
    std::vector<CMapInstancePath> places = GetPlaces();
    IMapDocView* view = places.empty() ? nullptr : GetOwnerNode()->GetMapDoc()->GetView();
    IMapParticleFactory* factory = view ? view->GetParticleFactory() : nullptr;
    std::vector<Effect> effects;
    for (CMapInstancePath& path : places) {
        if (!factory) break;
        // An effect whose place is still seen moves over and plays on. The others are destroyed,
        // and so stopped, when the old list is replaced below. Null effects are kept too, so that
        // a missing particle system isn't asked for in each frame.
        const auto old = std::ranges::find(m_Effects, path, &Effect::path);
        if (old != m_Effects.end())
            effects.push_back(std::move(*old));
        else
            effects.push_back({path, factory->CreateEffect(m_Definition.Get(), *this, path)});
    }
    m_Effects = std::move(effects);
}

void CParticleHelper::OnDefinitionWritten() {
    // SyncEffects would take the null entries for existing effects, so they go first.
    std::erase_if(m_Effects, [](const Effect& effect) { return !effect.effect; });
    SyncEffects();
}

void CParticleHelper::RestartEffects() {
    for (const Effect& effect : m_Effects)
        if (effect.effect) effect.effect->Restart();
}

void CParticleHelper::FindTargetsAgain() {
    // FindTarget fills the map again as the restarted effects ask for their points.
    m_Targets.clear();
    RestartEffects();
}

// Instances on the way come, go, and are hidden, of which the entity doesn't hear each time.
//
// Entities come, go and get other names. Patterns are looked up again only when the effects restart.
void CParticleHelper::UpdateFrame(float) {
    if (!std::ranges::equal(GetPlaces(), m_Effects, {}, {}, &Effect::path)) SyncEffects();
    const CMapWorld* world = GetEntity() ? GetEntity()->GetOwningWorld() : nullptr;
    for (const auto& [index, target] : m_Targets) {
        const char* name = GetEntity()->GetKeyValue(CUtlString::CreateFormatted("cpoint%d", index).c_str());
        if (!world || !name || TextView(name).find('*') != TextView::npos) continue;
        const CUtlVector<CMapGameDataNode*> found = world->FindEntitiesByName(name);
        // No entity now and none before compare equal, as both are null handles. The return must
        // follow at once, because FindTargetsAgain clears the map that this loop walks.
        if (target != (found.empty() ? DmElementHandle_t() : found[0]->GetHandle())) return FindTargetsAgain();
    }
}

void CParticleHelper::OnKeyValueChanged(const char* name, const char* value) {
    if (K_stricmp_fast(name, m_EffectKey) == 0) {
        CResourceName definition;
        // Any other type of file leaves the definition empty, for which GetPlaces gives no places.
        if (GetResourceTypeFromExtension(value) == ResourceType("kpcf")) definition.Set(value);
        if (definition == m_Definition) return;
        m_Definition = definition;
        // SyncEffects matches by path alone and would otherwise keep the effects of the old
        // definition.
        m_Effects.clear();
        return SyncEffects();
    }
    static constexpr const char* kKeys[] = {
        "snapshot_file", "snapshot_mesh", "data_cp", "data_cp_value", "tint_cp", "tint_cp_color"};
    const bool concernsIt = K_IndexAfterPrefix(name, "cpoint") >= 0 ||
                            std::ranges::any_of(kKeys, [&](const char* key) { return !K_stricmp_fast(key, name); });
    if (!concernsIt) return;
    // An edit of that mesh or path then restarts the effects, which take its points anew.
    if (CMapNode* node = FindSnapshotNode()) node->AddDependentNode(GetOwnerNode());
    FindTargetsAgain();
}
