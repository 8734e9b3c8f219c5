/*
 * Draws lights in the colours of their shadow slots and keeps the assignment of those slots up to
 * date. Changes of nodes only mark it as outdated and restart a timer, and Update assigns again
 * after a rest. GetRegionsOfInterest hands out one region for each light of limited reach and
 * notes the lights in the same order, by which OnRegionTouched turns an index back into a light.
 * After a light was removed, Render draws nothing until the next assignment, since the old one
 * still points to its entity.
 */
#include "mapdoc/rendering/lightoverlaps.h"

#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/mapworld.h"
#include "toolrender/rendercontext.h"

// The assignment is bound to the world that the document has at this moment. When the document
// gets another, CMapDocRenderer replaces the whole object.
CLightOverlapRenderable::CLightOverlapRenderable(CMapDoc& document, CToolRenderWorld& world)
    : m_Document(document), m_pWorld(document.GetWorld()), m_Assignment(*m_pWorld) {
    m_Renderable.Register(this, &world);
    document.AddBoundsListener(this);
}

CLightOverlapRenderable::~CLightOverlapRenderable() { m_Document.RemoveBoundsListener(this); }

// --- Keeping up with the map ----------------------------------------------------------------------------

void CLightOverlapRenderable::OnNodesChanged() {
    m_bMayBeOutdated = true;
    m_flRest = 0;
    m_Renderable.Invalidate();
}

void CLightOverlapRenderable::OnNodeRemoved(const CMapNode* node) {
    // A light is lost with its own entity or with a node on the path that leads to it. An earlier
    // loss stays noted until Update has assigned again.
    m_bHasLostLights |= std::ranges::any_of(m_Assignment.GetLights(), [&](const ShadowLight_t& light) {
        return light.light.entity == node || std::ranges::count(light.light.path, node) > 0;
    });
    OnNodesChanged();
}

void CLightOverlapRenderable::Update(float seconds) {
    constexpr float kRest = 0.5f;
    m_flRest += seconds;
    // The mark is taken only after the rest, because || stops before the exchange until then. With
    // frames of 0.25 s the second one reaches 0.5, which isn't more than kRest, so the third
    // assigns.
    if (m_flRest <= kRest || !std::exchange(m_bMayBeOutdated, false)) return;
    if (m_Assignment.Update()) m_Renderable.Invalidate();
    m_bHasLostLights = false;
}

void CLightOverlapRenderable::GetRegionsOfInterest(std::vector<AABB_t>& regions) {
    constexpr float kLargest = 16384; // lights that reach farther would change with everything
    m_WatchedLights.clear();
    for (const ShadowLight_t& light : m_Assignment.GetLights()) {
        // A radius of 8192 is the first that is left out, as its double is 16384.
        if (light.isDirectional || light.sphereRadius * 2 >= kLargest) continue;
        const Vector reach(light.sphereRadius, light.sphereRadius, light.sphereRadius);
        regions.push_back({light.sphereCenter - reach, light.sphereCenter + reach});
        // Lights were skipped above, so the index of a region isn't one into GetLights.
        m_WatchedLights.push_back(light.light.entity);
    }
}

void CLightOverlapRenderable::OnRegionTouched(size_t index) {
    // Lights that overlap the touched one are outdated as well. They are gathered before the first
    // InvalidateLight, so that the overlaps are read from an assignment that hasn't changed yet.
    std::vector<const CMapNode*> outdated{m_WatchedLights[index]};
    if (const ShadowLight_t* light = m_Assignment.FindLight(outdated[0]))
        for (const int other : light->overlaps)
            outdated.push_back(m_Assignment.GetLights()[size_t(other)].light.entity);
    for (const CMapNode* light : outdated) m_Assignment.InvalidateLight(light);
    OnNodesChanged();
}

// --- Drawing --------------------------------------------------------------------------------------------

static Color Mix(const Color& a, const Color& b) {
    // The operands are promoted to int, so 255 + 255 doesn't overflow before it is halved. 255 and
    // 0 give 127.
    const auto mix = [](uint8_t from, uint8_t to) { return uint8_t((from + to) / 2); };
    return {mix(a.r, b.r), mix(a.g, b.g), mix(a.b, b.b), mix(a.a, b.a)};
}

