/*
 * Stands between one map node and the tools' model drawing. The node's calls store its place,
 * vertex fields and replaced materials here or pass settings on to the base class, and the
 * functions further down answer what drawing asks. The setters that keep something in this class
 * end in OnInstanceChanged, which has the node's renderables made anew. Answers from an entity's
 * keys go through GetHelper; models of other nodes get fixed values instead. Data of a single view
 * is stored under a name that must equal what GetViewName builds during drawing, or it isn't
 * found.
 */
#include "mapdoc/rendering/modelinstance/mapmodel.h"

#include "iface/globals.h"
#include "iface/meshsystem.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/entitymodels/extravertexdata.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/entitymodels/posedbones.h"
#include "mapdoc/events.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/nodedrawing.h"
#include "toolrender/tagcolors.h"

// --- What the node tells it -----------------------------------------------------------------------------

static bool HasOwnLighting(const CRenderMesh* mesh) {
    // Either flag is enough, and one such draw call makes the whole mesh count as lit.
    constexpr int kLit = DRAW_LIGHTING_FROM_VERTICES | DRAW_LIGHTING_FROM_LIGHT_MAP;
    return mesh && std::ranges::any_of(mesh->m_sceneObjects, [](const CSceneObjectData& object) {
               return std::ranges::any_of(object.m_drawCalls, [](const auto& call) { return call.m_nFlags & kLit; });
           });
}

// Numbers draw calls from 0 within their mesh: two meshes with two parts and one part give (0, 0),
// (0, 1) and (1, 0). GetVertices takes the same pairs, and PrepareSceneObject passes them on, so
// the order of parts must stay that of the mesh system. Hidden meshes are listed too and only
// marked, because leaving them out would take their draw calls from those callers.
std::vector<MapModelDrawCall_t> CTolmerModelInstance::GetDrawCalls() const {
    std::vector<MapModelDrawCall_t> calls;
    const CModel* model = GetModelData();
    if (!model || !g_pMeshSystem) return calls;
    const uint64_t groups = GetMeshGroupMask();
    for (int mesh = 0; mesh < model->m_Meshes.Count(); ++mesh) {
        int drawCall = 0;
        // A mesh without parts adds nothing. What is shown, near or lit is judged by mesh, so
        // parts of one mesh differ only in number, vertices and material. Bit 0 of the LOD mask is
        // the nearest level: a mask of 6 holds levels 1 and 2 and isn't seen near.
        for (const MeshGeometry_t& part : g_pMeshSystem->GetGeometry(GetModel(), mesh))
            calls.push_back({.mesh = mesh,
                             .drawCall = drawCall++,
                             .vertexCount = int(part.vertices.size()),
                             .material = part.material.Get(),
                             .isShown = IsMeshShown(*model, mesh, groups),
                             .isSeenNear = (model->m_Meshes[mesh].m_nLODMask & 1) != 0,
                             .hasOwnLighting = HasOwnLighting(model->GetRenderMesh(mesh))});
    }
    return calls;
}

std::vector<CUtlString> CTolmerModelInstance::GetAttachmentNames() const {
    std::vector<CUtlString> names;
    if (const CModel* model = GetModelData())
        for (const CModel::Attachment_t& attachment : model->m_Attachments)
            names.push_back(attachment.m_Attachment.m_name);
    return names;
}

std::vector<CUtlString> CTolmerModelInstance::GetMaterialGroupNames() const {
    const CModel* model = GetModelData();
    if (!model) return {};
    const CUtlVector<CUtlString> names = model->GetMaterialGroupNames();
    return {names.begin(), names.end()};
}

// Gives the material itself back when there is no model or when the group puts nothing in its
// place, so the result is null only if the argument was.
CMaterialHandle CTolmerModelInstance::GetMaterialOfGroup(const CMaterialHandle& material) const {
    const CModel* model = GetModelData();
    if (!model) return material;
    const int group = model->FindMaterialGroupIndex(CUtlStringToken(GetAppliedModelState().GetMaterialGroup()));
    const CMaterialHandle replaced = model->GetMaterialGroupMaterial(group, material);
    return replaced ? replaced : material;
}

