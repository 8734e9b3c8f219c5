/*
 * Holds the vertices of tool geometry as scene objects, draws them in batches and tests them
 * against a ray. Vertices are added to an object in its own space; VertexListDesc sorts objects by
 * state, applies their transforms and joins them into shared draws. For hits, ranges of primitives
 * name an owner, and the owner is looked up when a triangle is struck. Bounds are worked out
 * lazily: changing the vertices clears them, and the next use that needs them fills them in.
 */
#include "toolrender/vertexlist.h"

#include "iface/globals.h"
#include "mathlib/kmatrix.h"
#include "mathlib/ray.h"

#include <cstring>

namespace {

// Passes hit tests on to its object, which it points to but doesn't own.
class VertexListContainer final : public CSimpleSceneObjectContainer {
public:
    explicit VertexListContainer(CVertexListSceneObject* object)
        : CSimpleSceneObjectContainer(object), m_pObject(object) {}
    AABB_t GetHitBox() const override { return m_pObject->GetHitBox(); }
    void HitTest(CHitTestQuery& query) override { m_pObject->HitTest(query); }

private:
    CVertexListSceneObject* m_pObject;
};

// Objects with the same key may share a batch.
auto BatchKey(const CVertexListSceneObject& object) {
    // What differs between objects in a way that a draw must respect has to be part of this key,
    // since a whole batch is drawn with the parameters of its first object.
    const VertexListParams_t& params = object.GetParams();
    return std::tuple(params.state, params.layer, params.primitive, params.depthBias, params.isPickOnly);
}

void AppendTransformed(std::vector<ToolVertex_t>& out, std::span<const ToolVertex_t> vertices,
                       const matrix3x4_t& transform) {
    // An index, because the insertion may move the vector's storage.
    const size_t first = out.size();
    out.insert(out.end(), vertices.begin(), vertices.end());
    if (transform == g_MatrixIdentity) return;
    matrix3x4_t normals;
    // The inverse transpose keeps normals upright on their surface under uneven scaling. Scaling x
    // by 2 turns the slope (1, -1, 0) into (2, -1, 0) and the normal (1, 1, 0) into (0.5, 1, 0),
    // still at right angles. A matrix without an inverse, such as one that flattens, is used as it
    // is.
    if (!MatrixInverseTranspose(transform, normals)) normals = transform;
    for (ToolVertex_t& vertex : std::span(out).subspan(first)) {
        vertex.position = transform.TransformVector(vertex.position);
        vertex.normal = normals.RotateVector(vertex.normal);
        // The second point of a handle; nothing reads it of a surface.
        const Vector tangent = transform.TransformVector(vertex.tangent.XYZ());
        vertex.tangent = {tangent.x, tangent.y, tangent.z, vertex.tangent.w};
    }
}

class VertexListDesc final : public ISceneObjectDesc {
public:
    void RenderObjects(IRenderContext& context, std::span<const CSceneObject* const> objects) const override {
        // States follow one another as they were first used. Their keys hold addresses, whose order is another one each
        // time, and would show where surfaces lie in one another.
        std::map<decltype(BatchKey(std::declval<const CVertexListSceneObject&>())), size_t> ranks;
        std::vector<std::pair<size_t, const CVertexListSceneObject*>> sorted;
        for (const CSceneObject* item : objects) {
            // The cast relies on the objects having been grouped by their description, which
            // GetDesc shares among vertex lists.
            const auto* object = static_cast<const CVertexListSceneObject*>(item);
            // A new key gets the number of keys seen so far, a known one keeps its own: A, B, A
            // become 0, 1, 0.
            sorted.emplace_back(ranks.try_emplace(BatchKey(*object), ranks.size()).first->second, object);
        }
        // Stable, so objects of one state keep the order they came in.
        std::ranges::stable_sort(sorted, {}, [](const auto& entry) { return entry.first; });

        const RenderInputLayout_t* layout = GetColoredVertexLayout();
        std::vector<ToolVertex_t> batch;
        // The first object of the current batch, whose parameters and attributes are used for all
        // of it.
        const CVertexListSceneObject* state = nullptr;
        size_t stateRank = 0;
        const auto draw = [&] {
            if (batch.empty()) return;
            context.Draw({.primitive = state->GetParams().primitive,
                          .layout = layout,
                          .stride = sizeof(ToolVertex_t),
                          .vertices = std::as_bytes(std::span(batch)),
                          .material = state->GetParams().state.material,
                          .state = state});
            batch.clear();
        };
        for (const auto& [rank, object] : sorted) {
            // A new state ends the batch, before vertices of another kind could be added to it.
            if (rank != stateRank) draw(), stateRank = rank;
            const size_t perPrimitive = GetVerticesPerPrimitive(object->GetParams().primitive);
            // Rounded down to whole primitives, so that none is split between two draws. If the
            // limit were 1000 bytes, triangles of 3 * 56 = 168 bytes would fit 5 times, giving 15
            // vertices.
            const size_t capacity =
                CVertexListSceneObject::MAX_BATCH_BYTES / (sizeof(ToolVertex_t) * perPrimitive) * perPrimitive;
            std::span<const ToolVertex_t> left = object->GetVertices();
            while (!left.empty()) {
                if (batch.empty()) state = object;
                // A full batch is drawn at once below, so its size stays under the capacity here
                // and the subtraction can't wrap. An object too large for one batch goes round
                // again with the rest.
                const size_t count = std::min(left.size(), capacity - batch.size());
                AppendTransformed(batch, left.first(count), object->transform);
                left = left.subspan(count);
                if (batch.size() == capacity) draw();
            }
        }
        // The last batch has no change of state after it to draw it.
        draw();
    }
};

} // namespace

