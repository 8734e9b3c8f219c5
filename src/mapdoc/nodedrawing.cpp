/*
 * Answers what nodes ask while they are drawn: their colours, the flags of their scene objects,
 * where their light comes from, and how a hit finds them again. When the context has a
 * MapRenderInstance_t, the node is seen in one of possibly several ways, and the state worked out
 * there for the path of instances counts as well; otherwise the node's own state decides. Asking
 * for line colours or state flags is noted in that object, since the drawing then depends on them.
 * What must be found later is kept as handles, because nodes may go before what was drawn.
 */
#include "mapdoc/nodedrawing.h"

#include "mapdoc/editoroptions.h"
#include "mapdoc/mapworld.h"
#include "morv0/random.h"

static CMapNode* FindNode(uint64_t handle) {
    DmElementHandle_t element;
    element.value = decltype(element.value)(handle);
    return g_pDataModel->GetElement<CMapNode>(element);
}

ToolHitOwner_t GetHitOwner(const CMapNode& node) {
    // The void* is made from a CMapNode*, so whoever gets it has to cast it back to that type and
    // no other.
    return {.handle = uint64_t(node.GetHandle().value),
            .find = [](uint64_t handle) -> void* { return FindNode(handle); }};
}

// The state is computed from the member path, not from the argument, so path has to stay declared
// before state.
MapRenderInstance_t::MapRenderInstance_t(const CMapNode& node, const CMapInstancePath& itsPath,
                                         const CMapInstancePath& activePath)
    : path(itsPath), state(ComputeInstancePathState(path, node, activePath)) {
    transform = state.m_PathTransform;
    tint = state.m_TintColor;
    // An instance that draws itself isn't seen through itself. When it is the only one in the
    // path, the list stays empty and IsDirect is true.
    for (const CMapInstance* instance : path)
        if (instance != &node) m_Instances.push_back(instance->GetHandle());
    // Seen through instances, everything counts as edited while none is open; once one is, only
    // what is inside it does.
    isEdited = m_Instances.empty() ? node.IsInActiveEditScope() : activePath.empty() || state.m_bInsideActivePath;
}

bool MapRenderInstance_t::GetHitPath(std::vector<void*>& instances) const {
    for (const DmElementHandle_t handle : m_Instances) {
        auto* instance = g_pDataModel->GetElement<CMapInstance>(handle);
        // One missing instance makes the whole path useless. Those before it are already in the
        // vector, so it means nothing after false.
        if (!instance) return false;
        instances.push_back(instance);
    }
    return true;
}

static bool IsShownAsSelected(const CMapNode& node, const MapRenderInstance_t* instance) {
    return node.IsSelected() || (instance && instance->state.m_bAnyInstanceSelected);
}

Color GetSurfaceColor(const CMapNode& node, const CToolRenderContext& context) {
    const MapRenderInstance_t* instance = GetMapRenderInstance(context);
    // An instance is among those that tint what it shows.
    return instance && !node.IsInstance() ? MultiplyColors(instance->tint, node.GetRenderColor())
                                          : node.GetRenderColor();
}

Color GetLineColor(const CMapNode& node, const CToolRenderContext& context) {
    const MapRenderInstance_t* instance = GetMapRenderInstance(context);
    // Noted before the first return, since lines that aren't in the selection colour now depend on
    // the selection too.
    if (instance) instance->usesLineColor = true;
    const bool isEdited = instance ? instance->isEdited : node.IsInActiveEditScope();
    if (IsShownAsSelected(node, instance))
        return isEdited ? GetEditorOptions().m_Colors.Selection : Color(192, 64, 45, 255);
    if (!isEdited) return {100, 100, 100, 255};
    if (instance && instance->state.m_DisplayColor) return *instance->state.m_DisplayColor;
    Color color{220, 220, 220, 255};
    for (const CMapNode* level = &node; level; level = level->GetParent())
        color = level->GetGroupColor().value_or(color); // the outermost wins
    return color;
}

// An empty name, a node outside any world and a name that no entity has all give nothing. Of
// several entities with the name, the first counts.
std::optional<Vector> FindLightingOrigin(const CMapNode& node) {
    const CUtlString name = node.GetLightingOriginName();
    const CMapWorld* world = name.IsEmpty() ? nullptr : node.GetParentWorld();
    if (!world) return {};
    const CUtlVector<CMapGameDataNode*> entities = world->FindEntitiesByName(name.Get());
    return entities.empty() ? std::nullopt : std::optional(entities[0]->GetOrigin());
}

std::optional<Vector> FindLightingOrigin(const CMapNode& node, const CToolRenderContext& context) {
    std::optional<Vector> origin = FindLightingOrigin(node);
    if (const MapRenderInstance_t* instance = GetMapRenderInstance(context); origin && instance)
        origin = instance->transform.TransformVector(*origin);
    return origin;
}

Color PickRandomGroupColor() {
    // Hues below 0 wrap round: -0.1 becomes 0.9, or 324 degrees. The range thus covers 270 to 360
    // and 0 to 162 degrees, and leaves out what lies between 162 and 270.
    float hue = RandomFloat(-0.25f, 0.45f);
    if (hue < 0) hue += 1;
    Vector rgb;
    HSVtoRGB({hue * 360, 0.6f, 0.75f}, rgb);
    return {uint8_t(rgb.x * 255), uint8_t(rgb.y * 255), uint8_t(rgb.z * 255), 255};
}

uint64_t GetStateFlags(const CMapNode& node, const CToolRenderContext& context) {
    const MapRenderInstance_t* instance = GetMapRenderInstance(context);
    if (instance) instance->usesStateFlags = true;
    const bool isEdited = instance ? instance->isEdited : node.IsInActiveEditScope();
    // The instances on the path are asked before the node, and a highlight before a selection, so
    // a highlighted instance wins over both.
    if (instance && instance->state.m_bAnyInstanceHighlighted) return SCENEOBJECT_SELECTED;
    if (instance && instance->state.m_bAnyInstanceSelected) return SCENEOBJECT_SELECTED_OUTSIDE;
    if (node.IsSelected()) return isEdited ? SCENEOBJECT_SELECTED : SCENEOBJECT_SELECTED_OUTSIDE;
    return isEdited ? uint64_t(SCENEOBJECT_EDITABLE) : 0;
}

void DrawNodeBox(CToolRenderContext& context, const CMapNode& node, const AABB_t& box, const Color& color) {
    const bool isSelected = IsShownAsSelected(node, GetMapRenderInstance(context));
    const Color selection = GetEditorOptions().m_Colors.Selection;
    const int mode = context.GetRenderMode();
    if (!CToolRenderContext::IsWireRenderMode(mode)) {
        ToolModeScope shaded(context, mode == TOOLMODE_FILL ? int(TOOLMODE_SHADED) : mode);
        context.DrawSolidBoxShaded(box.m_vMinBounds, box.m_vMaxBounds, isSelected ? selection : color);
        // A filled box is enough for picking, so edges follow only for a selected node that is
        // really drawn.
        if (!isSelected || mode == TOOLMODE_PICK_ONLY) return;
    }
    ToolModeScope wires(context, TOOLMODE_WIRE);
    context.SetColor(isSelected ? selection : color);
    context.DrawWireBox(box.m_vMinBounds, box.m_vMaxBounds);
}
