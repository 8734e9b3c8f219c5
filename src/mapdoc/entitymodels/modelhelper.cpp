/*
 * Builds the model instance that an entity shows in the editor and passes the entity's keys on to
 * it. CreateModelHelper takes the model's name from the game's data or from the entity, and gives
 * a helper only if SetModel finds the model. Later edits come through OnKeyValueChanged, which
 * sends a key to the animation, to a new model, to the table of model keys or to the fields for
 * the renderer. A new instance knows nothing of earlier keys, so SetModel places it and applies
 * them again. Bounds, hit tests, triangles and resources come from the present instance, which may
 * be null.
 */
#include "mapdoc/entitymodels/modelhelper.h"

#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "mapdoc/entitymodels/extravertexdata.h"
#include "mapdoc/entitymodels/posedbones.h"
#include "mapdoc/gamedata/fieldtext.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/maptriangles.h"
#include "mapdoc/mesh/missingmaterials.h"
#include "mapdoc/resources.h"
#include "mapdoc/snapshots/meshsnapshot.h"
#include "mathlib/boxes.h"
#include "morv0/kv3text.h"
#include "morv0/parse.h"
#include "toolrender/rendercontext.h"

CLASS(ModelRenderKeys_t, void)

// --- What the game's data says --------------------------------------------------------------------------

ModelHelperSettings_t ModelHelperSettings_t::Read(const CFGDClassHelper& description, const CFGDClass* gameClass) {
    const std::vector<CUtlString>& parameters = description.parameters;
    const auto find = [&](const char* keyword) {
        for (size_t i = 0; i < parameters.size(); ++i)
            if (K_stricmp_fast(parameters[i], keyword) == 0) return int(i);
        return -1;
    };
    const auto has = [&](const char* keyword) { return find(keyword) >= 0; };
    const auto after = [&](const char* keyword, int distance) { // "" when there is nothing
        // For a missing keyword find gives -1, so a distance of 1 makes this place 0, a valid one.
        // The test of has() below keeps the first parameter from being returned then.
        const size_t place = size_t(find(keyword) + distance);
        return has(keyword) && place < parameters.size() ? parameters[place] : CUtlString();
    };

    ModelHelperSettings_t settings;
    settings.isEditorModel = K_stricmp_fast(description.name, "editormodel") == 0 || has("editormodel");
    static constexpr const char* kKeywords[] = {
        "static", "fixedbounds", "castshadows", "nobounds", "posable", "postocclusionquery", "lightModeTint"};
    // The first parameter is a name unless it is one of these keywords. "a.mdl", "castshadows"
    // names a model, while "castshadows" alone leaves modelName empty and CreateModelHelper reads
    // the entity's key. With "editormodel" among the parameters no name is taken from them, but a
    // description that is itself called editormodel can still have one.
    const bool namesModel = !parameters.empty() && !parameters[0].IsEmpty() && !has("editormodel") &&
                            std::ranges::none_of(kKeywords, [&](const char* keyword) { return find(keyword) == 0; });
    if (namesModel) settings.modelName = parameters[0];

    uint32_t& flags = settings.flags;
    if (!settings.isEditorModel)
        flags = MAPMODEL_CASTS_SHADOWS | MAPMODEL_DEFAULT | MAPMODEL_OF_GAME;
    else if (has("castshadows"))
        flags = MAPMODEL_CASTS_SHADOWS;
    // The first match wins: beside "fixedbounds" or "nobounds" the parameter "static" sets no
    // flag. The table's own "static" further down sets it in either case.
    if (has("fixedbounds"))
        settings.bounds = Bounds::Fixed;
    else if (has("nobounds"))
        settings.bounds = Bounds::None;
    else if (has("static"))
        flags |= MAPMODEL_STATIC;
    if (has("postocclusionquery")) flags |= MAPMODEL_POST_OCCLUSION_QUERY;
    if (gameClass && CanPoseBones(*gameClass)) flags |= MAPMODEL_POSABLE;
    if (description.table.GetMemberBool("static")) flags |= MAPMODEL_STATIC;
    if (description.table.GetMemberBool("extra_vertex_data")) flags |= MAPMODEL_EXTRA_VERTEX_DATA;
    if (has("lightModeTint")) flags |= MAPMODEL_TINTED_BY_LIGHT;
    // The two texts after the keyword are the tints, in order. A missing or empty one leaves that
    // tint white.
    for (int i = 0; i < 2; ++i)
        if (const CUtlString text = after("lightModeTint", i + 1); !text.IsEmpty()) {
            int channels[3] = {};
            ScanInts(text, channels);
            settings.tints[i] = {uint8_t(channels[0]), uint8_t(channels[1]), uint8_t(channels[2]), 255};
        }
    if (settings.isEditorModel) settings.defaultAnimation = after("defaultAnimation", 1);
    return settings;
}