size_t GetVerticesPerPrimitive(RenderPrimitive_t primitive) {
    return primitive == RENDER_TRIANGLES ? 3 : primitive == RENDER_LINES ? 2 : 1;
}

CVertexListSceneObject* CVertexListSceneObject::Create(const VertexListParams_t& params, ISceneWorld* world) {
    if (!g_pSceneSystem || !world) return nullptr;
    auto object = std::make_shared<CVertexListSceneObject>();
    // Filled in before the object is handed to the scene system, which takes over the ownership;
    // the caller gets a plain pointer.
    object->m_Params = params;
    object->flags = params.flags | SCENEOBJECT_OF_TOOLS;
    if (params.isPickOnly) object->flags |= SCENEOBJECT_PICK_ONLY;
    object->layer = params.layer;
    object->attributes->Set(RenderAttribute::COMPRESSED_NORMALS, 0);
    const float bias = params.depthBias;
    object->attributes->Set(RenderAttribute::DEPTH_BIAS, Vector4D(bias, bias, bias, bias));
    // Values not set on the object itself come from the state's shared attributes, which stay
    // untouched by the bias set here.
    object->attributes->SetParent(params.state.attributes);
    return static_cast<CVertexListSceneObject*>(g_pSceneSystem->AddObject(std::move(object), world));
}

std::unique_ptr<IToolSceneObjectContainer> CVertexListSceneObject::MakeContainer() {
    return std::make_unique<VertexListContainer>(this);
}

void CVertexListSceneObject::AddVertices(std::span<const ToolVertex_t> vertices) {
    m_Vertices.insert(m_Vertices.end(), vertices.begin(), vertices.end());
    flags |= SCENEOBJECT_HAS_VERTICES;
    // An empty box marks the bounds as outdated, for UpdateBounds to compute again.
    localBounds.Clear();
}

void CVertexListSceneObject::TransformVertices(const matrix3x4_t& matrix) {
    if (matrix != g_MatrixIdentity)
        for (ToolVertex_t& vertex : m_Vertices) {
            vertex.position = matrix.TransformVector(vertex.position);
            vertex.normal = matrix.RotateVector(vertex.normal);
        }
    localBounds.Clear();
    if (g_pSceneSystem) g_pSceneSystem->ObjectChanged(*this, SceneObjectChange::Vertices);
}

