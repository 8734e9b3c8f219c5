#pragma once
// What was drawn of a model instance. It follows the instance, until that goes or shows another model.

#include "toolrender/container.h"

#include <functional>

class CBaseToolsModelInstance;
class CModel;
class CModelInstanceSceneObjectContainer;

// Shared by an instance and all that it has drawn, since either may go first, on any thread.
struct DrawnModelInstance_t {
    explicit DrawnModelInstance_t(CBaseToolsModelInstance* owner) : instance(owner) {}
    void Forget(); // the instance: rays don't hit it any more

    std::recursive_mutex mutex;
    CBaseToolsModelInstance* instance;
    std::vector<CModelInstanceSceneObjectContainer*> containers;
};

// Adds what the test finds, as hits of the instance's owner; nothing once the instance has gone.
void HitTestDrawn(DrawnModelInstance_t& drawn, CHitTestQuery& query, uint32_t hitId,
                  const std::function<void(CHitTestQuery& own, void* owner)>& test);

class CModelInstanceSceneObjectContainer final : public IToolSceneObjectContainer {
public:
    // The object is in its world already. `base` leads out of the space in which the instance stands at `place`.
    CModelInstanceSceneObjectContainer(std::shared_ptr<DrawnModelInstance_t> drawn, CSceneObject& object,
                                       const matrix3x4_t& base, const matrix3x4_t& place, uint32_t hitId);
    ~CModelInstanceSceneObjectContainer() override;

    AABB_t GetHitBox() const override { return m_Object.bounds; }
    void HitTest(CHitTestQuery& query) override;
    void SetTransform(const matrix3x4_t& transform) override;
    void CollectObjects(std::vector<CSceneObject*>& objects) const override { objects.push_back(&m_Object); }

    void SetPlace(const matrix3x4_t& place);
    void SetPose(const CModel& model, std::span<const CTransform> bones, std::span<const float> flexWeights);

private:
    void Update();

    const std::shared_ptr<DrawnModelInstance_t> m_pDrawn;
    CSceneObject& m_Object;
    const AABB_t m_BindBounds;
    const uint32_t m_nHitId;
    matrix3x4_t m_Transform, m_Base, m_Place;
    std::vector<CTransform> m_Bones;
};