void CTolmerModelInstance::SetTransform(const Vector& origin, const QAngle& angles, const Vector& scales) {
    matrix3x4_t place;
    AngleMatrixWithPosition(angles, origin, place);
    MatrixScaleByVector(scales, place);
    // Nodes may set the same place again; without this test each such call would have the
    // renderables made anew.
    if (place == m_Place) return;
    m_Place = place;
    OnInstanceChanged();
}

// Caps the level at the model's coarsest one: 5 becomes 2 if the highest level is 2. The inner max
// keeps a negative highest level from lowering the cap below 0. Negative levels pass through
// unchanged, and so does any level while no model is set.
void CTolmerModelInstance::SetLOD(int level) {
    const CModel* model = GetModelData();
    SetForcedLOD(model ? std::min(level, std::max(model->GetMaxLODLevel(), 0)) : level);
}

bool CTolmerModelInstance::SetBodyGroups(const KeyValues3& choices) {
    return SetBodyGroupSettings(ReadBodyGroupChoices(choices)) != 0;
}

bool CTolmerModelInstance::SetModelState(const KeyValues3& stored) {
    // Loads into a copy of the present state; the instance itself changes only when the base class
    // is given the result.
    CModelState state = GetModelState();
    state.Load(stored);
    // The qualified name is needed, as the function of the same name in this class hides the
    // base's and takes KeyValues3.
    return CBaseToolsModelInstance::SetModelState(state) != 0;
}

// Works out the mask for a state that needn't be applied. The parsed state is local, so asking
// changes nothing in the instance, unlike SetModelState.
uint64_t CTolmerModelInstance::GetMeshGroupsOfState(const char* modelState) const {
    CModelState state;
    state.Parse(modelState);
    return ComputeMeshGroupMask(GetModelData(), state.GetBodyGroupChoices());
}

CUtlString CTolmerModelInstance::GetAnimatedModelName() const {
    const CModelAnimationData* data = GetModelData() ? GetModelData()->GetAnimationData() : nullptr;
    // Without animation data the name is empty. Data that names no model belongs to this model, so
    // its own name is given then.
    return !data ? "" : data->m_sModelName.IsEmpty() ? GetModelName() : data->m_sModelName.c_str();
}

// Lists what can be chosen as a sequence: names and activities together, in the model's order. An
// activity that two sequences share appears twice, so callers that need single names must sort
// them out.
std::vector<CUtlString> CTolmerModelInstance::GetSequenceNames() const {
    std::vector<CUtlString> names;
    const CModel* model = GetModelData();
    for (int i = 0; model && i < model->m_Sequences.Count(); ++i) {
        const ISequence& sequence = model->GetSequence(i);
        if (sequence.IsHiddenFromPreview()) continue;
        // A name that begins with '@' is left out, but the activities of that sequence are still
        // listed. A sequence hidden from the preview gives neither.
        if (*sequence.GetName() != '@') names.push_back(sequence.GetName());
        for (const SequenceActivity_t& activity : sequence.GetActivities()) names.push_back(activity.m_sName);
    }
    return names;
}

// Tells whether the model itself names a graph, whatever is being played.
bool CTolmerModelInstance::HasAnimGraph() const { return GetModelData() && !GetModelData()->m_sAnimGraph.IsEmpty(); }

std::optional<std::vector<CUtlString>> CTolmerModelInstance::GetAnimGraphParameterValues(const char* name) const {
    // Asks the base class rather than the function above, which looks at the model's own graph
    // only. No value means that there is no graph to ask; an empty list means that the graph gave
    // nothing for this name.
    if (!CBaseToolsModelInstance::HasAnimGraph()) return {};
    const std::vector<std::string> values = CBaseToolsModelInstance::GetAnimGraphParameterValues(name);
    return std::vector<CUtlString>(values.begin(), values.end());
}

