#pragma once
// The bones of a pose for whoever moves a few of them: solvers of bone chains, feet on the ground.

#include "animgraph/pose.h"

class CModel;

// A bone that doesn't exist is where the model is, and writing it does nothing.
class IPoseAccessor {
public:
    virtual const CModel& GetModel() const = 0;
    virtual CTransform GetRootTransform() const = 0;                           // of the model in the world
    virtual void SetLocalTransform(int bone, const CTransform& transform) = 0; // relative to the parent bone
    virtual CTransform GetLocalTransform(int bone) const = 0;
    virtual void SetModelSpaceTransform(int bone, const CTransform& transform) = 0; // takes the bones below along
    virtual CTransform GetModelSpaceTransform(int bone) const = 0;
    virtual void SetWorldSpaceTransform(int bone, const CTransform& transform) = 0;
    virtual CTransform GetWorldSpaceTransform(int bone) const = 0;

protected:
    ~IPoseAccessor() = default;
};

namespace IK {

class CAnimPoseWrapper final : public IPoseAccessor {
public:
    CAnimPoseWrapper(const CModel& model, CSmartPtr<CAnimPose> pose, const CTransform& rootTransform)
        : m_Model(model), m_pPose(std::move(pose)), m_RootTransform(rootTransform) {}

    const CModel& GetModel() const override { return m_Model; }
    CTransform GetRootTransform() const override { return m_RootTransform; }
    void SetLocalTransform(int bone, const CTransform& transform) override;
    CTransform GetLocalTransform(int bone) const override;
    void SetModelSpaceTransform(int bone, const CTransform& transform) override;
    CTransform GetModelSpaceTransform(int bone) const override;
    void SetWorldSpaceTransform(int bone, const CTransform& transform) override;
    CTransform GetWorldSpaceTransform(int bone) const override;

private:
    bool HasBone(int bone) const { return bone >= 0 && bone < m_pPose->GetBoneCount(); }

    const CModel& m_Model;
    const CSmartPtr<CAnimPose> m_pPose;
    const CTransform m_RootTransform;
};

} // namespace IK
