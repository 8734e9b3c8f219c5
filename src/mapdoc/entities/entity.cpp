// What entities look like, and how they follow their keys.

#include "mapdoc/entities/entity.h"

#include "iface/globals.h"
#include "iface/toolservice.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/entitymodels/sequencelist.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/properties.h"
#include "mapdoc/rayflags.h"
#include "mapdoc/transformoperation.h"
#include "mapdoc/worldraytrace.h"
#include "morv0/parse.h"

CLASS(CMapEntity, CMapGameDataNode, .label = "Entity")

static bool HasChildMesh(const CMapNode& node, bool onlyVisible) {
    // The walk goes over all children, so the results are joined with "or" instead of stopping at
    // the first mesh.
    bool found = false;
    node.ForEachChildNode(
        [&](CMapNode& child) { found |= child.GetMeshNode() && (child.IsVisible() || !onlyVisible); });
    return found;
}

// The class decides if it is known. Without one, an entity that has a mesh among its children
// doesn't count as a point, even if that mesh is hidden.
bool CMapEntity::IsPointEntity() const { return GetGameClass() ? !IsOfMeshes() : !HasChildMesh(*this, false); }

bool CMapEntity::UsesHalfGridSnap() const {
    const CFGDClass* gameClass = GetGameClass();
    return gameClass && gameClass->m_bHalfGridSnap;
}

bool CMapEntity::IsShownByDocument(const CMapDoc& document) const {
    return !document.IsDisplayed(CMapDoc::HIDE_POINT_ENTITIES) || !IsPointEntity();
}

// --- Keys -----------------------------------------------------------------------------------------------

void CMapEntity::TellDescription() const {
    const CMapDoc* document = GetMapDoc();
    // While a map loads, keys arrive one by one and listeners aren't called for each.
    if (document && !document->IsLoading()) document->FireEvent(kMapNodeDescriptionChanged, this);
}

void CMapEntity::SetGameClassName(const char* name, bool fixKeys) {
    CMapGameDataNode::SetGameClassName(name, fixKeys);
    if (IsOfMeshes()) CMapNode::SetScales({1, 1, 1}); // meshes have their own size
    // Only a node in a document has a world to take the number from, hence the check before the
    // dereference.
    if (GetMapDoc()) TakeNodeID(*GetOwningWorld());
}

// Goes by the declared type of the key, not its name: a model resource, a unit or item class, or a
// choice of data or subclass. An unknown class or key gives FGD_NONE and so false, and variable is
// used only where the type proves it isn't null.
bool CMapEntity::SaysWhatItIs(const char* key) const {
    const CFGDVariable* variable = GetGameClass() ? GetGameClass()->FindVariable(key) : nullptr;
    const FGDType type = variable ? variable->m_Type.type : FGD_NONE;
    const bool isResource = type == FGD_RESOURCE || type == FGD_RESOURCE_NAME;
    return (isResource && variable->m_Type.parameter == "kmdl") || type == FGD_GAMEUNITCLASS ||
           type == FGD_GAMEITEMCLASS || type == FGD_KDATA_CHOICE || type == FGD_SUBCLASS_CHOICE;
}

void CMapEntity::OnEdited(const MapNodeEdit_t& edit) {
    CMapGameDataNode::OnEdited(edit);
    // An edit can have both parts: the entity takes its number in the new world, then the path it
    // has left is closed up in the old one.
    if (edit.hasJoined) TakeNodeID(*GetOwningWorld());
    if (edit.leftWorld) CloseGapInPath(*edit.leftWorld);
    // Edits that aren't about a key leave the model's stored data alone.
    CModelHelper* model = edit.key ? FindHelper<CModelHelper>() : nullptr;
    if (!model) return;
    // Vertex data belongs to the model it was made for and wouldn't fit another.
    if (SaysWhatItIs(edit.key) || !K_stricmp_fast(edit.key, "model")) model->DropOldVertexData();
    if (!K_stricmp_fast(edit.key, "bakelighting") && !model->UsesBakedLight()) model->DropBakedLight();
}