// Only a lightmapstatic of 2 changes the entity's own choice: then disableshadows 0 and 2 give 2,
// and other values give 1.
int ModelRenderKeys_t::GetShadowMode() const {
    if (m_nLightmapStatic != 2) return m_nDisableShadows;
    return m_nDisableShadows == 0 || m_nDisableShadows == 2 ? 2 : 1;
}

std::unique_ptr<CBaseHelper> CreateModelHelper(const CFGDClassHelper& description, CMapNode& owner) {
    const auto* entity = ElementCast<CMapGameDataNode>(&owner);
    const ModelHelperSettings_t settings =
        ModelHelperSettings_t::Read(description, entity ? entity->GetGameClass() : nullptr);
    // A name from the game's data goes before the entity's key. The key may be missing, hence the
    // test for null below.
    const char* name = settings.modelName.Get();
    if (!*name && entity) name = entity->GetKeyValue("model");
    // The helper is made from its settings alone, so SetModel is given the owner as an argument.
    auto helper = std::make_unique<CModelHelper>(settings);
    if (!name || !helper->SetModel(owner, name)) return nullptr;
    return helper;
}

// --- The model ------------------------------------------------------------------------------------------

const CMapGameDataNode* CModelHelper::GetEntity() const { return ElementCast<CMapGameDataNode>(GetOwnerNode()); }

std::unique_ptr<IMapModelInstance> CreateMapModel(CMapNode& owner, const char* name, uint32_t flags,
                                                  const char* defaultAnimation) {
    CResourceName resource;
    const std::string extension(GetFileExtension(name));
    const uint64_t type = ResourceType("kmdl");
    // A name without an extension, or with "mdl" in upper or lower case, is forced to the model
    // type, so "models/a" and "models/a.mdl" lead to the same resource. Other extensions are left
    // for SetWithExtension to judge.
    const bool isName = extension.empty() || K_stricmp_fast(extension, "mdl") == 0
                            ? resource.SetForcingType(name, type)
                            : resource.SetWithExtension(name, type);
    if (!g_pMapModelFactory || !isName || resource.IsEmpty()) return nullptr;
    return g_pMapModelFactory->CreateModel(resource.Get(), owner, flags, defaultAnimation);
}

bool CModelHelper::SetModel(CMapNode& owner, const char* name) {
    // This has to come before the instance goes, because an old instance is the sign that there is
    // something to give up.
    if (CMapRootElement* root = GetOwnerNode() && m_pInstance ? GetOwnerNode()->GetRootElement() : nullptr)
        RemoveMeshSnapshotUser(*root, this);
    m_pInstance = nullptr; // before there is another
    // The flag tells of the old instance. If it stayed, Animate would take the new one for a model
    // whose graph has to be replaced by a sequence.
    m_bPlaysGraph = false;
    m_pInstance = CreateMapModel(owner, name, m_Settings.flags, m_Settings.defaultAnimation.Get());
    if (m_pInstance) SetLightMode(*m_pInstance, 2); // unless a key says another one
    // Without an owner node there are no keys or transform to apply yet. The bounds come last,
    // since the keys for body groups and state can change them, and they are renewed even when no
    // model was found.
    if (GetOwnerNode()) {
        OnTransformChanged();
        ApplyAllKeys();
        owner.InvalidateBounds();
    }
    return m_pInstance != nullptr;
}

// The scale of a box is its size, which isn't that of the model.
static Vector GetModelScales(const CMapNode& owner) { return owner.UsesScale() ? owner.GetScales() : Vector(1, 1, 1); }

void CModelHelper::OnTransformChanged() {
    const CMapNode* owner = GetOwnerNode();
    if (m_pInstance && owner) m_pInstance->SetTransform(owner->GetOrigin(), owner->GetAngles(), GetModelScales(*owner));
}