MapModelVertices_t CTolmerModelInstance::GetVertices(int mesh, int drawCall) const {
    MapModelVertices_t vertices;
    if (!g_pMeshSystem) return vertices;
    const std::span<const MeshGeometry_t> parts = g_pMeshSystem->GetGeometry(GetModel(), mesh);
    // Negative numbers are caught before the cast to an unsigned type. A draw call outside the
    // mesh's parts gives empty vertices rather than an error.
    if (drawCall < 0 || size_t(drawCall) >= parts.size()) return vertices;
    const std::vector<MeshGeometryVertex_t>& source = parts[size_t(drawCall)].vertices;
    for (const MeshGeometryVertex_t& vertex : source) {
        vertices.positions.push_back(vertex.position);
        vertices.normals.push_back(vertex.normal);
        vertices.texcoords.push_back(vertex.texcoord);
    }
    vertices.indices.assign(parts[size_t(drawCall)].indices.begin(), parts[size_t(drawCall)].indices.end());
    // The same vertices as plain memory, one MeshGeometryVertex_t after the other: 3 vertices take
    // 3 times the size of one. The operand of sizeof isn't evaluated, so source[0] is no access
    // even when the part is empty.
    vertices.bytes = {reinterpret_cast<const char*>(source.data()), source.size() * sizeof source[0]};
    return vertices;
}

CUtlString CTolmerModelInstance::GetMeshName(int mesh) const {
    return GetModelData() ? GetModelData()->GetRenderMeshName(mesh) : "";
}

// Keeps at most one field for a view, mesh, draw call and name, where case in the name doesn't
// count. Setting "Color" after "color" for the same draw call replaces the first. No values remove
// that one field, while an empty name removes all fields of the view. The name must not be null,
// as its first character is read.
void CTolmerModelInstance::SetVertexField(const char* view, int mesh, int drawCall, const char* name,
                                          std::span<const Vector4D> values) {
    if (!*name) {
        // A view that had no fields looks the same as before, so nothing is made anew for it.
        if (m_VertexFields.erase(view)) OnInstanceChanged();
        return;
    }
    // Makes the entry if the view has none, even when the call only removes. An empty list that
    // stays behind adds no fields in PrepareSceneObject.
    std::vector<ModelVertexField_t>& fields = m_VertexFields[view];
    std::erase_if(fields, [&](const ModelVertexField_t& field) {
        return field.mesh == mesh && field.drawCall == drawCall && K_stricmp_fast(field.name, name) == 0;
    });
    if (!values.empty()) fields.push_back({mesh, drawCall, name, {values.begin(), values.end()}});
    OnInstanceChanged();
}

// Replaces the view's whole set rather than adding to it. An empty set deletes the entry, so an
// entry that exists always has materials in it; GetRayTraceGeometry relies on that. Clearing a
// view that has none ends at once and keeps the ray tracing geometry.
void CTolmerModelInstance::SetReplacedMaterials(const char* view, const MapReplacedMaterials_t& materials) {
    if (materials.empty() && !m_ReplacedMaterials.contains(view)) return;
    if (materials.empty())
        m_ReplacedMaterials.erase(view);
    else
        m_ReplacedMaterials[view] = materials;
    // That geometry is asked for with materials from ReplaceMaterial, so what was made before
    // would still have the former ones.
    ForgetRayTraceGeometry();
    OnInstanceChanged();
}

// Lists the materials put in, not those they replace. One that several views use appears once for
// each use.
std::vector<CMaterialHandle> CTolmerModelInstance::GetMaterialsOfViews() const {
    std::vector<CMaterialHandle> shown;
    for (const auto& [view, materials] : m_ReplacedMaterials)
        for (const auto& [own, other] : materials) shown.push_back(other);
    return shown;
}

RayTracingEnvironment* CTolmerModelInstance::GetRayTraceGeometry(const char* view) {
    const auto getSeen = [&](const CResourceHandle& material) -> CResourceHandle {
        const CResourceHandle replaced = ReplaceMaterial(view, material);
        // What the entity or the view replaces comes first. Only a material that stays as it was
        // goes through the material group, so a replacement is never changed again by the group.
        return replaced == material ? CResourceHandle(GetMaterialOfGroup(material.Get())) : replaced;
    };
    // All views without replacements see the same materials and can share one geometry, so they
    // pass a common name. Only views with an entry of their own are told apart.
    return CBaseToolsModelInstance::GetRayTraceGeometry(getSeen, m_ReplacedMaterials.contains(view) ? view : "");
}

// --- Drawing --------------------------------------------------------------------------------------------