void CMapEntity::OnKeyValueChanged(const char* key, const char* value) {
    CMapGameDataNode::OnKeyValueChanged(key, value);
    const auto isKey = [key](const char* name) { return !K_stricmp_fast(key, name); };
    const bool saysWhatItIs = SaysWhatItIs(key);
    // Helpers come from the class and these keys, so they are built anew before anyone is told of
    // the change.
    if (saysWhatItIs) RebuildHelpers();
    if (saysWhatItIs || isKey("targetname") || isKey("classname")) TellDescription();
    if (isKey("rendercolor") || isKey("renderamt") || isKey("solid") || isKey("targetname") || isKey("lightingorigin"))
        InvalidateRenderables();
    if (CMapDoc* document = isKey("visoccluder") ? GetMapDoc() : nullptr) document->QueueVisibilityRefresh(this);
}

// Older maps had an entity's place among its keys.
void CMapEntity::PostLoadFromFile() {
    CMapGameDataNode::PostLoadFromFile();
    // A missing key leaves the member as it was loaded. One that is found is removed after use, so
    // the place is kept only in the members from then on.
    const auto take = [this](const char* key, auto&& set) {
        if (!GetKeyValue(key)) return;
        set(GetKeyValueVector(key));
        RemoveKey(key);
    };
    // Written straight to the member, since SetOrigin would also move the children, which are not
    // meant to move here.
    take("origin", [this](const Vector& v) { m_vecOrigin = v; });
    take("angles", [this](const Vector& v) { m_angAngles = {v.x, v.y, v.z}; });
    take("scales", [this](const Vector& v) { m_vecScales = v; });
    // Has to follow the scales, because for entities made of meshes SetGameClassName sets them
    // back to 1. The name is copied first, as the pointer leads to the very value that is being
    // set.
    if (*GetGameClassName()) SetGameClassName(CUtlString(GetGameClassName()).c_str(), true);
}

Color CMapEntity::GetRenderColor() const {
    // Opaque white unless the keys say otherwise. "rendercolor" counts only with all three
    // channels, so "255 128" stays white, while "renderamt" sets the alpha independently.
    Color color{255, 255, 255, 255};
    int channels[3], alpha[1];
    if (const char* text = GetKeyValue("rendercolor"); text && ScanInts(text, channels) == 3)
        color = {uint8_t(channels[0]), uint8_t(channels[1]), uint8_t(channels[2]), 255};
    if (const char* text = GetKeyValue("renderamt"); text && ScanInts(text, alpha) == 1) color.a = uint8_t(alpha[0]);
    return color;
}

Color CMapEntity::GetEntityColor() const {
    const EditorColorSet_t& colors = GetEditorOptions().m_Colors;
    // Selection wins over the class's own color, and the general entity color is the last resort.
    if (IsSelected()) return colors.Selection;
    return GetGameClass() ? GetGameClass()->m_Color.value_or(colors.Entity) : colors.Entity;
}

// A class with the tag always counts. A prop_static does so only if its key is set to something
// other than 0.
bool CMapEntity::IsVisOccluder() const {
    const CFGDClass* gameClass = GetGameClass();
    return gameClass &&
           (gameClass->HasTag("VisPreview") || (gameClass->m_Name == "prop_static" && GetKeyValueInt("visoccluder")));
}

// A prop_static named crate with the model models/props/box.kmdl reads "Entity: prop_static
// <crate> (box)". Other classes don't show their model.
CUtlString CMapEntity::GetDisplayName() const {
    const std::string_view gameClass = GetGameClassName();
    std::string text = "Entity: " + std::string(gameClass.empty() ? "Unknown" : gameClass);
    if (*GetTargetName()) text += " <" + std::string(GetTargetName()) + ">";
    if (const char* model = gameClass == "prop_static" ? GetKeyValue("model") : nullptr; model && *model)
        text += " (" + std::string(StripExtension(K_UnqualifiedFileName(model))) + ")";
    return text;
}

bool CMapEntity::IsEquivalentTo(const CMapNode& other) const {
    const auto* entity = ElementCast<CMapEntity>(const_cast<CMapNode*>(&other));
    if (!entity || K_stricmp_fast(entity->GetGameClassName(), GetGameClassName()) != 0) return false;
    const char *model = GetKeyValue("model"), *otherModel = entity->GetKeyValue("model");
    // Without a model key here the class alone decides. With one, the other entity must have the
    // same model, regardless of case.
    return !model || (otherModel && !K_stricmp_fast(model, otherModel));
}

CUtlString CMapEntity::GetLightingOriginName() const {
    const char* name = GetKeyValue("lightingorigin");
    return name ? name : "";
}