void CModelHelper::AddBounds(AABB_t& full, AABB_t& world, AABB_t& local, AABB_t& content) const {
    AABB_t model, placed;
    model.Init({}, {});
    if (m_pInstance) model = m_pInstance->GetBounds();
    const Vector origin = GetOwnerNode()->GetOrigin();
    // Only normal bounds follow the entity's angles and scales. The others are just moved: a box
    // from -8 to 8 at an origin of 100 runs from 92 to 108, however the entity is turned. Without
    // an instance the box is a point at the origin.
    if (m_Settings.bounds == ModelHelperSettings_t::Bounds::Normal) {
        TransformAABB(GetOwnerNode()->GetScaledTransformMatrix(),
                      model.m_vMinBounds,
                      model.m_vMaxBounds,
                      placed.m_vMinBounds,
                      placed.m_vMaxBounds);
    } else {
        placed.Init(model.m_vMinBounds + origin, model.m_vMaxBounds + origin);
    }
    full.AddBox(placed);
    // Such a model still counts in the full box, but not in the other three.
    if (m_Settings.bounds == ModelHelperSettings_t::Bounds::None) return;
    // The placed box got its scale from the matrix above; the local one has had none so far.
    if (m_Settings.bounds == ModelHelperSettings_t::Bounds::Normal)
        ScaleOrMirrorBox(model, GetModelScales(*GetOwnerNode()));
    world.AddBox(placed);
    content.AddBox(placed);
    local.AddBox(model);
}

void CModelHelper::Render(CToolRenderContext& context) {
    if (!m_pInstance) return;
    m_pInstance->Render(context);
    // The sphere is drawn around the node's box, not the model's own. Its radius is half the
    // diagonal: a box of 6 by 8 by 24 has half sizes 3, 4 and 12, which gives 13.
    const AABB_t box = GetOwnerNode()->GetWorldBounds();
    if (!tolmer_render_model_bounding_spheres.Get() || !box.IsValid()) return;
    Vector center;
    box.GetCenter(center);
    const ToolModeScope wires(context, TOOLMODE_WIRE);
    context.DrawWireSphere(center, (box.m_vMaxBounds - center).Length(), 16, 16);
}

uint32_t CModelHelper::GetSceneWorlds() const {
    return IsEditorModel() ? GetOwnerNode()->GetSceneWorlds() : uint32_t(DRAWN_BY_TOOLS);
}

void CModelHelper::HitTest(CHitTestQuery& query, const matrix3x4_t& transform) {
    // An editor model whose node is in no scene world can't be hit either, as GetSceneWorlds then
    // gives 0.
    if (!m_pInstance || !GetOwnerNode()->IsVisible() || !GetSceneWorlds()) return;
    matrix3x4_t inverse;
    // The inverse is only right for a matrix of rotation and translation, so the transform must
    // not hold a scale.
    MatrixInvertRigid(transform, inverse);
    query.Transform(inverse);
    m_pInstance->HitTest(query, GetOwnerNode());
    // The query belongs to the caller, so it is taken back to the space in which it came.
    query.Transform(transform);
}

// Of its materials only those that are seen. The keys that choose them are the entity's.
void CModelHelper::ProcessResources(IMapResourceReplacementTable& table) {
    if (!m_pInstance || IsEditorModel()) return;
    std::vector<CMaterialHandle> materials = m_pInstance->GetMaterialsOfViews();
    // Draw calls name the model's own materials, so these go through ResolveMaterial to get the
    // override or the group's. Duplicates are not taken out.
    if (table.IncludesGeneratedContent())
        for (const MapModelDrawCall_t& call : m_pInstance->GetDrawCalls())
            materials.push_back(ResolveMaterial(call.material));
    for (const CMaterialHandle& material : materials)
        if (CUtlString name = material.GetName(); !name.IsEmpty()) ProcessResourceText(table, MAPRESOURCE_USED, name);
}

