// How a model instance draws itself, and what rays hit of it.

#include "iface/globals.h"
#include "iface/physics.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/resourcedata.h"
#include "toolmodels/drawnmodel.h"
#include "toolmodels/modelinstance.h"
#include "toolmodels/previews/configmodel.h"
#include "toolmodels/raytracing.h"
#include "toolmodels/skinning.h"
#include "toolrender/meshcontainer.h"

namespace {

// Bits of scene objects that only the game's renderer knows.
enum : uint64_t {
    // These values are combined with `|=` and `&= ~` in CreateSceneObject. The enum has a 64-bit
    // type because several bits lie above bit 31.
    ALWAYS = 0x2100000001,
    CASTS_SHADOWS = 0xC0000000000,
    ONLY_IN_EDITOR = 0x400000000,
    AFTER_OCCLUSION = 0x100000,
    HAS_LIGHTING_ORIGIN = 0x4000000000,
    IN_VIEWS_OF_3D = 1 << 1,
    NOT_IN_LOW_QUALITY = 1 << 14,
    IN_CUBEMAPS = 1 << 24,
    NO_REALTIME_SHADOWS = 1 << 26,
    NO_BAKED_SHADOWS = 1 << 27,
    // From here on the shifts need a 64-bit operand. Shifting a plain int by 37 is undefined,
    // while the shifts above end at 27 and still fit.
    IS_STATIC = 1ull << 37,
    IN_SHADOW_MAPS = 1ull << 42,
    IS_EMISSIVE = 1ull << 45,
    BIT_50 = 1ull << 50,
};

// `set` is applied before `clear`, so a bit that stands in both ends up cleared.
struct FlagChange {
    uint64_t set, clear;
};
// The index is the shadow mode, 0 to 3. Modes 0 and 1 lift both bans, and mode 1 also takes the
// object out of the shadow maps. Mode 2 bans baked shadows alone, mode 3 realtime ones alone.
constexpr FlagChange kShadowModes[] = {
    {0, NO_REALTIME_SHADOWS | NO_BAKED_SHADOWS},
    {0, NO_REALTIME_SHADOWS | NO_BAKED_SHADOWS | IN_SHADOW_MAPS},
    {NO_BAKED_SHADOWS, NO_REALTIME_SHADOWS},
    {NO_REALTIME_SHADOWS, NO_BAKED_SHADOWS},
};

// Distances are stored squared. A `max` of 0 or less leaves the object's fade fields untouched,
// and a distance from 1e10 upwards becomes NO_FADE.
void SetFade(CSceneObject& object, float min, float max) {
    constexpr float kEndless = 1e10f;
    if (max <= 0) return;
    // A negative start counts back from the end. With min = -100 and max = 400 the fade starts at
    // 300, which is stored as 90000, and ends at 160000. With min = -500 the sum would be -100, so
    // it is raised to 0.
    if (min < 0) min = std::max(min + max, 0.0f);
    object.fadeStart = min >= kEndless ? CSceneObject::NO_FADE : min * min;
    object.fadeEnd = max >= kEndless ? CSceneObject::NO_FADE : max * max;
}

Vector4D AllOf(float value) { return {value, value, value, value}; }

} // namespace

// --- Drawing --------------------------------------------------------------------------------------------

void CBaseToolsModelInstance::Render(CToolRenderContext& context, const ModelInstanceRenderParams& params) {
    // The order decides what represents the model: its 2D drawing, its collision shape alone, or
    // its meshes with extras on top. An early return also skips the children at the end.
    const CModel* model = GetModelData();
    // Draw2D stands last because it may draw something itself. The checks before it keep it from
    // being called for a missing or hidden model or in another kind of world.
    if (!model || !IsVisible() || context.GetKind() != SCENEWORLD_TOOLS || Draw2D(context)) return;
    const bool canShowCollision = HasFlags(MODELINSTANCE_SHOWS_COLLISION) && !IsNonSolid();
    // This returns even if the collision can't be shown, so a model that shows nothing but
    // collision doesn't fall back to its meshes in a 3D view. In a 2D view it goes on and is drawn
    // like others.
    if (ShowsCollisionOnly() && !context.Is2DView()) {
        if (canShowCollision) DrawCollision(context, true, params.hitId);
        return;
    }
    // In the selection pass the collision shape takes the place of the meshes, so nothing more is
    // drawn. In other passes the meshes follow.
    if (canShowCollision && ShowsCollision() && !params.withoutCollision) {
        DrawCollision(context, false, params.hitId);
        if (context.IsSelectionPass()) return;
    }

    CSceneObject* object = CreateSceneObject(context, params);
    if (!object) return;
    // The container gets the context's transform and the instance's own separately, as the scene
    // object itself is created at the identity.
    auto container = std::make_unique<CModelInstanceSceneObjectContainer>(
        m_pDrawn, *object, context.GetTransform(), GetWorldTransform(), params.hitId);
    (params.hooks ? params.hooks : this)->PrepareSceneObject(context, *object);
    // Comes after PrepareSceneObject, so that the materials are chosen for the draws as the hook
    // has left them.
    ApplyMaterials(context, params, *object);
    // The pose has to be set before the next step, which moves the container away and leaves this
    // pointer null.
    if (IsAnimatable()) container->SetPose(*model, GetBoneTransforms(), GetFlexWeights());
    context.AddContainer(std::move(container));

    if (ShouldDrawSkeleton()) DrawSkeleton(context);
    if (ShouldDrawRaytraceData()) DrawTriangles(context);
    // Children get the parent's hit id and nothing else from `params`. Tint, hooks, overlay and
    // fade distances given for the parent don't reach them, and they use their own values.
    for (const auto& child : m_Children) child->Render(context, {.hitId = params.hitId});
}

