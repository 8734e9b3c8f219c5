/*
 * Keeps a node that runs over a clip together with one instance of its graph and a clock. Tests
 * fill in the node, the clip and the parameters first and then call Start, because the context,
 * through which values are set and results are read, belongs to the instance that Start makes.
 * Set, Update and the readers of movement, feet and pose come after that.
 */
#pragma once
// Runs one node above a clip, with parameters that tests change.

#include "animgraph/statemachine/tests/testclip.h"

#include "animgraph/parameters/parameters.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

template <class Node> struct NodeTest : TestNodeOverClip<Node> {
    CSmartPtr<CAnimationGraphInstance> instance;
    float time = 0;

    template <class Parameter> CAnimParamHandle AddParameter() {
        CSmartPtr<Parameter> parameter(new Parameter);
        if constexpr (requires { parameter->m_fMaxValue; }) {
            parameter->m_fMinValue = -1000;
            parameter->m_fMaxValue = 1000;
        }
        return this->test.AddParameter(parameter.Get());
    }
    CAnimUpdateContext& Start(AnimGraphInstanceCreateParams_t params = {}) {
        instance = this->test.Start(params);
        return Context();
    }
    CAnimUpdateContext& Context() { return instance->GetContext(); }
    void Set(CAnimParamHandle parameter, const CAnimVariant& value) {
        this->test.graph->m_pParamListUpdater->SetValue(Context(), parameter, value);
    }
    void Update(float step = 0.1f, const CTransform& place = {}) {
        // The interval begins where the last one ended, so two default steps cover 0 to 0.1 and
        // 0.1 to 0.2.
        instance->Update(place, time, time + step);
        time += step;
    }
    void ResetNode(float cycle = 0) { // as a parent does before it updates the node
        ++Context().GetSettings().m_updateID;
        this->node.Reset(Context(), cycle);
    }
    CRootMotion Movement() { return this->node.GetCachedMovementInfo(Context()); }
    CFootMotionState Foot(int index = 0) {
        // The clip's number of feet sizes the array, so the index must be below it.
        CFootMotionArray feet(this->clip.m_feet.Count());
        this->node.GetCachedFootMotion(Context(), {}, feet);
        return feet[index];
    }
    CSmartPtr<CAnimPose> Pose(const CTransform& place = {}) { return instance->GetPose(place); }
};