CUtlStringToken CMapEntity::GetLightGroupToken() const {
    const char* group = GetKeyValue("lightgroup");
    // A missing key, an empty one and "default" all give the empty token, so they count as the
    // same group.
    return group && *group && K_stricmp_fast(group, "default") != 0 ? CUtlStringToken(group) : CUtlStringToken();
}

MapBuildInfo_t CMapEntity::GetBuildInfo() const {
    MapBuildInfo_t info = CMapGameDataNode::GetBuildInfo();
    // Hidden meshes don't count for the build, unlike in IsPointEntity. Without a visible one the
    // answer of the base class stands.
    if (!HasChildMesh(*this, true)) return info;
    const bool isDrawnAsWorld =
        GetGameClass() && GetGameClass()->m_Metadata.GetMemberBool("render_as_world_but_physics_as_entity", false);
    info.entityMeshes = isDrawnAsWorld ? MapEntityMeshes::DrawnAsWorld : MapEntityMeshes::PartsOfEntity;
    return info;
}

// --- What is seen of it ---------------------------------------------------------------------------------

void CMapEntity::CreateHelpers() {
    const CMapDoc* document = GetMapDoc();
    if (!document || !GetGameClass()) return;
    // MAPDOC_NOT_INTERACTIVE is asked first, so a document that has both flags gets the helpers
    // for building.
    const MapHelperLevel level = document->HasFlag(MAPDOC_NOT_INTERACTIVE) ? MapHelperLevel::ForBuilding
                                 : document->HasFlag(MAPDOC_PREVIEW)       ? MapHelperLevel::ForViewing
                                                                           : MapHelperLevel::ForEditing;
    for (const CFGDClassHelper& description : GetGameClass()->m_Helpers)
        AttachHelper(CreateMapHelper(description, *this, level));
    // Light is baked for models that stand still. Of a file, or of the class before, there may be some.
    auto* model = FindHelper<CModelHelper>();
    // A static model keeps its baked light, and without a model there is nothing to drop.
    if (!model || model->HasFlag(MAPMODEL_STATIC)) return;
    std::optional<CDisableUndo> disableUndo;
    // Within an open step the loss is recorded and can be undone. Outside of one, undo stays
    // disabled until the function returns, so that no step comes from it.
    if (!g_pDataModel->GetOpenStep()) disableUndo.emplace();
    model->DropBakedLight();
}

void CMapEntity::OnFrameUpdate() {
    for (const auto& helper : GetHelpers())
        if (const auto* model = dynamic_cast<const CModelHelper*>(helper.get()); model && model->GetInstance())
            model->GetInstance()->UpdateCloth();
}

// The box is relative to the origin. Bounds from the class come first; next, entities with meshes
// or with helpers that have a size need no box; whatever is left gets a cube, so that it can be
// seen and clicked.
std::optional<AABB_t> CMapEntity::GetOwnBox() const {
    AABB_t box;
    if (GetGameClass() && GetGameClass()->m_Bounds) {
        box.Init(GetGameClass()->m_Bounds->mins, GetGameClass()->m_Bounds->maxs);
        return box;
    }
    if (!IsPointEntity() || HasChildMesh(*this, false)) return {};
    AABB_t full, world, content;
    // Only the third box matters here. The others are there because AddBounds wants them.
    for (const auto& helper : GetHelpers()) helper->AddBounds(full, world, box, content);
    if (box.IsValid()) return {};
    // Sixteen units on each side, centered on the origin.
    box.Init({-8, -8, -8}, {8, 8, 8});
    return box;
}

void CMapEntity::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    const std::optional<AABB_t> box = GetOwnBox();
    if (!box) return;
    local.AddBox(*box);
    // With the origin at (100, 0, 0), the cube of 8 units each way spans 92 to 108 in x.
    world.AddBox(GetOrigin() + box->m_vMinBounds, GetOrigin() + box->m_vMaxBounds); // it doesn't turn
}

void CMapEntity::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    matrix3x4_t toQuery = transform; // it doesn't turn
    // Keeps the turn that comes with the given transform and replaces only the position, by that
    // of the entity's origin. The entity's own angles stay out, as they do in Render, so the click
    // meets what is drawn.
    toQuery.SetColumn(3, transform.TransformVector(GetOrigin()));
    if (const std::optional<AABB_t> box = GetOwnBox()) HitTestBox(query, *box, this, toQuery);
}

