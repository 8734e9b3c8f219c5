#pragma once
// A model with two bones, one above the other, and a graph for it that has no nodes yet.

#include "animgraph/graphinstance.h"
#include "modeldata/model.h"

struct BareGraph {
    explicit BareGraph(const Vector& rootPosition = {});
    void Register(CAnimUpdateNodeBase* node); // the last one is the root
    CAnimParamHandle AddParameter(CAnimParameterBase* parameter);
    // In place of the two bones: hips, thigh, calf and ankle, 20 units high and a little bent.
    void GrowLeg();

    CModel model;
    ResourceBinding_t resource;
    CSmartPtr<CAnimUpdateSharedData> graph{new CAnimUpdateSharedData};
    CAnimGraphModelBinding binding;
};