void CVertexListSceneObject::BeginHitTestRange(const ToolHitOwner_t& owner) {
    // The range starts at the next primitive to be added: with 6 vertices of triangles that is 2.
    // Call this before adding what the owner is to be hit by; earlier vertices without a range
    // belong to nobody.
    const size_t first = m_Vertices.size() / GetVerticesPerPrimitive(m_Params.primitive);
    // Nothing was added since the last range began, so its owner is replaced and no empty range is
    // left behind.
    if (!m_Ranges.empty() && m_Ranges.back().firstPrimitive == first)
        m_Ranges.back().owner = owner;
    else
        m_Ranges.push_back({owner, first});
}

const ISceneObjectDesc* CVertexListSceneObject::GetDesc() const {
    static const VertexListDesc desc;
    return &desc;
}

void CVertexListSceneObject::UpdateBounds() {
    if (!localBounds.IsValid()) {
        for (const ToolVertex_t& vertex : m_Vertices) localBounds.AddPoint(vertex.position);
        // Vertices that share a single point would give a box without size, so it grows by 0.1 to
        // each side.
        if (!m_Vertices.empty() && localBounds.m_vMinBounds == localBounds.m_vMaxBounds) {
            localBounds.m_vMinBounds -= {0.1f, 0.1f, 0.1f};
            localBounds.m_vMaxBounds += {0.1f, 0.1f, 0.1f};
        }
    }
    CSceneObject::UpdateBounds();
}

AABB_t CVertexListSceneObject::GetHitBox() {
    // Without owners or surfaces there is nothing to hit, and the empty box tells HitTest to stop.
    if (m_Ranges.empty() || m_Params.primitive != RENDER_TRIANGLES) return {};
    if (!bounds.IsValid()) UpdateBounds();
    // Gives flat surfaces a box with some thickness for the test against the ray.
    const Vector margin(1, 1, 1);
    return {bounds.m_vMinBounds - margin, bounds.m_vMaxBounds + margin};
}

void CVertexListSceneObject::HitTest(CHitTestQuery& query) {
    const AABB_t box = GetHitBox();
    if (!box.IsValid() || query.GetRays().empty()) return;
    // Only the first ray of the query is tested.
    const Ray_t& ray = query.GetRays().front();
    const Vector start = ray.start, delta = ray.delta;
    if (!IsBoxIntersectingRay({box.m_vMinBounds, box.m_vMaxBounds}, start, delta)) return;

    for (size_t i = 0; i < m_Ranges.size(); ++i) {
        const ToolHitOwner_t& owner = m_Ranges[i].owner;
        if (!owner.find) continue;
        // A range ends where the next one begins. With ranges at primitives 0 and 2, the first
        // covers vertices 0 to 5; the last one runs to the end of the list.
        const size_t end = i + 1 < m_Ranges.size() ? m_Ranges[i + 1].firstPrimitive * 3 : m_Vertices.size();
        // Stops before a triangle that lacks a vertex.
        for (size_t v = m_Ranges[i].firstPrimitive * 3; v + 2 < end; v += 3) {
            const Vector a = transform.TransformVector(m_Vertices[v].position),
                         b = transform.TransformVector(m_Vertices[v + 1].position),
                         c = transform.TransformVector(m_Vertices[v + 2].position);
            const float fraction = IntersectRayWithTriangle(ray, a, b, c, false);
            // A negative fraction means that the ray misses the triangle.
            if (fraction < 0) continue;
            void* found = owner.find(owner.handle);
            // The owner no longer exists, so the other triangles of its range are skipped as well.
            if (!found) break;
            // A range can add several hits, such as the top and the underside of a box. The normal
            // is a plain cross product and not of unit length.
            query.AddHit({.owner = found,
                          .part = owner.part,
                          .fraction = fraction,
                          .position = start + delta * fraction,
                          .normal = CrossProduct(b - a, c - b)});
        }
    }
}