void CMapEntity::Render(CToolRenderContext& context) {
    if (const std::optional<AABB_t> box = GetOwnBox()) {
        matrix3x4_t place; // it doesn't turn
        place.SetColumn(3, GetOrigin());
        const ToolTransformScope scope(context, place);
        DrawNodeBox(context, *this, *box, GetEntityColor());
    }
    // Names and the line for the direction are drawn in 2D views only.
    if (!context.Is2DView()) return;
    if (IsSelected()) {
        const ToolModeScope wire(context, TOOLMODE_WIRE);
        // The box doesn't show the angles, so this line of 24 units does: it points along the
        // entity's own x axis.
        const Vector forward = GetTransformMatrix().RotateVector({1, 0, 0});
        context.DrawLine(GetOrigin(), GetOrigin() + forward * 24, {255, 255, 0, 255});
    }
    if (!GetEditorOptions().m_View2D.m_bShowEntityNames) return;
    // An entity without a name would leave a space in front of its class, which is trimmed. With
    // neither, the text is empty and isn't drawn.
    const std::string text = TrimText(std::string(GetTargetName()) + " " + GetGameClassName());
    context.SetLayer(TOOLLAYER_OVERLAY_0 + 1);
    if (!text.empty()) context.DrawText(text.c_str(), GetOrigin(), {0, 12}, GetEntityColor());
    // Later drawing with this context expects the normal layer again.
    context.SetLayer(0);
}

// What rays may leave out.
static uint32_t GetRayTraceFlags(const CMapEntity& entity) {
    uint32_t flags = MAPRAY_MODEL;
    if (!entity.IsVisible()) flags |= MAPRAY_HIDDEN;
    // The keys below mean something only with a class, so without one just the first two flags can
    // be set.
    if (!entity.GetGameClass()) return flags;
    // A prop_static counts as part of the world, and only there does "detailgeometry" matter.
    if (K_stricmp_fast(entity.GetGameClassName(), "prop_static") != 0)
        flags |= MAPRAY_OF_ENTITY;
    else if (entity.GetKeyValueInt("detailgeometry") != 0)
        flags |= MAPRAY_DETAIL;
    // 1 leaves the entity out of all shadows, 2 only out of baked ones; other values set neither
    // flag.
    const int shadows = entity.GetKeyValueInt("disableshadows");
    if (shadows == 1) flags |= MAPRAY_NO_SHADOWS;
    if (shadows == 2) flags |= MAPRAY_NO_BAKED_SHADOWS;
    if (entity.GetKeyValueInt("disableinlowquality") != 0) flags |= MAPRAY_NOT_IN_LOW_QUALITY;
    if (entity.GetKeyValueInt("bakelightdoublesided") != 0) flags |= MAPRAY_BAKED_ON_BOTH_SIDES;
    return flags;
}

RayTracingEnvironment* CMapEntity::UpdateRayTraceGeometry(const CMapInstancePath& view) {
    const auto* helper = FindHelper<CModelHelper>();
    // Models that only the editor shows give no geometry for rays.
    IMapModelInstance* model = helper && !helper->IsEditorModel() ? helper->GetInstance() : nullptr;
    // The path of instances is part of the name, so the same entity seen through two instances
    // gets two names.
    RayTracingEnvironment* environment =
        model ? model->GetRayTraceGeometry(FormatNodeIDPath(view, *this).c_str()) : nullptr;
    // Set at each call, because a key such as "disableshadows" changes the flags while the shape
    // stays the same.
    if (environment) environment->m_nFlags = GetRayTraceFlags(*this);
    return environment;
}

// --- Transform ------------------------------------------------------------------------------------------

template <class Move> void CMapEntity::MoveWithChildren(const Move& move) {
    // The old place has to be read before the move, as the children follow by the difference
    // between old and new.
    const Vector oldOrigin = GetOrigin();
    const QAngle oldAngles = GetAngles();
    move();
    TransformChildrenByDelta(oldOrigin, oldAngles);
}
void CMapEntity::SetOrigin(const Vector& origin) {
    // Calls the base version inside: the override would move the children a second time.
    MoveWithChildren([&] { CMapNode::SetOrigin(origin); });
}
void CMapEntity::SetAngles(const QAngle& angles) {
    MoveWithChildren([&] { CMapNode::SetAngles(angles); });
}
void CMapEntity::SetOriginAndAngles(const Vector& origin, const QAngle& angles) {
    // Both changes count as one move, so the children are transformed once.
    MoveWithChildren([&] {
        CMapNode::SetOrigin(origin);
        CMapNode::SetAngles(angles);
    });
}

