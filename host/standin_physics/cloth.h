#pragma once
// A cloth as points that rods hold together. They fall, and stop at what is solid.

#include "iface/physics.h"
#include "standin_physics/body.h"

class PhysicsCloth final : public IPhysicsCloth {
public:
    PhysicsCloth(const btCollisionWorld& world, const PhysFeModelDesc_t& model);
    PhysicsCloth(const PhysicsCloth&) = delete;

    const PhysFeModelDesc_t& GetModel() const override { return m_Model; }
    float GetScale() const override { return m_flScale; }
    void SetScale(float scale) override { m_flScale = scale; }
    void Reset() override;
    void SetPaused(bool isPaused) override { m_bPaused = isPaused; }
    std::span<Vector4D> GetNodePositions() override {
        m_bPlaced = true;
        return m_Positions;
    }
    void SetAnimation(std::span<const int16_t> boneOfNode, std::span<const CTransform> bones) override;
    std::span<const CTransform> UpdateControlTransforms() override;
    void GetBounds(Vector* mins, Vector* maxs) const override;

    void Wake() { m_flStill = 0; }          // for something else to lie on
    void ComeOut(const PhysicsBody& moved); // in front of a floor that its owner has moved through it
    void Step(float seconds, const Vector& gravity);

private:
    float GetSize() const { return std::abs(m_flScale); }
    CTransform GetModelPlace() const;
    bool IsAtRest(float seconds);
    bool IsCaught() const;
    void BeginBesideHolder();
    Vector StopAtSolids(const Vector& from, const Vector& to, float radius) const;

    const btCollisionWorld& m_World;
    const PhysFeModelDesc_t& m_Model;
    std::vector<Vector4D> m_Positions, m_Before; // of the nodes, now and a step ago
    std::vector<CTransform> m_Animated;          // where the model has the nodes
    std::vector<CTransform> m_Controls;
    std::vector<Vector> m_Still;              // positions from which no node has gone away,
    float m_flStill = 0;                      // for so many seconds
    float m_flScale = 1, m_flCaught = 0;      // for so many seconds
    bool m_bPaused = true, m_bPlaced = false; // by somebody else: then they rest
};