static Color GetSlotColor(const ShadowLight_t& light) {
    constexpr Color kNoSlot{255, 0, 0, 255}, kOutdated{255, 255, 0, 255},
        kSlots[kShadowSlots] = {{0, 255, 255, 255}, {152, 251, 152, 255}, {128, 0, 128, 255}, {255, 192, 203, 255}};
    const Color color = light.slot >= 0 && light.slot < kShadowSlots ? kSlots[light.slot] : kNoSlot;
    // Slot 0, {0, 255, 255}, becomes {127, 255, 127} while its reach is pending.
    return light.isReachPending ? Mix(color, kOutdated) : color;
}

static void DrawLight(CToolRenderContext& context, const ShadowLight_t& light, const Color& boxColor, bool isFilled) {
    if (light.reach && light.reach->halfExtents != Vector()) {
        // Ends with this block, so that the box's transform doesn't apply to the shape below.
        const ToolTransformScope place(context, QuaternionMatrix(light.reach->orientation, light.reach->center));
        context.SetColor(boxColor);
        context.DrawWireBox(-light.reach->halfExtents, light.reach->halfExtents);
    }
    Color color = GetSlotColor(light);
    context.SetColor(color);
    const LightShapePtr& shape = light.clippedShape ? light.clippedShape : light.shape;
    if (!shape) { // the sun has only a direction
        constexpr float kRadius = 12;
        matrix3x4_t place;
        ConcatTransforms(GetInstancePathTransform(light.light.path, light.light.entity),
                         light.light.entity->GetTransformMatrix(),
                         place);
        const ToolTransformScope there(context, place);
        // A sphere with a line of 480 units along the light's x axis and four of 240 beside it.
        context.DrawWireSphere({}, kRadius, 16, 16);
        context.DrawLine({}, {40 * kRadius, 0, 0});
        for (const Vector& start : {Vector(kRadius, 0, 0), {-kRadius, 0, 0}, {0, 0, kRadius}, {0, 0, -kRadius}})
            context.DrawLine(start, start + Vector(20 * kRadius, 0, 0));
        return;
    }
    const ToolTransformScope place(context, light.toWorld);
    for (const auto& [a, b] : GetShapeEdges(*shape))
        context.DrawLine(shape->points[size_t(a)], shape->points[size_t(b)]);
    // Only the faces get this alpha. The edges were drawn with the colour set above.
    color.a = 64;
    if (isFilled)
        for (const auto& [a, b, c] : shape->triangles)
            context.DrawTriangle(shape->points[size_t(a)], shape->points[size_t(b)], shape->points[size_t(c)], color);
}

bool CLightOverlapRenderable::IsAnyLightSelected() const {
    // Looks through the world and not the assignment, so a selected light counts even if it isn't
    // assigned. Render then no longer shows the lights without a slot.
    return std::ranges::any_of(m_pWorld->GetAllChildrenOfType<CMapGameDataNode>(), [](const CMapGameDataNode* entity) {
        return entity->IsSelected() && TextView(entity->GetGameClassName()).starts_with("light_");
    });
}

void CLightOverlapRenderable::Render(CToolRenderContext& context) {
    if (m_bHasLostLights) return;
    constexpr Color kSelected{138, 43, 226, 255}, kTouched{69, 21, 113, 255};
    const ToolModeScope mode(context, TOOLMODE_TRANSLUCENT);
    const std::vector<ShadowLight_t>& lights = m_Assignment.GetLights();
    if (!IsAnyLightSelected()) {
        for (const ShadowLight_t& light : lights)
            if (light.slot < 0) DrawLight(context, light, kSelected, false);
        return;
    }
    std::vector<const Color*> shown(lights.size()); // the colour of each one's box; null: it isn't drawn
    for (size_t i = 0; i < lights.size(); ++i) {
        if (!lights[i].light.entity->IsSelected()) continue;
        shown[i] = &kSelected;
        for (const int other : lights[i].overlaps) shown[size_t(other)] = &kTouched;
    }
    for (size_t i = 0; i < lights.size(); ++i)
        if (shown[i]) DrawLight(context, lights[i], *shown[i], true);
}
