/*
 * Makes one class of a graph node and a state machine. Each state holds the connection that feeds
 * it, and the node presents these as its inputs, without a list of its own, so inputs come and go
 * with the states. Transitions hold how long and along which curve to blend, and where the cycle
 * of the destination starts.
 */
#pragma once
// Plays a node for each state, and blends when the state changes.

#include "animgraph/statemachine/statemachinenode.h"
#include "animgraphdoclib/floatvalue.h"
#include "animgraphdoclib/node.h"
#include "animgraphdoclib/statemachine/statemachine.h"

class CAnimGraphDoc_NodeStateTransition final : public CAnimGraphDoc_StateTransition {
public:
    // The field's own default is empty, so the constant of a fresh transition is set here.
    CAnimGraphDoc_NodeStateTransition() { m_blendDuration.m_flConstValue = 0.2f; }
    FIELDS(CAnimGraphDoc_NodeStateTransition)
    FIELD(CFloatAnimValue, m_blendDuration, {}, .label = "Blend Duration", .published = "blendDuration")
    FIELD(bool, m_bReset, true, .label = "Reset Destination", .published = "bReset")
    FIELD(ResetCycleOption, m_resetCycleOption, {}, .label = "Start Cycle At", .published = "resetCycleOption")
    FIELD(CFloatAnimValue, m_flFixedCycleValue, {}, .label = "Fixed Start Cycle Value",
          .published = "flFixedCycleValue")
    FIELD(CBlendCurve, m_blendCurve, {}, .label = "Blend Curve", .published = "blendCurve",
          .metadata = {{"MPropertyHideField"}})
    END_FIELDS

    bool HasNoFixedCycle() const { return m_resetCycleOption != ResetCycleOption::FixedValue; }
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;
};

class CAnimGraphDoc_NodeState final : public CAnimGraphDoc_State {
public:
    FIELDS(CAnimGraphDoc_NodeState)
    FIELD(CAnimGraphDoc_NodeConnection, m_inputConnection, {}, .hidden = true) // the node that it plays
    FIELD(bool, m_bIsRootMotionExclusive, false, .label = "Exclusive Root Motion",
          .metadata = {{"MPropertySortPriority", 0}})
    END_FIELDS

    CSmartPtr<CAnimGraphDoc_StateTransition> CreateTransition() const override;
};

class CAnimGraphDoc_StateMachineNode final : public CAnimGraphDoc_Node, public CAnimGraphDoc_StateMachine {
public:
    FIELDS(CAnimGraphDoc_StateMachineNode)
    FIELD_OF_SECOND_BASE(m_states, .hidden = true)
    FIELD(bool, m_bBlockWaningTags, false, .label = "Block Tags from Waning States")
    FIELD(bool, m_bLockStateWhenWaning, false, .label = "Lock State when Waning")
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_StateMachineNode)

    // An input for each state.
    int GetInputCount() const override { return m_states.Count(); }
    // Both go by the place of the state. Where there is no state of this node's class, reading
    // gives an unconnected input and writing does nothing.
    CAnimGraphDoc_NodeConnection GetInputConnection(int input) const override;
    void SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) override;
    CUtlString GetInputName(int input) const override;

    // Inputs can only be connected for states of this class, so new ones have to be made as such.
    CSmartPtr<CAnimGraphDoc_State> CreateState() const override { return new CAnimGraphDoc_NodeState; }
    bool PasteStates(std::string_view text,
                     CUtlVector<CSmartPtr<CAnimGraphDoc_State>>& added) override; // they play nothing yet

    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
    // Linking reaches the node but not its second base by itself, so the call goes on to the
    // states.
    void LinkParts() override { LinkStates(); }
};