const CModelHelper* CTolmerModelInstance::GetHelper() const {
    const auto* helper = m_Owner.FindHelper<CModelHelper>();
    // An entity's helper may hold another instance than this one. Its keys aren't meant for this
    // model then, so it counts as having no helper.
    return helper && helper->GetInstance() == this ? helper : nullptr;
}

// Shaders can move vertices by what textures say.
static void SetTextureAnimation(const ModelRenderKeys_t& keys, CRenderAttributes& attributes) {
    constexpr CUtlStringToken kPositions{0xAE96E881u}, kRotations{0x4C1D2578u}, kSequence{0x0E24AD71u};
    // The attributes stay with the instance between pictures. Removing them first keeps old values
    // from living on when the keys no longer name a usable texture and the function returns early.
    for (const CUtlStringToken name : {kPositions, kRotations, kSequence}) attributes.Remove(name);
    const auto load = [](const CUtlString& name) -> CResourceHandle {
        // Only names with the extension "ktex", in any case, are loaded; others give null without
        // a request to the resource system.
        const bool isTexture = K_stricmp_fast(GetFileExtension(name), "ktex") == 0;
        return isTexture && g_pResourceSystem ? g_pResourceSystem->FindOrLoadResource(name.Get(), "Map") : nullptr;
    };
    const CResourceHandle positions = load(keys.m_PositionKeysTexture);
    const RenderTexturePtr texture =
        positions && g_pRenderDevice ? g_pRenderDevice->FindTexture(positions.Get()) : nullptr;
    if (!texture) return;
    // Turns the sequence key into rows of the texture: a height of 256 and a key of 0.25 give row
    // 64. All four components get the same number.
    const float row = float(texture->GetDesc().height) * keys.m_flPreviewSequence;
    attributes.Set(kPositions, positions);
    attributes.Set(kRotations, load(keys.m_RotationKeysTexture));
    attributes.Set(kSequence, Vector4D(row, row, row, row));
}

void CTolmerModelInstance::Render(CToolRenderContext& context, const MapModelDrawing_t& drawing) {
    // Done before the base class draws, which is when the attributes are needed. Models without a
    // helper have no keys and leave their attributes alone.
    if (GetHelper()) SetTextureAnimation(GetHelper()->GetRenderKeys(), *GetRenderAttributes());
    ModelInstanceRenderParams params{.lightingOrigin = FindLightingOrigin(m_Owner, context),
                                     .hitId = drawing.hitId,
                                     .withoutCollision = drawing.isNonSolid,
                                     .fadeMin = drawing.fadeStart,
                                     .fadeMax = drawing.fadeEnd,
                                     .shadowMode = drawing.shadowMode};
    if (drawing.isHighlighted) params.overlay = Color(0xD8, 0x1C, 0x00, 0xFF);
    // Parts of smart props have the node's colour already.
    const MapRenderInstance_t* seen = GetMapRenderInstance(context);
    // Seen through an instance, a smart prop's part takes only the instance's tint on top of its
    // own colour; the node's colour would count twice. If the instances' tint is applied already,
    // only its alpha is used: (200, 100, 50, 128) becomes (255, 255, 255, 128).
    if (seen && HasFlags(MAPMODEL_OF_SMART_PROP))
        params.tint = MultiplyColors(GetAppliedModelState().GetRenderColor(),
                                     drawing.isTintedByInstances ? Color(255, 255, 255, seen->tint.a) : seen->tint);
    else if (GetHelper() && !GetHelper()->HasFlag(MAPMODEL_TINTED_BY_LIGHT))
        params.tint = MultiplyColors(GetAppliedModelState().GetRenderColor(), GetSurfaceColor(m_Owner, context));
    params.lightGroup = m_Owner.GetLightGroupToken().m_nHashCode;
    CBaseToolsModelInstance::Render(context, params);
}

// What the entity's keys say, or the value for models of other nodes.
template <class T>
static T GetRenderKey(const CModelHelper* helper, const T ModelRenderKeys_t::*key, std::type_identity_t<T> missing) {
    // T is found from the member alone; type_identity_t keeps the last argument out of that, so an
    // int such as -1 or a flag test converts to the key's type.
    return helper ? helper->GetRenderKeys().*key : missing;
}

