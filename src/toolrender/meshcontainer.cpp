/*
 * Places meshes in the scene and keeps hold of their scene objects for as long as the container
 * lives. Draw builds one object and passes it to Add, which wraps objects in a container and hands
 * that to the context. The container's attributes are the parent of those of its objects, so a
 * setter writes a common value once and values that differ per object to each. Either way the
 * scene system must then be told, since the setters write to the objects directly.
 */
#include "toolrender/meshcontainer.h"

#include "iface/globals.h"
#include "mathlib/tiledeform.h"
#include "toolrender/tagcolors.h"

static void Changed(CSceneObject& object, SceneObjectChange what) {
    if (g_pSceneSystem) g_pSceneSystem->ObjectChanged(object, what);
}

static Vector4D AsVector(const Color& color) {
    // Maps bytes to the range 0 to 1: 51 becomes 0.2.
    return {color.r / 255.0f, color.g / 255.0f, color.b / 255.0f, color.a / 255.0f};
}

CMeshSceneObjectContainer* CMeshSceneObjectContainer::Draw(CToolRenderContext& context,
                                                           const MeshSceneObjectDesc_t& desc) {
    if (!g_pSceneSystem || !desc.draw.vertices || desc.draw.count < 1) return nullptr;
    const CToolRenderContext::ObjectState_t state = context.GetSceneObjectState();
    // Noted before the context's material is filled in, because afterwards the draw looks like one
    // that brought its own.
    const bool isInContextMaterial = !desc.draw.material;
    auto object = std::make_shared<CSceneObject>();
    object->draws = {desc.draw};
    if (isInContextMaterial) object->draws[0].material = context.GetMaterialState().material;
    object->localBounds = desc.bounds;
    object->flags = state.flags | desc.flags;
    object->layer = state.layer;
    // The scene system takes over the object; from here on the container refers to it by plain
    // pointer and deletes it through the scene system.
    CSceneObject* const added = g_pSceneSystem->AddObject(std::move(object), context.GetSceneWorld());
    return Add(context, {&added, 1}, isInContextMaterial);
}

CMeshSceneObjectContainer* CMeshSceneObjectContainer::Add(CToolRenderContext& context,
                                                          std::span<CSceneObject* const> objects,
                                                          bool isInContextMaterial) {
    // The constructor is private, which std::make_unique could not reach.
    std::unique_ptr<CMeshSceneObjectContainer> container(
        new CMeshSceneObjectContainer(objects, context.GetTransform()));
    // Happens when the span was empty or held nothing but null. Past this point a container has at
    // least one object, which HitTest relies on.
    if (container->m_Objects.empty()) return nullptr;
    // Makes a chain of parents: object, container, material.
    if (isInContextMaterial) container->m_pAttributes->SetParent(context.GetMaterialState().attributes);
    const float bias = context.GetDepthBias();
    container->m_pAttributes->Set(RenderAttribute::DEPTH_BIAS, Vector4D(bias, bias, bias, bias));
    container->SetTintColor(context.GetColor(), 1);
    container->ApplyTagVisualizationColors(context.GetTagVisualization());
    // Taken before the move, which leaves the unique_ptr empty.
    CMeshSceneObjectContainer* const added = container.get();
    return context.AddContainer(std::move(container)) ? added : nullptr;
}

CMeshSceneObjectContainer::CMeshSceneObjectContainer(std::span<CSceneObject* const> objects, const matrix3x4_t& local)
    : m_Local(local) {
    m_pAttributes->Set(CUtlStringToken(0xDFE11103u), 1);
    for (CSceneObject* object : objects) {
        // Null is dropped here, so the other methods can dereference what m_Objects holds without
        // a check.
        if (!object) continue;
        object->attributes->SetParent(m_pAttributes);
        m_Objects.push_back(object);
    }
}

CMeshSceneObjectContainer::~CMeshSceneObjectContainer() {
    // If the scene system is already gone, the pointers must not be used any more.
    if (!g_pSceneSystem) return;
    for (CSceneObject* object : m_Objects) g_pSceneSystem->DeleteObject(object);
}

void CMeshSceneObjectContainer::SetTransform(const matrix3x4_t& transform) {
    // Kept for SetControlFrames, which has to place the objects again after it changes m_Local.
    m_World = transform;
    matrix3x4_t placed;
    // The local transform applies first, then the new one: without rotation or scale, 10 along x
    // locally and 100 here make 110.
    ConcatTransforms(transform, m_Local, placed);
    for (CSceneObject* object : m_Objects) SetSceneObjectTransform(*object, placed);
}

