/*
 * Ties scene objects to the model instance they were drawn from, for placing, posing and hit
 * tests. Each container registers in a DrawnModelInstance_t that it shares with the instance, and
 * whichever goes first leaves the other a valid record. The record's mutex guards the instance
 * pointer and the list of containers. Changes of transform, place or pose are stored and then all
 * go through Update, which rebuilds the object's matrices from them.
 */
#include "toolmodels/drawnmodel.h"

#include "iface/globals.h"
#include "iface/scenesystem.h"
#include "toolmodels/modelinstance.h"
#include "toolmodels/skinning.h"

void DrawnModelInstance_t::Forget() {
    // Waits for a hit test that is under way, so after the return no test still uses the instance.
    std::scoped_lock lock(mutex);
    instance = nullptr;
}

CModelInstanceSceneObjectContainer::CModelInstanceSceneObjectContainer(std::shared_ptr<DrawnModelInstance_t> drawn,
                                                                       CSceneObject& object, const matrix3x4_t& base,
                                                                       const matrix3x4_t& place, uint32_t hitId)
    : m_pDrawn(std::move(drawn)), m_Object(object), m_BindBounds(object.localBounds), m_nHitId(hitId), m_Base(base),
      m_Place(place) {
    // m_BindBounds has copied the object's bounds by now, so the object must come here with those
    // of its bind pose.
    std::scoped_lock lock(m_pDrawn->mutex);
    m_pDrawn->containers.push_back(this);
}

CModelInstanceSceneObjectContainer::~CModelInstanceSceneObjectContainer() {
    std::scoped_lock lock(m_pDrawn->mutex);
    std::erase(m_pDrawn->containers, this);
    if (g_pSceneSystem) g_pSceneSystem->DeleteObject(&m_Object);
}

void HitTestDrawn(DrawnModelInstance_t& drawn, CHitTestQuery& query, uint32_t hitId,
                  const std::function<void(CHitTestQuery& own, void* owner)>& test) {
    // Held during the whole test, since the callback goes on using the instance.
    std::scoped_lock lock(drawn.mutex);
    void* const owner = drawn.instance ? drawn.instance->GetHitOwner() : nullptr;
    if (!owner) return;
    // The test fills a query of its own with the same rays, so that only its hits get this id and
    // those already in the caller's query keep theirs.
    CHitTestQuery own(query.GetRays(), query.GetFlags());
    test(own, owner);
    for (HitTestResult_t hit : own.GetResults()) {
        hit.id = hitId;
        query.AddHit(std::move(hit));
    }
}

void CModelInstanceSceneObjectContainer::HitTest(CHitTestQuery& query) {
    if (!query.RaysIntersectBox(GetHitBox())) return;
    HitTestDrawn(*m_pDrawn, query, m_nHitId, [this](CHitTestQuery& own, void* owner) {
        // The instance can't be null here: HitTestDrawn calls this only after finding an owner
        // through it, still under the lock.
        m_pDrawn->instance->HitTestMeshes(own, owner, m_Object.transform);
    });
}

void CModelInstanceSceneObjectContainer::SetTransform(const matrix3x4_t& transform) {
    m_Transform = transform;
    Update();
}

void CModelInstanceSceneObjectContainer::SetPlace(const matrix3x4_t& place) {
    m_Place = place;
    Update();
}

void CModelInstanceSceneObjectContainer::SetPose(const CModel& model, std::span<const CTransform> bones,
                                                 std::span<const float> flexWeights) {
    m_Bones.assign(bones.begin(), bones.end());
    m_Object.morphWeights.assign(flexWeights.begin(), flexWeights.end());
    // Starts from the bind pose each time, or the box would only ever grow from pose to pose.
    m_Object.localBounds = m_BindBounds;
    for (size_t i = 0; i < bones.size(); ++i) {
        // A bone of radius 2 at scale 3 reaches 6 units to each side. There may be no more bones
        // than the model has.
        const float radius = model.m_Bones[int(i)].m_flSphereRadius * bones[i].scale;
        const Vector reach(radius, radius, radius);
        m_Object.localBounds.AddBox(bones[i].position - reach, bones[i].position + reach);
    }
    Update();
}

void CModelInstanceSceneObjectContainer::Update() {
    matrix3x4_t placed;
    ConcatTransforms(m_Transform, m_Base, placed);
    // The innermost step comes last: a point goes through m_Place, then m_Base, then m_Transform.
    ConcatTransforms(placed, m_Place, placed);
    m_Object.bones = GetBoneMatrices(m_Bones, placed);
    SetSceneObjectTransform(m_Object, placed);
    HitBoxChanged();
}