bool CTolmerModelInstance::IsEditorModel() const { return GetHelper() && GetHelper()->IsEditorModel(); }
float CTolmerModelInstance::GetFadeMinDistance() const {
    return float(GetRenderKey(GetHelper(), &ModelRenderKeys_t::m_nFadeMinDist, -1));
}
float CTolmerModelInstance::GetFadeMaxDistance() const {
    return float(GetRenderKey(GetHelper(), &ModelRenderKeys_t::m_nFadeMaxDist, -1));
}
int CTolmerModelInstance::GetShadowMode() const {
    return GetHelper() ? GetHelper()->GetRenderKeys().GetShadowMode() : 0;
}
bool CTolmerModelInstance::RenderToCubemaps() const {
    // Parts of smart props have no entity keys to ask, so the flag decides for them: they are
    // drawn into cubemaps, while models of other nodes without a helper are not.
    return GetRenderKey(GetHelper(), &ModelRenderKeys_t::m_bRenderToCubemaps, HasFlags(MAPMODEL_OF_SMART_PROP));
}
bool CTolmerModelInstance::RenderWithDynamic() const {
    return GetRenderKey(GetHelper(), &ModelRenderKeys_t::m_bRenderWithDynamic, false);
}
bool CTolmerModelInstance::DisableInLowQuality() const {
    return GetRenderKey(GetHelper(), &ModelRenderKeys_t::m_bDisableInLowQuality, false);
}
bool CTolmerModelInstance::IsEmissiveLightingEnabled() const {
    return GetRenderKey(GetHelper(), &ModelRenderKeys_t::m_bEmissive, HasFlags(MAPMODEL_OF_SMART_PROP));
}
float CTolmerModelInstance::GetEmissiveLightingBoost() const {
    // Without keys the flag test itself becomes the number, which is 0 for models that aren't
    // parts of smart props.
    return GetRenderKey(GetHelper(), &ModelRenderKeys_t::m_flEmissiveLightingBoost, HasFlags(MAPMODEL_OF_SMART_PROP));
}

uint64_t CTolmerModelInstance::GetRenderSelectionFlags(CToolRenderContext& context) const {
    return GetStateFlags(m_Owner, context);
}

std::optional<Color> CTolmerModelInstance::GetTagVisualizationColor(CToolRenderContext& context) const {
    CTagVisualization* tags = context.GetTagVisualization();
    return tags && tags->isEnabled ? std::optional(tags->GetColor(GetModelName())) : std::nullopt;
}

// True means that this has dealt with the model in a 2D view and it needn't be drawn itself.
// Selected models and those in 3D views are drawn as usual, whatever the option says.
bool CTolmerModelInstance::Draw2D(CToolRenderContext& context) {
    if (!context.Is2DView() || GetEditorOptions().m_View2D.m_bDrawModels || m_Owner.IsSelected()) return false;
    const AABB_t bounds = m_Owner.GetWorldBounds();
    // Without valid bounds there is no box to draw, but the model still counts as dealt with.
    if (!bounds.IsValid()) return true;
    context.SetColor({128, 128, 128, 255});
    {
        // The braces end the wire mode before the pick mode below begins.
        const ToolModeScope wires(context, TOOLMODE_WIRE);
        context.DrawWireBox(bounds.m_vMinBounds, bounds.m_vMaxBounds);
    }
    constexpr float kReach = 8;
    const ToolModeScope pick(context, TOOLMODE_PICK_ONLY); // rays don't hit lines
    context.DrawThickWireBox(bounds.m_vMinBounds, bounds.m_vMaxBounds, kReach, true, true);
    return true;
}

bool CTolmerModelInstance::IsNonSolid() const {
    const auto* entity = ElementCast<CMapGameDataNode>(&m_Owner);
    // A missing key reads as -1 and so counts as solid; only a key that is 0 makes the model
    // non-solid.
    return entity && entity->GetKeyValueInt("solid", -1) == 0;
}
bool CTolmerModelInstance::IsStaticProp() const {
    const auto* entity = ElementCast<CMapGameDataNode>(&m_Owner);
    // Models of nodes that aren't entities count as static props too.
    return !entity || K_stricmp_fast(entity->GetGameClassName(), "prop_static") == 0;
}
bool CTolmerModelInstance::ShowsCollision() const { return GetEditorOptions().m_General.m_bShowCollisionModels; }
bool CTolmerModelInstance::ShowsCollisionOnly() const { return GetEditorOptions().m_bShowCollisionOnly; }
bool CTolmerModelInstance::PreviewMotionExtraction() const {
    return GetEditorOptions().m_General.m_bPreviewMotionExtraction;
}
bool CTolmerModelInstance::ShouldDrawSkeleton() const {
    return tolmer_draw_model_skeleton.Get() && m_Owner.IsSelected() && GetHelper();
}
bool CTolmerModelInstance::ShouldDrawRaytraceData() const { return tolmer_draw_model_raytrace_data.Get(); }