void CModelHelper::GetTrianglesInBox(const MapTriangleQuery_t& query, MapTriangles_t& triangles) const {
    if (!m_pInstance || IsEditorModel()) return;
    MapTriangleQuery_t own = query;
    // The node's scales go into the copy's matrix once, so that the corners below can be passed as
    // the model stores them.
    MatrixScaleByVector(GetOwnerNode()->GetScales(), own.toSpace);
    for (const MapModelDrawCall_t& call : m_pInstance->GetDrawCalls()) {
        if (!call.isShown) continue;
        // The flags are read from the material that is seen: an override that is for tools makes
        // the whole model drop out of a query that skips those.
        const CMaterialHandle material = ResolveMaterial(call.material);
        if ((query.skipToolMaterials && GetMaterialInt(material, kMaterialIsForTools) != 0) ||
            (query.skipUntracedMaterials && GetMaterialInt(material, kMaterialIsNotTraced) != 0))
            continue;
        const MapModelVertices_t vertices = m_pInstance->GetVertices(call.mesh, call.drawCall);
        // Normals are used only if there are as many as positions. Then an index that is valid for
        // one list is valid for the other.
        const bool hasNormals = vertices.normals.Count() == vertices.positions.Count();
        // An incomplete triangle at the end is left out: 8 indices give triangles at 0 and 3, and
        // the last two are not read.
        for (int i = 0; i + 2 < vertices.indices.Count(); i += 3) {
            Vector corners[3], normals[3];
            bool isValid = true;
            for (int k = 0; k < 3; ++k) {
                const int index = vertices.indices[i + k];
                // Once one index is out of range this stays false, so the triangle is dropped as a
                // whole.
                isValid &= vertices.positions.IsValidIndex(index);
                if (isValid) corners[k] = vertices.positions[index];
                if (isValid && hasNormals) normals[k] = vertices.normals[index];
            }
            if (isValid) AddTriangle(own, corners, hasNormals ? normals : nullptr, triangles);
        }
    }
}

CMaterialHandle CModelHelper::ResolveMaterial(const CMaterialHandle& material) const {
    // The override hides the material groups completely; the group is asked only without one.
    if (m_MaterialOverride) return m_MaterialOverride;
    return m_pInstance ? m_pInstance->GetMaterialOfGroup(material) : material;
}

// --- Keys -----------------------------------------------------------------------------------------------

static KeyValues3 ParseTable(const char* text) {
    KeyValues3 table(KV3BasicType::Table);
    CUtlString error;
    // Text that can't be read, or that isn't a table, counts as an empty table, and whatever the
    // failed load left is thrown away.
    if (*text && (!LoadKV3Text_NoHeader(&table, &error, text) || !table.IsTable()))
        table = KeyValues3(KV3BasicType::Table);
    return table;
}

// Those that do more than change what is drawn. The ones that `needsModel` wait for a model.
struct ModelKey {
    const char* name;
    bool needsModel;
    void (*apply)(CModelHelper& helper, IMapModelInstance* model, const char* value);
};
// ApplyAllKeys goes through these in order, so a model state comes after the skin and body groups
// and can replace them. An entry that needs a model may use the pointer without a test, because
// ApplyKey and OnKeyValueChanged check it first.
static constexpr ModelKey kModelKeys[] = {
    {"skin", true, [](CModelHelper&, IMapModelInstance* model, const char* value) { model->SetMaterialGroup(value); }},
    {"bodygroups",
     true,
     [](CModelHelper& helper, IMapModelInstance* model, const char* value) {
         if (model->SetBodyGroups(ParseTable(value))) helper.GetOwnerNode()->InvalidateBounds();
     }},
    {"directlight",
     true,
     [](CModelHelper& helper, IMapModelInstance* model, const char* value) {
         // An empty text means mode 2, the same that SetModel starts with.
         helper.SetLightMode(*model, *value ? K_atoi(value) : 2);
     }},
    {"model_state",
     true,
     [](CModelHelper& helper, IMapModelInstance* model, const char* value) { helper.SetModelState(*model, value); }},
    {"materialoverride",
     false,
     [](CModelHelper& helper, IMapModelInstance*, const char* value) { helper.SetMaterialOverride(value); }},
    {"lodlevel",
     true,
     [](CModelHelper&, IMapModelInstance* model, const char* value) { model->SetLOD(K_atoi(value)); }},
    {"bakelighting",
     true,
     [](CModelHelper& helper, IMapModelInstance*, const char*) { helper.ShowBakedLight(helper.UsesBakedLight()); }},
};