// Collects the flags first, because creation takes them, and then fills in the fields and
// attributes of the new object. It returns null without a mesh system or when the creation fails,
// and Render then stops before the children.
CSceneObject* CBaseToolsModelInstance::CreateSceneObject(CToolRenderContext& context,
                                                         const ModelInstanceRenderParams& params) {
    if (!g_pMeshSystem) return nullptr;
    uint64_t flags = context.GetRenderFlags();
    // The selection pass leaves these out, so there the flags are those of the context and the
    // ones that follow.
    if (!context.IsSelectionPass()) {
        flags |= ALWAYS | GetRenderSelectionFlags(context);
        if (HasFlags(MODELINSTANCE_CASTS_SHADOWS)) flags |= CASTS_SHADOWS;
        if (!HasFlags(MODELINSTANCE_OF_GAME)) flags |= ONLY_IN_EDITOR;
        if (HasFlags(MODELINSTANCE_AFTER_OCCLUSION)) flags |= AFTER_OCCLUSION;
    }
    if (params.lightingOrigin) flags |= HAS_LIGHTING_ORIGIN;
    if (params.hasSceneFlag50) flags |= BIT_50;
    if (RenderToCubemaps()) flags |= IN_CUBEMAPS;
    if (RenderWithDynamic()) flags &= ~IS_STATIC;
    if (IsEmissiveLightingEnabled()) flags |= IS_EMISSIVE;
    if (DisableInLowQuality()) flags |= NOT_IN_LOW_QUALITY;
    // A mode in `params` wins over the instance's own. A number outside 0 to 3 leaves the flags as
    // they are. If both bans are set, mode 2 keeps NO_BAKED_SHADOWS and removes
    // NO_REALTIME_SHADOWS.
    if (const int mode = params.shadowMode.value_or(GetShadowMode()); mode >= 0 && mode < int(std::size(kShadowModes)))
        flags = (flags | kShadowModes[mode].set) & ~kShadowModes[mode].clear;
    if (context.Is2DView()) flags &= ~uint64_t(IN_VIEWS_OF_3D);

    CSceneObject* object =
        g_pMeshSystem->CreateModelObject(m_hModel, g_MatrixIdentity, flags, IsAnimatable(), context.GetSceneWorld());
    if (!object) return nullptr;
    object->layer = context.IsSelectionPass() ? GetToolLayerToken(TOOLLAYER_SELECTION_PASS) : CUtlStringToken();
    // A forced layer wins over the one for the selection pass as well.
    if (m_ForcedLayer != CUtlStringToken()) object->layer = m_ForcedLayer;
    object->groups = GetMeshGroupMask();
    object->lod = GetForcedLOD();
    object->tint = params.tint.value_or(GetAppliedModelState().GetRenderColor());
    // Editor models and 2D views keep the fade values that the object was created with.
    if (!IsEditorModel() && !context.Is2DView())
        SetFade(*object, params.fadeMin.value_or(GetFadeMinDistance()), params.fadeMax.value_or(GetFadeMaxDistance()));

    CRenderAttributes& attributes = *object->attributes;
    // What is set below goes to this object's attributes and not to the instance's, which outlast
    // a single drawing.
    attributes.SetParent(m_pAttributes);
    if (const Vector* origin = params.lightingOrigin ? &*params.lightingOrigin : nullptr)
        attributes.Set(RenderAttribute::LIGHTING_ORIGIN, Vector4D(origin->x, origin->y, origin->z, 1));
    if (params.lightGroup) attributes.Set(RenderAttribute::LIGHT_GROUP, int32_t(params.lightGroup));
    // A boost of 1 changes nothing, so the attribute is left out.
    if (const float boost = GetEmissiveLightingBoost(); IsEmissiveLightingEnabled() && boost != 1)
        attributes.Set(CUtlStringToken("emissiveLightingBoost"), AllOf(boost));
    // A color from `params` comes before that of the tag. Channels go from bytes to 0 to 1, so 255
    // becomes 1.0, and the fourth component is 0 whatever the color's alpha is.
    if (const std::optional<Color> color = params.overlay ? params.overlay : GetTagVisualizationColor(context))
        attributes.Set(RenderAttribute::OVERLAY_COLOR,
                       Vector4D(color->r / 255.0f, color->g / 255.0f, color->b / 255.0f, 0));
    return object;
}