std::optional<BonePlaces_t> CTolmerModelInstance::GetExternalPose() const {
    const auto* entity = ElementCast<CMapGameDataNode>(&m_Owner);
    const std::vector<MapBone_t> bones = entity ? GetPosedBones(*entity) : std::vector<MapBone_t>();
    // No value, rather than an empty list of bones, tells that the entity poses nothing.
    if (bones.empty()) return {};
    BonePlaces_t places;
    for (const MapBone_t& bone : bones) places.bones.emplace_back(CUtlStringToken(bone.name), bone.transform);
    return places;
}

std::shared_ptr<IPhysicsWorld> CTolmerModelInstance::GetPhysicsWorld() const {
    CMapDoc* document = m_Owner.GetMapDoc();
    return document ? document->GetClothWorld() : nullptr;
}

// Says whether the entity may have a soft body, not whether its model has cloth. Nodes outside a
// document are refused, as GetPhysicsWorld has no world for them. An ent_trel_tree needs its
// "cloth" key set to something other than 0; other entities may have one unless they are static
// props.
bool CTolmerModelInstance::WantsSoftBody() const {
    const auto* entity = ElementCast<CMapGameDataNode>(&m_Owner);
    if (!entity || !entity->GetMapDoc()) return false;
    const auto isOfClass = [&](const char* name) { return K_stricmp_fast(entity->GetGameClassName(), name) == 0; };
    if (isOfClass("ent_trel_tree")) return entity->GetKeyValueInt("cloth", 0) != 0;
    return !isOfClass("prop_static") && !isOfClass("static_prop");
}

CUtlString CTolmerModelInstance::GetDebugName() const {
    return CUtlString::CreateFormatted("{Tolmer node %d} %s", m_Owner.GetEffectiveNodeID(), m_Owner.GetName());
}

// The owner's bounds depend on the model, so they go first. Until CreateModel has returned, no
// helper can hold this instance, and a call that early leaves the keys alone.
void CTolmerModelInstance::OnModelChanged() {
    m_Owner.InvalidateBounds();
    if (auto* helper = const_cast<CModelHelper*>(GetHelper())) {
        helper->ApplyAllKeys(); // they may name what the file didn't have before
        helper->UpdateMeshSnapshots(true);
    }
    // What users can choose may be something else now.
    if (const CMapDoc* document = m_Owner.GetMapDoc()) document->FireEvent(kMapNodeAttributeListChanged, &m_Owner);
}
void CTolmerModelInstance::OnAnimGraphChanged(const char* graph) {
    if (auto* helper = const_cast<CModelHelper*>(GetHelper())) helper->OnAnimGraphChanged(graph);
}
// Has the node drawn anew and, once there is cloth, enters the owner for calls in each frame.
void CTolmerModelInstance::OnInstanceChanged() {
    m_Owner.InvalidateRenderables();
    CMapDoc* document = m_Owner.GetMapDoc();
    // The flag keeps the owner from being entered twice. It stays false while there is no document
    // or cloth, so a later change tries again; once true, it isn't reset here.
    if (m_bFollowsCloth || !document || !HasCloth()) return;
    document->AddPerFrameObject(&m_Owner);
    m_bFollowsCloth = true;
}
void CTolmerModelInstance::OnBoundsChanged() { m_Owner.InvalidateBounds(); }

// Names a view by the instances through which the owner is seen, followed by the owner. A node
// drawn directly has an empty path. One node seen through two instances thus has two names and can
// have different data in each.
static CUtlString GetViewName(const CMapNode& owner, const CToolRenderContext& context) {
    const MapRenderInstance_t* seen = GetMapRenderInstance(context);
    return FormatNodeIDPath(seen ? seen->path : CMapInstancePath(), owner);
}

