/*
 * Keeps the scene objects drawn for one tool object placed, pickable and alive together. A binding
 * hands its transform, hit queries and object collection on to its containers, and a container
 * deletes its scene object when it is destroyed, so Clear removes them from the world. Changes to
 * where the object can be hit travel the other way, from container to binding to the owning
 * renderable, whose hit box is invalidated.
 */
#include "toolrender/container.h"

#include "iface/globals.h"
#include "iface/scenesystem.h"
#include "toolrender/renderable.h"

void SetSceneObjectTransform(CSceneObject& object, const matrix3x4_t& transform) {
    object.transform = transform;
    if (g_pSceneSystem) g_pSceneSystem->ObjectChanged(object, SceneObjectChange::Transform);
}

void IToolSceneObjectContainer::HitBoxChanged() const {
    if (m_pBinding) m_pBinding->HitBoxChanged();
}

CSimpleSceneObjectContainer::~CSimpleSceneObjectContainer() {
    if (g_pSceneSystem) g_pSceneSystem->DeleteObject(m_pObject);
}

// The local transform applies first, then that of the tool's object. A container that doesn't
// follow leaves its object untouched.
void CSimpleSceneObjectContainer::SetTransform(const matrix3x4_t& transform) {
    if (!m_bFollowsTransform) return;
    matrix3x4_t placed;
    ConcatTransforms(transform, m_Local, placed);
    SetSceneObjectTransform(*m_pObject, placed);
}

void CRenderableBinding::AddContainer(std::unique_ptr<IToolSceneObjectContainer> container) {
    if (!container) return;
    // Placed before it knows its binding, so a report from inside SetTransform goes nowhere and
    // the call below makes up for it.
    container->SetTransform(m_Transform);
    container->m_pBinding = this;
    HitBoxChanged();
    std::scoped_lock lock(m_Mutex);
    m_Containers.push_back(std::move(container));
}

void CRenderableBinding::SetTransform(const matrix3x4_t& transform) {
    m_Transform = transform;
    for (const auto& container : m_Containers) container->SetTransform(transform);
    if (!m_Containers.empty()) HitBoxChanged();
}

void CRenderableBinding::HitBoxChanged() const {
    if (m_pOwner) m_pOwner->InvalidateHitBox();
}

AABB_t CRenderableBinding::GetHitBox() const {
    AABB_t box;
    for (const auto& container : m_Containers) box.AddBox(container->GetHitBox());
    return box;
}

void CRenderableBinding::HitTest(CHitTestQuery& query) const {
    for (const auto& container : m_Containers) container->HitTest(query);
}

void CRenderableBinding::CollectObjects(std::vector<CSceneObject*>& objects) const {
    for (const auto& container : m_Containers) container->CollectObjects(objects);
}

void CRenderableBinding::Clear() { m_Containers.clear(); }
