#include "standin/physics.h"

#include "modeldata/physicsaggregate.h"

#include <algorithm>

namespace {

class StandInPhysics final : public IPhysics2Interface {
public:
    RnHull_t* CreateHull(int32_t, const Vector*) override { return nullptr; }
    void DestroyHull(RnHull_t*) override {}

    // Each part is a body and moves the bone at its place.
    std::vector<const char*> GetRagdollBodies(const KPhysXAggregateData_t& data) const override {
        std::vector<const char*> bodies;
        for (size_t i = 0; i < std::min(data.m_parts.size(), data.m_boneNames.size()); ++i)
            bodies.push_back(data.m_boneNames[i].Get());
        return bodies;
    }
};

} // namespace

std::shared_ptr<IPhysics2Interface> MakePhysics(StandInHost&) { return std::make_shared<StandInPhysics>(); }
