#pragma once
// The cloth of shown models, in worlds of the host's physics library.

#include "iface/physics.h"
#include "toolmodels/modelinstance.h"

// Keeps the cloth at the bones that hold it, of a model that stands there. What the cloth moves itself only goes to its
// bones when it begins anew.
void SyncClothState(IPhysicsCloth& cloth, const CModel& model, const CTransform& place, const BonePlaces_t& bones,
                    bool beginsAnew);

// Of one instance, whose model has cloth. Its world may go first.
class CModelInstanceCloth final : private IPhysicsClothListener {
public:
    explicit CModelInstanceCloth(CBaseToolsModelInstance& model) : m_Model(model) {}
    ~CModelInstanceCloth() { End(); }
    CModelInstanceCloth(const CModelInstanceCloth&) = delete;

    // There is cloth as long as the instance wants it. It stands where the instance does, or follows the bones that
    // hold it while the instance plays something.
    void Update(bool isPlaying);

private:
    void OnClothInvalidated() override;
    void Make(const PhysFeModelDesc_t& data, const std::shared_ptr<IPhysicsWorld>& world);
    void End();

    CBaseToolsModelInstance& m_Model;
    std::weak_ptr<IPhysicsWorld> m_pWorld;
    IPhysicsCloth* m_pCloth = nullptr;
    CTransform m_Place; // where it was brought last
    std::vector<CTransform> m_Pose;
};