// The entity's override comes first, and the view's replacements are looked up by its result. If
// the override turns A into X, a view that replaces X by Y shows Y, while an entry for A has no
// effect.
CResourceHandle CTolmerModelInstance::ReplaceMaterial(const CUtlString& view, const CResourceHandle& material) const {
    const bool isOverridden = GetHelper() && GetHelper()->GetMaterialOverride();
    const CResourceHandle shown = isOverridden ? CResourceHandle(GetHelper()->GetMaterialOverride()) : material;
    const auto ofView = m_ReplacedMaterials.find(view);
    if (ofView == m_ReplacedMaterials.end()) return shown;
    const auto replaced = std::ranges::find(ofView->second, shown, &MapReplacedMaterials_t::value_type::first);
    return replaced == ofView->second.end() ? shown : replaced->second;
}

CResourceHandle CTolmerModelInstance::RemapMaterial(CToolRenderContext& context,
                                                    const CResourceHandle& material) const {
    // Drawing can ask this for many materials, so the view's name is only put together if some
    // view replaces something. With no entries at all, no name could be found anyway.
    return ReplaceMaterial(m_ReplacedMaterials.empty() ? CUtlString() : GetViewName(m_Owner, context), material);
}

// Of three numbers, the fourth is what the device gives shaders that read four.
static std::vector<Vector4D> GetFourNumbers(const CDmAttribute* values) {
    std::vector<Vector4D> result;
    // Null and values of other types give an empty list, which AddSavedFields leaves out.
    if (values && values->GetType() == DmAttributeType_t::Vector4Array) {
        const auto& all = values->GetValue<CUtlVector<Vector4D>>();
        result.assign(all.begin(), all.end());
    } else if (values && values->GetType() == DmAttributeType_t::Vector3Array) {
        for (const Vector& value : values->GetValue<CUtlVector<Vector>>())
            result.push_back({value.x, value.y, value.z, 1});
    }
    return result;
}

// What is saved with the entity holds for all views that have no data of their own.
static void AddSavedFields(const CMapNode& node, std::vector<ModelVertexField_t>& fields) {
    const CDmExtraVertexData* data = GetExtraVertexData(node);
    for (int i = 0; data && i < data->m_ExtraStreams.Count(); ++i) {
        const CDmExtraVertexStream* stream = data->m_ExtraStreams.GetElement(i);
        const CDmeVertexData* vertices = stream ? static_cast<const CDmeVertexData*>(stream->m_VertexData) : nullptr;
        // One stream can hold several kinds of data. Each becomes a field of its own for the
        // stream's mesh and draw call, under its name in the vertex format.
        for (int k = 0; vertices && k < vertices->m_VertexFormat.Count(); ++k) {
            std::vector<Vector4D> values = GetFourNumbers(vertices->GetFieldData(k));
            if (!values.empty())
                fields.push_back({stream->m_nMeshIndex,
                                  stream->m_nDrawCallIndex,
                                  vertices->m_VertexFormat[k].String(),
                                  std::move(values)});
        }
    }
}

void CTolmerModelInstance::PrepareSceneObject(CToolRenderContext& context, CSceneObject& object) const {
    if (!HasFlags(MAPMODEL_EXTRA_VERTEX_DATA)) return;
    const auto ofView = m_VertexFields.find(GetViewName(m_Owner, context));
    std::vector<ModelVertexField_t> fields;
    // A copy, since the saved fields are added to it next and must not end up among the view's own
    // in m_VertexFields.
    if (ofView != m_VertexFields.end()) fields = ofView->second;
    // Saved fields follow the view's own. The list can hold the same draw call and name twice, and
    // the view's then stands first.
    if (GetHelper()) AddSavedFields(m_Owner, fields);
    std::vector<std::pair<int, int>> drawCalls;
    // Draw calls of hidden meshes are in this list as well, so positions in it don't depend on the
    // chosen body groups.
    for (const MapModelDrawCall_t& call : GetDrawCalls()) drawCalls.emplace_back(call.mesh, call.drawCall);
    ApplyVertexFields(fields, drawCalls, object);
}