void CMeshSceneObjectContainer::CollectObjects(std::vector<CSceneObject*>& objects) const {
    objects.insert(objects.end(), m_Objects.begin(), m_Objects.end());
}

AABB_t CMeshSceneObjectContainer::GetHitBox() const {
    // A flat mesh gets a box 2 units thick. Without a hit test nothing is added to the box.
    const Vector margin(1, 1, 1); // of flat ones
    AABB_t box;
    for (const CSceneObject* object : m_Objects)
        if (m_HitTest) box.AddBox(object->bounds.m_vMinBounds - margin, object->bounds.m_vMaxBounds + margin);
    return box;
}

void CMeshSceneObjectContainer::HitTest(CHitTestQuery& query) {
    if (!m_HitTest) return;
    // SetTransform gives all objects the same place, so the first one speaks for the rest.
    const matrix3x4_t toWorld = m_Objects.front()->transform;
    matrix3x4_t toLocal;
    // The box is tested in world space, before the query moves. A transform without an inverse,
    // such as a scale of 0, ends the test while the query is still untouched.
    if (!query.RaysIntersectBox(GetHitBox()) || !MatrixInverseGeneral(toWorld, toLocal)) return;
    query.Transform(toLocal);
    m_HitTest(query);
    // Brings back the rays for the next object, and the new hits with them.
    query.Transform(toWorld);
}

void CMeshSceneObjectContainer::SetObjectFlags(uint64_t flagsToSet, uint64_t flagsToClear) {
    for (CSceneObject* object : m_Objects) {
        // Clearing comes first, so a bit in both arguments ends up set.
        const uint64_t flags = (object->flags & ~flagsToClear) | flagsToSet;
        // Saves telling the scene system about nothing.
        if (flags == object->flags) continue;
        object->flags = flags;
        Changed(*object, SceneObjectChange::Flags);
    }
}

void CMeshSceneObjectContainer::SetTintColor(const Color& color, float weight, uint8_t alpha) {
    // The tint is stored twice: as attributes for all objects together, and as bytes in each
    // object. The bytes take their alpha from the argument, not from the colour.
    m_pAttributes->Set(RenderAttribute::TINT, AsVector(color));
    m_pAttributes->Set(RenderAttribute::TINT_WEIGHT, Vector4D(weight, weight, weight, weight));
    for (CSceneObject* object : m_Objects) object->tint = {color.r, color.g, color.b, alpha};
    AttributesChanged();
}

void CMeshSceneObjectContainer::SetFadeDistances(float start, float end) {
    constexpr float kEndless = 1e10f;
    // Distances are stored squared: 500 becomes 250000. From 1e10 on they count as no fade.
    const auto square = [](float distance) {
        return distance >= kEndless ? CSceneObject::NO_FADE : distance * distance;
    };
    // A start of -200 with an end of 1000 becomes 800. One that reaches back past zero becomes 0.
    if (start < 0) start = std::max(start + end, 0.0f);
    for (CSceneObject* object : m_Objects) {
        object->fadeStart = end > 0 ? square(start) : CSceneObject::NO_FADE;
        object->fadeEnd = end > 0 ? square(end) : CSceneObject::NO_FADE;
    }
    AttributesChanged();
}

void CMeshSceneObjectContainer::SetLightGroup(CUtlStringToken group) {
    // Set on each object, as a value in the shared parent would not replace one of the object's
    // own.
    for (CSceneObject* object : m_Objects) // which may have one from its model
        object->attributes->Set(RenderAttribute::LIGHT_GROUP, int32_t(group.m_nHashCode));
    AttributesChanged();
}