// The hook has the first say. The material group is asked when the hook returns the material
// unchanged, and if the group has no replacement, the draw keeps what it had. The model must
// exist, which Render has checked.
void CBaseToolsModelInstance::ApplyMaterials(CToolRenderContext& context, const ModelInstanceRenderParams& params,
                                             CSceneObject& object) {
    const IModelInstanceRenderContext& hooks = params.hooks ? *params.hooks : *this;
    const CModel& model = *GetModelData();
    const CUtlString name = params.materialGroup.value_or(GetAppliedModelState().GetMaterialGroup());
    const int group = model.FindMaterialGroupIndex(CUtlStringToken(name));
    for (SceneObjectDraw_t& draw : object.draws) {
        const CResourceHandle material = hooks.RemapMaterial(context, draw.material);
        const CResourceHandle ofGroup =
            material == draw.material ? model.GetMaterialGroupMaterial(group, material.Get()) : CResourceHandle();
        draw.material = ofGroup ? ofGroup : material;
    }
}

// Where the bones of the bodies are; none when the model is in its bind pose.
static std::vector<matrix3x4_t> GetBodyPlaces(const CModel& model, const KPhysXAggregateData_t& shapes,
                                              std::span<const CTransform> pose) {
    // The result has one matrix per name in `m_boneNames`, in that order, or is empty without a
    // pose. Bones that the model lacks take their bind pose, or a default matrix, so that the
    // later indexes still fit.
    std::vector<matrix3x4_t> places;
    const std::vector<matrix3x4_t> bones = GetBoneMatrices(pose);
    for (int i = 0; !bones.empty() && i < shapes.m_boneNames.Count(); ++i) {
        const int bone = model.FindBoneIndex(shapes.m_boneNames[i]);
        const bool isKnown = bone >= 0 && size_t(bone) < bones.size();
        places.push_back(isKnown                             ? bones[size_t(bone)]
                         : shapes.m_bindPose.IsValidIndex(i) ? shapes.m_bindPose[i]
                                                             : matrix3x4_t());
    }
    return places;
}

// Builds a preview mesh of the physics shapes, in the current pose if the model is animatable, and
// draws it once for each collision mode. A model drawn alone must be a static prop, or nothing
// appears.
void CBaseToolsModelInstance::DrawCollision(CToolRenderContext& context, bool isAlone, uint32_t hitId) {
    const KPhysXAggregateData_t* shapes = GetResourceData(GetModelData()->m_hPhysicsData);
    if (!g_pPhysics || !shapes || (isAlone && !IsStaticProp())) return;
    const std::vector<matrix3x4_t> bodies =
        IsAnimatable() ? GetBodyPlaces(*GetModelData(), *shapes, GetBoneTransforms()) : std::vector<matrix3x4_t>();
    CollisionPreviewMesh_t mesh;
    // Leaves before the color is changed, so there is nothing to restore on this path.
    if (!g_pPhysics->BuildCollisionPreviewMesh(*shapes, isAlone, bodies, &mesh)) return;
    AABB_t bounds;
    // Without corners the bounds stay invalid, and the model's own are used below.
    for (const Vector& corner : mesh.corners) bounds.AddPoint(corner);
    const ToolTransformScope place(context, GetWorldTransform());
    const Color previous = context.GetColor();
    context.SetColor(IsStaticProp() ? Color(0x80, 0xC0, 0xFF, 0x80) : Color(0x80, 0xE0, 0xC8, 0x80));
    bool needsHits = isAlone || context.IsSelectionPass(); // else the model itself is there to be hit
    for (const ToolRenderMode_t mode : context.GetCollisionModes(isAlone)) {
        const ToolModeScope scope(context, mode);
        CMeshSceneObjectContainer* drawn =
            CMeshSceneObjectContainer::Draw(context,
                                            {.draw = {.layout = mesh.layout,
                                                      .vertices = mesh.vertices,
                                                      .indices = mesh.indices,
                                                      .count = mesh.indexCount,
                                                      .material = {}},
                                             .bounds = bounds.IsValid() ? bounds : m_Bounds,
                                             .flags = GetRenderSelectionFlags(context)});
        // The first mode that yields a container gets the hit test. `drawn` is checked first, so a
        // mode that draws nothing doesn't use up the turn. As this happens once, the corners can
        // be moved instead of copied.
        if (!drawn || !std::exchange(needsHits, false)) continue;
        // The closure holds `m_pDrawn` and its own corners rather than `this`, because it is
        // called after this method has ended.
        drawn->SetHitTest([instance = m_pDrawn, corners = std::move(mesh.corners), hitId](CHitTestQuery& query) {
            HitTestDrawn(*instance, query, hitId, [&](CHitTestQuery& own, void* owner) {
                own.HitTestTriangles(corners, owner);
            });
        });
    }
    context.SetColor(previous);
}