void CModelHelper::SetLightMode(IMapModelInstance& model, int mode) {
    // Mode 2 takes the second tint, and other modes take the first.
    if (m_Settings.flags & MAPMODEL_TINTED_BY_LIGHT) model.SetTint(m_Settings.tints[mode == 2]);
}

void CModelHelper::SetMaterialOverride(const char* name) {
    const CMaterialHandle material = LoadMaterial(name);
    // The wait is set up before the comparison below, which may return early. Once the material is
    // written the node's helpers are made anew, and its keys with them.
    if (IsMaterialMissing(material))
        ShowWhenMaterialWritten(name, *GetOwnerNode(), [](CMapNode& waiting) { waiting.RebuildHelpers(); });
    if (material == m_MaterialOverride) return;
    m_MaterialOverride = material;
    GetOwnerNode()->InvalidateRenderables();
}

static constexpr const char* kBakedLight = "PerVertexLighting";

// Baked light is on unless the key says 0: a missing key and an empty text both count as yes. The
// value comes from the entity, so a changed key has to be stored there before ShowBakedLight is
// asked for.
bool CModelHelper::UsesBakedLight() const {
    const char* value = GetEntity() ? GetEntity()->GetKeyValue("bakelighting") : nullptr;
    return !value || !*value || K_atoi(value) != 0;
}

void CModelHelper::ShowBakedLight(bool shown) {
    CMapNode& owner = *GetOwnerNode();
    // Showing only queues the document's stored light and needs no model. Hiding uses the instance
    // without a test, so it may be asked for only when there is one.
    if (shown) {
        if (CMapDoc* document = owner.GetMapDoc()) document->QueueStoredLight();
        return;
    }
    // The light is held for each view of the node through instances, so an empty list is set for
    // each pair: 3 draw calls in 2 views make 6 calls. What is stored in the node stays.
    const std::vector<CMapInstancePath> views = owner.GetInstancePaths();
    for (const MapModelDrawCall_t& call : m_pInstance->GetDrawCalls())
        for (const CMapInstancePath& view : views)
            m_pInstance->SetVertexField(
                FormatNodeIDPath(view, owner).c_str(), call.mesh, call.drawCall, kBakedLight, {});
}

// Unlike ShowBakedLight(false), this removes the light that is stored in the node. The draw calls
// come from the present model, so without one nothing is removed.
void CModelHelper::DropBakedLight() {
    if (!m_pInstance) return;
    for (const MapModelDrawCall_t& call : m_pInstance->GetDrawCalls())
        RemoveExtraVertexField(*GetOwnerNode(), call.mesh, call.drawCall, kBakedLight);
}

// An empty text is no value: then the model looks as other keys say.
void CModelHelper::SetModelState(IMapModelInstance& model, const char* state) {
    if (!model.SetModelState(ParseTable(state))) return;
    // A state that is gone may have covered the skin and body groups, so these two keys are
    // applied again.
    if (!*state)
        for (const char* key : {"skin", "bodygroups"}) ApplyKey(key);
    GetOwnerNode()->InvalidateBounds();
}

// The graph that was chosen for the entity, else the model's own if the entity uses it, else the sequence.
void CModelHelper::Animate() {
    if (!m_pInstance) return;
    const char* sequence = GetEntity() ? GetEntity()->GetKeyValue("defaultanim") : nullptr;
    const bool playedGraph = m_bPlaysGraph;
    // The model's own graph, asked for with an empty name, is also tried when the chosen one can't
    // be played.
    m_bPlaysGraph = (!m_AnimGraph.IsEmpty() && m_pInstance->PlayAnimGraph(m_AnimGraph.Get())) ||
                    (m_bUsesAnimGraph && m_pInstance->HasAnimGraph() && m_pInstance->PlayAnimGraph(""));
    // The sequence is set if the key exists, or if a graph was playing until now and has to be
    // replaced. In the second case a missing key becomes an empty name. With neither, the instance
    // is left as it is.
    if (!m_bPlaysGraph && (sequence || playedGraph)) m_pInstance->SetDefaultSequence(sequence ? sequence : "");
}