void CMeshSceneObjectContainer::SetControlFrames(const TileDeformation_t& deformation) {
    const TileDeformFrame_t& frame = deformation.frame;
    matrix3x4_t intoTile = deformation.intoTile;
    // Negating the first row flips x in the tile's space, after the rest of the matrix has been
    // applied.
    if (frame.isMirrored)
        for (int column = 0; column < 4; ++column) intoTile[0][column] = -intoTile[0][column];
    // 12 floats for the matrix, 4 for the size and 16 for each of four corners make 80. The order
    // in which they are written is the layout of the buffer, so a change here needs the same
    // change in what reads it.
    std::array<float, 80> values; // the matrix, the tile's size, and a matrix of columns for each corner
    float* out = std::copy_n(&intoTile[0][0], 12, values.data());
    for (const float value : {frame.size.x, frame.size.y, 0.0f, 1.0f}) *out++ = value;
    // Goes row by row: the first three rows hold x, y, z and origin side by side, the fourth holds
    // the normal and the edge scale.
    for (const TileDeformFrame_t::Corner_t& corner : frame.corners)
        for (int row = 0; row < 4; ++row)
            for (const float value : {row < 3 ? corner.x[row] : corner.normal.x,
                                      row < 3 ? corner.y[row] : corner.normal.y,
                                      row < 3 ? corner.z[row] : corner.normal.z,
                                      row < 3 ? corner.origin[row] : corner.edgeScale})
                *out++ = value;
    m_pAttributes->Set(RenderAttribute::TILE_IS_BENT, 1);
    m_pAttributes->Set(RenderAttribute::TILE_SIZE, 1);
    if (frame.isMirrored) {
        m_pAttributes->Set(RenderAttribute::TILE_IS_MIRRORED, 1);
        m_pAttributes->Set(RenderAttribute::TILE_MIRROR, 1);
    }
    if (g_pRenderDevice)
        m_pAttributes->Set(RenderAttribute::TILE_FRAME,
                           g_pRenderDevice->CreateBuffer({.kind = RenderBufferKind::Constants,
                                                          .count = 1,
                                                          .stride = int32_t(sizeof values),
                                                          .name = "Tile frame"},
                                                         std::as_bytes(std::span(values))));
    // Starts from the present bounds, so a second call would bend a box that is already bent.
    for (CSceneObject* object : m_Objects)
        object->localBounds = DeformBox(frame, deformation.intoTile, g_MatrixIdentity, object->localBounds);
    // The bent mesh stands elsewhere than the context's transform said, so the old local transform
    // is replaced and the objects are placed again at once.
    m_Local = deformation.back;
    SetTransform(m_World);
    AttributesChanged();
}

void CMeshSceneObjectContainer::SetAttribute(CUtlStringToken name, CRenderAttributes::Value value) {
    m_pAttributes->Set(name, std::move(value));
    AttributesChanged();
}

void CMeshSceneObjectContainer::SetRenderOrder(int order) { SetAttribute(CUtlStringToken("renderOrder"), order); }

void CMeshSceneObjectContainer::SetLightingOrigin(const std::optional<Vector>& origin) {
    // Without an origin nothing is written, so one set earlier stays.
    if (origin) SetAttribute(RenderAttribute::LIGHTING_ORIGIN, Vector4D(origin->x, origin->y, origin->z, 1));
}

void CMeshSceneObjectContainer::SetLineWidth(float width) {
    // A width of 0 or less switches thick lines off and leaves the last width in place, unused
    // until they are on again.
    m_pAttributes->Set(RenderAttribute::THICK_LINES, int32_t(width > 0));
    if (width > 0) m_pAttributes->Set(RenderAttribute::LINE_WIDTH, Vector4D(width, width, width, width));
    AttributesChanged();
}

void CMeshSceneObjectContainer::ApplyTagVisualizationColors(CTagVisualization* tags) {
    if (!tags || !tags->isEnabled) return;
    for (CSceneObject* object : m_Objects) {
        // An object without draws has no first material to compare with.
        if (object->draws.empty()) continue;
        const CResourceHandle& material = object->draws.front().material;
        // The colour holds for the object as a whole, so one with mixed materials is left alone.
        if (!std::ranges::all_of(object->draws, [&](const auto& draw) { return draw.material == material; })) continue;
        Vector4D color = AsVector(tags->GetColor(material.GetName()));
        color.w = 0;
        // Goes to the object and not to the shared attributes, as the next object may have another
        // material.
        object->attributes->Set(RenderAttribute::OVERLAY_COLOR, color);
        Changed(*object, SceneObjectChange::Attributes);
    }
}

void CMeshSceneObjectContainer::AttributesChanged() {
    // A change to the shared attributes concerns all objects, and each is reported by itself.
    for (CSceneObject* object : m_Objects) Changed(*object, SceneObjectChange::Attributes);
}