void CBaseToolsModelInstance::DrawSkeleton(CToolRenderContext& context) {
    constexpr Color kBone(0xC8, 0xC8, 0x00, 0x80), kBoneEnd(0x64, 0x64, 0x00, 0x80), kJoint(0xFF, 0xFF, 0x00, 0x80);
    // The pose is in the model's space, and this scope places the points and cones in the world.
    const ToolTransformScope place(context, GetWorldTransform());
    const ToolModeScope mode(context, TOOLMODE_TRANSLUCENT_ON_TOP);
    const std::span<const CTransform> pose = GetBoneTransforms();
    for (size_t i = 0; i < pose.size(); ++i) {
        const int parent = GetModelData()->GetBoneParent(int(i));
        const Vector to = pose[i].position;
        context.DrawSimplePoint(to, kJoint);
        // A root has no bone to come from, so it is just a point.
        if (parent < 0) continue;
        const Vector from = pose[size_t(parent)].position;
        // Joints 0.02 or less apart get no cone, since one between equal points would have no
        // direction.
        if ((to - from).Length() > 0.02f) context.DrawSolidCone(from, to, 1.5f, 6, kBone, kBoneEnd);
    }
}

// Moves the vertices on the CPU: bone matrices once, skin matrices for each mesh, then a blended
// matrix for each corner. A vertex that several triangles share is computed again for each of
// them.
void CBaseToolsModelInstance::DrawTriangles(CToolRenderContext& context) {
    const ToolTransformScope place(context, GetWorldTransform());
    const ToolModeScope mode(context, TOOLMODE_SHADED);
    const std::vector<matrix3x4_t> bones = GetBoneMatrices(GetBoneTransforms());
    for (int mesh = 0; mesh < GetModelData()->m_Meshes.Count(); ++mesh) {
        const std::vector<matrix3x4_t> skin = GetSkinMatrices(*GetModelData(), mesh, bones);
        for (const MeshGeometry_t& part : g_pMeshSystem->GetGeometry(m_hModel, mesh)) {
            const auto getPlace = [&](size_t vertex) {
                return GetVertexMatrix(part.vertices[vertex], skin).TransformVector(part.vertices[vertex].position);
            };
            ForEachTriangle(part, [&](size_t a, size_t b, size_t c) {
                context.DrawTriangle(getPlace(a), getPlace(b), getPlace(c), context.GetColor());
            });
        }
    }
}

// --- Picking --------------------------------------------------------------------------------------------

void CBaseToolsModelInstance::HitTest(CHitTestQuery& query, void* owner, const matrix3x4_t& parent) {
    matrix3x4_t toWorld;
    ConcatTransforms(parent, GetWorldTransform(), toWorld);
    HitTestMeshes(query, owner, toWorld);
    // Children get `parent` and not `toWorld`. Each combines it with its own world transform, just
    // as was done here.
    for (const auto& child : m_Children) child->HitTest(query, owner, parent);
}

void CBaseToolsModelInstance::HitTestMeshes(CHitTestQuery& query, void* owner, const matrix3x4_t& toWorld) {
    matrix3x4_t toModel;
    // A transform that can't be inverted, such as one with a scale of 0, gives no hits.
    if (!GetModelData() || !MatrixInverseGeneral(toWorld, toModel)) return;
    // The rays are tested in a query of their own. Transforming the caller's query would also move
    // hits that it already holds from other models.
    CHitTestQuery inModel(query.GetRays(), query.GetFlags());
    inModel.Transform(toModel);
    // A posed model is tested with its current bones, while the others share the bind pose
    // triangles in `m_pRayTracing`. The clamp turns a forced level of -1 into 0 and one of 9 into
    // 7.
    if (IsAnimatable())
        HitTestPosedModel(
            m_hModel, GetMeshGroupMask(), std::clamp(GetForcedLOD(), 0, 7), GetBoneTransforms(), inModel, owner);
    else
        m_pRayTracing->HitTest(inModel, owner);
    // Brings the hits back to the caller's space before they are added to its query.
    inModel.Transform(toWorld);
    for (const HitTestResult_t& hit : inModel.GetResults()) query.AddHit(hit);
}