void CMapEntity::SetScales(const Vector& scales) {
    if (!IsOfMeshes()) return CMapNode::SetScales(scales);
    matrix3x4_t scale;
    SetScaleMatrix(scales.x, scales.y, scales.z, scale);
    // Scales about the entity's origin and along its axes: with (2, 1, 1) the meshes get twice as
    // long in its own x direction, however it is turned.
    const KMatrix matrix = KMatrixFrom3x4(TransformInFrame(scale, GetTransformMatrix()));
    ForEachChildNode([&](CMapNode& child) {
        child.DoTransform(matrix);
        child.OnNodeChanged(MAPNODE_TRANSFORMED);
    });
    // The size is now in the meshes. Keeping the factor as well would apply it again.
    CMapNode::SetScales({1, 1, 1});
}

void CMapEntity::DoTransform(const KMatrix& matrix, bool withChildren) {
    const matrix3x4_t affine = AffinePart(matrix);
    // Measured against the entity's present axes, so it must come before the angles change.
    const Vector factors = ComputeStretch(affine, GetTransformMatrix());
    // A pure turn gives factors that differ from 1 by rounding. The threshold keeps such errors
    // out of the scales.
    const bool isScaled = (factors - Vector(1, 1, 1)).Length() > 1e-4f;
    // The base version, since the children are left to the DoTransform call at the end and would
    // otherwise turn twice.
    CMapNode::SetAngles(GetTransformedAngles(matrix));
    if (isScaled && !IsOfMeshes())
        CMapNode::SetScales({GetScales().x * factors.x, GetScales().y * factors.y, GetScales().z * factors.z});
    TransformPositionKeys(affine);
    CMapNode::DoTransform(matrix, withChildren);
}

void CMapEntity::SetPivotPosition(const Vector& position) {
    // Moves only the origin, so the children stay where they are. A single child takes the same
    // pivot.
    CMapNode::SetOrigin(position);
    const CUtlVector<CMapNode*> children = GetChildNodes();
    if (children.Count() == 1) children[0]->SetPivotPosition(position);
}

void CMapEntity::BakeTransform() {
    // Brings the children along to the world's origin, where the entity then stands unturned. With
    // exactly one child, that one is baked too.
    SetOriginAndAngles({}, {});
    SetScales({1, 1, 1});
    const CUtlVector<CMapNode*> children = GetChildNodes();
    if (children.Count() == 1 && children[0]->CanBakeTransform()) children[0]->BakeTransform();
}

// --- What its model says --------------------------------------------------------------------------------

// Of all entities with the name that is the parent's.
static CUtlVector<ToolAttrStringChoice_t> GetParentAttachmentChoices(const CMapEntity& entity) {
    const char* parent = entity.GetKeyValue("parentname");
    const CMapWorld* world = parent && *parent ? entity.GetParentWorld() : nullptr;
    CUtlVector<ToolAttrStringChoice_t> choices;
    bool isFirst = true;
    for (const CMapGameDataNode* node : world ? world->FindEntitiesByName(parent) : CUtlVector<CMapGameDataNode*>()) {
        const CUtlVector<ToolAttrStringChoice_t> own = GetModelAttachmentChoices(*node);
        if (std::exchange(isFirst, false)) choices = own;
        // Keeps what all entities of that name have in common: from {a, b} and {b, c} only b is
        // left. One without attachments empties the list.
        std::erase_if(choices, [&](const ToolAttrStringChoice_t& choice) {
            return std::ranges::count(own, choice.text, &ToolAttrStringChoice_t::text) == 0;
        });
    }
    // Added after the loop, which would have erased it. The empty text sorts first, so "none"
    // leads the list.
    choices.insert(choices.begin(), ToolAttrStringChoice_t());
    std::ranges::stable_sort(choices, [](const ToolAttrStringChoice_t& a, const ToolAttrStringChoice_t& b) {
        return K_stricmp_fast(a.text, b.text) < 0;
    });
    return choices;
}

