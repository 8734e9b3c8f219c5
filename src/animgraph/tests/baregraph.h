#pragma once
// A model with two bones, one above the other, and a graph for it that has no nodes yet.

#include "animgraph/graphinstance.h"
#include "modeldata/model.h"

struct BareGraph {
    explicit BareGraph(const Vector& rootPosition = {});
    void Register(CAnimUpdateNodeBase* node); // the last one is the root
    CAnimParamHandle AddParameter(CAnimParameterBase* parameter);

    CModel model;
    ResourceBinding_t resource;
    CSmartPtr<CAnimUpdateSharedData> graph{new CAnimUpdateSharedData};
    CAnimGraphModelBinding binding;
};
