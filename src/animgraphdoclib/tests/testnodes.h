/*
 * Declares a mix node with two inputs, whose compiled form reports no motion of its own, and a
 * component that owns a float output parameter but compiles to nothing.
 */
#pragma once
// A node and a component as other packages declare them.

#include "animgraph/scripts.h"
#include "animgraphdoclib/component.h"
#include "animgraphdoclib/node.h"

class CTestMixUpdateNode final : public CBinaryUpdateNode {
public:
    FIELDS(CTestMixUpdateNode)
    END_FIELDS
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext&) const override { return {}; }
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext&, float) const override { return {}; }
};

class CTestMixNode final : public CAnimGraphDoc_Node {
public:
    // m_amountParam lets a test graph refer to a parameter by id, which is how the sub-graph tests
    // see whether a parameter counts as used.
    FIELDS(CTestMixNode)
    NODE_INPUT(m_baseInput, "Base")
    NODE_INPUT(m_addedInput, "Added")
    FIELD(AnimParamID, m_amountParam)
    FIELD(AnimTagID, m_tag)
    FIELD(float, m_flAmount, 0.5f, .label = "Amount")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};

class CTestSpeedComponent final : public CAnimGraphDoc_Component {
public:
    FIELDS(CTestSpeedComponent)
    FIELD(AnimParamID, m_speedParam)
    END_FIELDS
    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext&) const override { return nullptr; }
    // The id is kept in m_speedParam, as RemoveOutputParameters needs it to take away the same
    // parameter.
    void CreateOutputParameters() override {
        m_speedParam = AddOutputParameter("Speed", AnimParamType_t::ANIMPARAM_FLOAT, "Motion");
    }
    void RemoveOutputParameters() override { RemoveOutputParameter(m_speedParam); }
};

void RegisterTestClasses();