void CModelHelper::OnAnimGraphChanged(const char* graph) {
    // The name of the model's own graph isn't known here, so with use_animgraph on a change of
    // whichever graph starts the animation again.
    if (K_stricmp_fast(m_AnimGraph, graph) == 0 || m_bUsesAnimGraph) Animate();
}

void CModelHelper::ApplyKey(const char* name) {
    const char* value = GetEntity() ? GetEntity()->GetKeyValue(name) : nullptr;
    // A key that the entity lacks changes nothing, while an empty value is still applied.
    for (const ModelKey& key : kModelKeys)
        if (value && K_stricmp_fast(key.name, name) == 0 && (m_pInstance || !key.needsModel))
            key.apply(*this, m_pInstance.get(), value);
}

void CModelHelper::ApplyAllKeys() {
    const CMapGameDataNode* entity = GetEntity();
    if (!entity) return;
    // Baked light is left out, so applying the keys again neither queues the stored light nor
    // clears what is shown. The material override is applied even without a model.
    for (const ModelKey& key : kModelKeys)
        if (TextView(key.name) != "bakelighting") ApplyKey(key.name);
    if (!m_pInstance) return;
    if (const CFGDClass* gameClass = entity->GetGameClass())
        for (const CFGDVariable* variable : gameClass->m_Variables)
            if (const char* name = variable->m_Name.c_str(); variable->m_Type.type == FGD_ANIMGRAPH_ENUM)
                if (const char* value = entity->GetKeyValue(name)) m_pInstance->SetAnimGraphParameter(name, value);
    // The graph's parameters are handed over first, then the graph is started.
    Animate();
}

void CModelHelper::OnKeyValueChanged(const char* name, const char* value) {
    const CMapGameDataNode* entity = GetEntity();
    const CFGDClass* gameClass = entity ? entity->GetGameClass() : nullptr;
    const CFGDVariable* variable = gameClass ? gameClass->FindVariable(name) : nullptr;
    // The type in the game's data decides first, since the names of graph keys are free. Nodes
    // that aren't entities get FGD_NONE and go by the name alone.
    const FGDType type = variable ? variable->m_Type.type : FGD_NONE;
    if (type == FGD_ANIMGRAPH_ENUM) {
        if (m_pInstance) m_pInstance->SetAnimGraphParameter(name, value);
        return;
    }
    if (type == FGD_ANIMGRAPH) {
        // The new graph is stored in either case, and only a different one has an effect.
        // ApplyAllKeys ends in Animate, which reads the stored name.
        if (std::exchange(m_AnimGraph, value) != value) ApplyAllKeys();
        return;
    }
    // The flag must be set before Animate reads it. It is kept from this call on, as ApplyAllKeys
    // doesn't read the key again.
    if (K_stricmp_fast(name, "use_animgraph") == 0) m_bUsesAnimGraph = K_atoi(value) != 0;
    if (K_stricmp_fast(name, "use_animgraph") == 0 || K_stricmp_fast(name, "defaultanim") == 0) return Animate();
    if (K_stricmp_fast(name, "model") == 0) {
        const char* present = m_pInstance ? m_pInstance->GetModelName() : "";
        // A model that the game's data chose doesn't follow the entity's key.
        const bool isFixed = m_Settings.isEditorModel || !m_Settings.modelName.IsEmpty();
        if (isFixed || K_stricmp_fast(present, value) == 0) return;
        SetModel(*GetOwnerNode(), value);
        // SetModel gave up the snapshots of the old model, so those for the new one are asked for
        // here.
        UpdateMeshSnapshots();
        return;
    }
    for (const ModelKey& key : kModelKeys)
        if (K_stricmp_fast(key.name, name) == 0) {
            // Without a model the value is not lost: it stays in the entity, and SetModel applies
            // it through ApplyAllKeys, apart from baked light.
            if (m_pInstance || !key.needsModel) key.apply(*this, m_pInstance.get(), value);
            return;
        }
    SetKeyFromText(m_RenderKeys, name, value);
    // The cast turns negative numbers into large ones, so one comparison covers both ends: -1 and
    // 7 become 4, and 3 stays.
    if (uint32_t(m_RenderKeys.m_nObjectCulling) > 4) m_RenderKeys.m_nObjectCulling = 4;
    GetOwnerNode()->InvalidateRenderables();
}