// Of the characters that another key names, or of all.
static CUtlVector<ToolAttrStringChoice_t> GetNPCAbilityChoices(const CMapEntity& entity) {
    const char* name = entity.GetKeyValue("m_iszNPC");
    const CMapWorld* world = name && *name ? entity.GetParentWorld() : nullptr;
    const CUtlVector<CMapGameDataNode*> found =
        world ? world->FindEntitiesByName(name) : CUtlVector<CMapGameDataNode*>();
    CUtlVector<CUtlString> abilities;
    // The empty name asks for the abilities of all characters. This happens also when the key
    // names nobody.
    if (g_pToolService && found.empty()) g_pToolService->GetNPCAbilities("", abilities);
    for (const CMapGameDataNode* npc : found) {
        // Entities that were found but aren't characters add nothing, and the list isn't widened
        // to all because of them.
        if (!g_pToolService || !npc->GetGameClass() || npc->GetGameClass()->m_nType != FGDCLASS_NPC) continue;
        // The subclass is more exact than the class, which serves only where the key is missing or
        // empty.
        const char* subclass = npc->GetKeyValue("subclass_name");
        g_pToolService->GetNPCAbilities(subclass && *subclass ? subclass : npc->GetGameClassName(), abilities);
    }
    CUtlVector<ToolAttrStringChoice_t> choices;
    for (const CUtlString& ability : abilities) choices.push_back({ability, ability, {}});
    return choices;
}

bool CMapEntity::GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) {
    const CFGDVariable* variable = GetGameClass() ? GetGameClass()->FindVariable(name) : nullptr;
    // A key the class doesn't know takes the default branch, so variable isn't null where it is
    // dereferenced.
    switch (variable ? variable->m_Type.Innermost() : FGD_NONE) {
    case FGD_ANIMGRAPH: return choices = GetAnimGraphChoices(*this), true;
    case FGD_ANIMGRAPH_ENUM: return choices = GetAnimGraphParameterChoices(*this, name), true;
    case FGD_PARENT_ATTACHMENT: return choices = GetParentAttachmentChoices(*this), true;
    case FGD_NPC_ABILITY_NAME: return choices = GetNPCAbilityChoices(*this), true;
    case FGD_MATERIALGROUP: return choices = GetMaterialGroupChoices(*this, *variable), true;
    case FGD_SEQUENCE: return choices = GetSequenceChoices(*this), true;
    default: return CMapGameDataNode::GetPropertyChoices(name, choices);
    }
}

// The editors of some keys show what the model has.
bool CMapEntity::GetPropertyInfo(const char* name, MapPropertyInfo_t& info) {
    if (!CMapGameDataNode::GetPropertyInfo(name, info)) return false;
    const FGDType type = info.type.Innermost();
    const auto* helper = FindHelper<CModelHelper>();
    // For these types the hint is the name of the model, by which the editor can look up the
    // choices. Without a loaded model the hint of the base class stays.
    if (helper && helper->GetInstance() &&
        (type == FGD_BODYGROUPCHOICES || type == FGD_MODELSTATECHOICES || type == FGD_LOD_LEVEL))
        info.editorHint = helper->GetInstance()->GetModelName();
    return true;
}

// Both EvaluateEnableFunction and EnableFunctionUses read this table, so a new condition is added
// in one place.
static constexpr struct {
    const char* name;
    bool negated, usesGraph;
} kEnableFunctions[] = {{"ModelHasAnimgraph", false, false},
                        {"NotModelHasAnimgraph", true, false},
                        {"UsingAnimgraph", false, true},
                        {"NotUsingAnimGraph", true, true}};

bool CMapEntity::EvaluateEnableFunction(const char* function) {
    for (const auto& condition : kEnableFunctions) {
        if (K_stricmp_fast(condition.name, function) != 0) continue;
        const auto* helper = FindHelper<CModelHelper>();
        const IMapModelInstance* model = helper ? helper->GetInstance() : nullptr;
        // Without a model this is false, so "ModelHasAnimgraph" gives false and
        // "NotModelHasAnimgraph" true. The conditions that use the graph also need the key
        // "use_animgraph" to be set.
        const bool holds = model && model->HasAnimGraph() && (!condition.usesGraph || GetKeyValueBool("use_animgraph"));
        return holds != condition.negated;
    }
    // A function that isn't in the table counts as not fulfilled.
    return false;
}

// Says which keys can change the result of EvaluateEnableFunction. If that one starts to read
// another key, it has to be named here too, or the result is taken for unchanged when the key is
// edited.
bool CMapEntity::EnableFunctionUses(const char* function, const char* key) {
    return std::ranges::any_of(kEnableFunctions, [&](const auto& condition) {
        return !K_stricmp_fast(condition.name, function) &&
               (!K_stricmp_fast(key, "model") || (condition.usesGraph && !K_stricmp_fast(key, "use_animgraph")));
    });
}