void CModelHelper::DropOldVertexData() {
    if (!m_pInstance) return; // it may come back
    const std::vector<MapModelDrawCall_t> calls = m_pInstance->GetDrawCalls();
    // A draw call that the present model lacks gets -1, which makes its stream go. With two draw
    // calls in mesh 0, a stream for mesh 0 and draw call 2 is dropped.
    DropMismatchedStreams(*GetOwnerNode(), [&](int mesh, int drawCall) {
        for (const MapModelDrawCall_t& call : calls)
            if (call.mesh == mesh && call.drawCall == drawCall) return call.vertexCount;
        return -1;
    });
    // The snapshots are renewed after the streams are gone, so that they don't take in old values.
    UpdateMeshSnapshots(true);
}

// --- Choices --------------------------------------------------------------------------------------------

static const IMapModelInstance* FindModel(const CMapNode& node) {
    const auto* helper = node.FindHelper<CModelHelper>();
    return helper ? helper->GetInstance() : nullptr;
}

CUtlVector<ToolAttrStringChoice_t> GetAnimGraphChoices(const CMapNode& node) {
    CUtlVector<ToolAttrStringChoice_t> choices;
    const IMapModelInstance* model = FindModel(node);
    const CUtlString animated = model ? model->GetAnimatedModelName() : CUtlString();
    // Without an animated model the list stays empty. A model for which no graph is found gets an
    // entry that says so.
    if (animated.IsEmpty()) return choices;
    CUtlVector<IAsset*> related;
    // Graphs are found from the other side, as the assets that refer to the model. Without an
    // asset system none are found.
    if (const IAsset* asset = g_pAssetSystem ? g_pAssetSystem->FindAsset(animated.c_str()) : nullptr)
        asset->GetReferencersA(&related, false);
    for (const IAsset* asset : related)
        if (K_stricmp_fast(GetFileExtension(asset->GetName()), "kanmgrph") == 0)
            choices.push_back({asset->GetName(), asset->GetName(), {}});
    if (choices.empty())
        choices.push_back({"", "No matching animgraphs.", {}});
    else
        choices.insert(choices.begin(), {"", "Default Value", {}});
    return choices;
}

CUtlVector<ToolAttrStringChoice_t> GetAnimGraphParameterChoices(const CMapNode& node, const char* parameter) {
    const IMapModelInstance* model = FindModel(node);
    const auto values = model ? model->GetAnimGraphParameterValues(parameter) : std::nullopt;
    CUtlVector<ToolAttrStringChoice_t> choices;
    // No value at all and an empty list are different answers: the first means that there is no
    // graph, the second that the graph doesn't know the parameter.
    choices.push_back({"",
                       !values           ? "No Animgraph Selected"
                       : values->empty() ? "Missing Parameter"
                                         : "Default Value",
                       {}});
    for (const CUtlString& value : values.value_or(std::vector<CUtlString>())) choices.push_back({value, value, {}});
    return choices;
}

CUtlVector<ToolAttrStringChoice_t> GetModelAttachmentChoices(const CMapNode& node) {
    CUtlVector<ToolAttrStringChoice_t> choices;
    if (const IMapModelInstance* model = FindModel(node))
        for (const CUtlString& name : model->GetAttachmentNames())
            if (!name.IsEmpty()) choices.push_back({name, name, {}});
    return choices;
}

CUtlVector<ToolAttrStringChoice_t> GetMaterialGroupChoices(CMapGameDataNode& node, const CFGDVariable& key) {
    const char* modelKey = key.m_Metadata.GetMemberString("associated_key");
    // This owns the model of the other key and has to live until the names are read, as `model`
    // only points to it.
    std::unique_ptr<IMapModelInstance> other;
    if (const char* name = *modelKey ? node.GetKeyValue(modelKey) : nullptr) other = CreateMapModel(node, name, 0, "");
    // When the metadata name a key, the entity's own model is no substitute: if that key gives no
    // model, the list is only "default".
    const IMapModelInstance* model = *modelKey ? other.get() : FindModel(node);
    CUtlVector<ToolAttrStringChoice_t> choices;
    if (model)
        for (const CUtlString& group : model->GetMaterialGroupNames()) choices.push_back({group, group, {}});
    if (choices.empty()) choices.push_back({"default", "default", {}});
    return choices;
}
