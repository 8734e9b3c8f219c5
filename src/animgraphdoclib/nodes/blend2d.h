/*
 * Declares a node that holds its blend items itself, and the kinds of item that it can hold. An
 * item knows its place on the plane and how to fill a BlendItem_t; the node owns the items and
 * calls them in turn when it compiles. A node item brings a connection, which the node shows as
 * one of its inputs, while a sequence item names an animation and carries tag spans. A new kind of
 * item derives from CAnimGraphDoc_Blend2DItem and overrides Compile.
 */
#pragma once
// Blends what lies on a plane, by how close a point is to each.

#include "animgraph/movement/damping.h"
#include "animgraphdoclib/nodes/sequenceuser.h"
#include "animgraphdoclib/paramspans.h"
#include "nodehelpers.h"

// A declaration is enough, since the items take it by reference; a source file that fills one has
// to include the full type.
struct BlendItem_t; // animgraph/nodes/blend2d.h

// --- What lies on the plane -----------------------------------------------------------------------------

class CAnimGraphDoc_Blend2DItem : public CAnimGraphDoc_Object {
public:
    // The custom duration can be edited just while m_bUseCustomDuration is on, but its value is
    // kept when the flag goes off.
    FIELDS(CAnimGraphDoc_Blend2DItem)
    FIELD(Vector2D, m_blendValue, {}, .label = "Blend Value") // its place
    FIELD(bool, m_bUseCustomDuration, false, .label = "Use Custom Duration", .group = "+Duration Override",
          .changed = CHANGED(2))
    FIELD(float, m_flCustomDuration, 0, .label = "Custom Duration", .group = "+Duration Override",
          .state = STATE(self.m_bUseCustomDuration ? Editable : Hidden))
    END_FIELDS

    virtual void Compile(CAnimGraphDoc_CompileContext& context, BlendItem_t& item) const = 0; // call the base's first
};

class CAnimGraphDoc_NodeBlend2DItem final : public CAnimGraphDoc_Blend2DItem {
public:
    // m_name is what GetInputName of the node returns for this item's input, so it labels the
    // connection and not the child node.
    FIELDS(CAnimGraphDoc_NodeBlend2DItem)
    FIELD(CAnimGraphDoc_NodeConnection, m_inputConnection, {}, .hidden = true)
    FIELD(CUtlString, m_name, "<Unnamed Item>", .label = "Name")
    END_FIELDS

    void Compile(CAnimGraphDoc_CompileContext& context, BlendItem_t& item) const override;
};

class CAnimGraphDoc_SequenceBlend2DItem final : public CAnimGraphDoc_Blend2DItem,
                                                public IAnimGraphDoc_TagSpanContainer {
public:
    // These spans belong to this one item; the node has a separate list for itself.
    FIELDS(CAnimGraphDoc_SequenceBlend2DItem)
    FIELD(TagSpans, m_tagSpans, {}, .hidden = true)
    FIELD(CUtlString, m_sequenceName, {}, .label = "Sequence", .metadata = {ChoiceOf("Sequence")})
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_SequenceBlend2DItem)

    void GetLabel(CUtlString& label) const { label = m_sequenceName; }
    // Gives an unnamed item a name that can stand in lists and messages. Compile and
    // CollectSequences both go through here, so they agree on it, while GetLabel shows the stored
    // name, which may be empty.
    CUtlString GetClipName() const { return m_sequenceName.IsEmpty() ? "<Invalid Clip>" : m_sequenceName; }
    TagSpans& GetTagSpans() override { return m_tagSpans; }
    void Compile(CAnimGraphDoc_CompileContext& context, BlendItem_t& item) const override;
};

// --- The node -------------------------------------------------------------------------------------------

class CAnimGraphDoc_Blend2DNode final : public CAnimGraphDoc_Node,
                                        public IAnimGraphDoc_TagSpanContainer,
                                        public IAnimGraphDoc_SequenceUser,
                                        public IAnimGraphDoc_ParamSpanContainer {
public:
    // The order of m_items matters: inputs are numbered by it, and compiled items follow it. The
    // two axes are set up alike, each with a source and a parameter, and the parameter counts for
    // an axis when its source is Parameter.
    FIELDS(CAnimGraphDoc_Blend2DNode)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_Blend2DItem>>, m_items, {}, .hidden = true) // may hold null
    FIELD(TagSpans, m_tagSpans, {}, .hidden = true)
    FIELD(ParamSpans, m_paramSpans, {}, .hidden = true)
    FIELD(AnimValueSource, m_blendSourceX, AnimValueSource::Parameter, .label = "Horizontal Axis",
          .state = STATE(GetSourceState(self.m_blendSourceX)), .changed = CHANGED(2))
    FIELD(AnimParamID, m_paramX, {}, .label = "Horizontal Parameter", .metadata = {ChoiceOf("FloatParameter")})
    FIELD(AnimValueSource, m_blendSourceY, AnimValueSource::Parameter, .label = "Vertical Axis",
          .state = STATE(GetSourceState(self.m_blendSourceY)), .changed = CHANGED(2))
    FIELD(AnimParamID, m_paramY, {}, .label = "Vertical Parameter", .metadata = {ChoiceOf("FloatParameter")})
    FIELD(bool, m_bLoop, true, .label = "Loop")
    FIELD(bool, m_bLockBlendOnReset, false, .label = "Lock Blend on Reset")
    FIELD(bool, m_bLockWhenWaning, true, .label = "Lock Blend When Waning")
    FIELD(float, m_playbackSpeed, 1, .label = "Playback Speed")
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping")
    FIELD(bool, m_bAnimEventsAndTagsOnMostWeightedOnly, false,
          .label = "AnimEvents and Tags Exclusive To Most Weighted")
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_Blend2DNode)

    CAnimGraphDoc_Blend2DItem* AddItem(const char* className); // null for a class that isn't there
    // Null is ignored. Removing a node item lowers the number of each input after it by one.
    void RemoveItem(const CAnimGraphDoc_Blend2DItem* item);

    // The inputs are the items that are nodes.
    int GetInputCount() const override;
    // Gives an empty connection for a number that is out of range.
    CAnimGraphDoc_NodeConnection GetInputConnection(int input) const override;
    // Does nothing for a number that is out of range.
    void SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) override;
    // Gives "Invalid Input" for a number that is out of range.
    CUtlString GetInputName(int input) const override;

    // The node's own spans, without those of its sequence items. The caller gets the list itself
    // and can change it.
    TagSpans& GetTagSpans() override { return m_tagSpans; }
    ParamSpans& GetParamSpans() override { return m_paramSpans; }
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;
    void CollectSequences(AnimGraphDocSequenceUses& uses) const override;
    // Null when the parameter spans don't compile; other faults are reported and the node is still
    // returned.
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

private:
    // The four input methods rest on this or on the same test. It is const but gives an item that
    // can be changed, which SetInputConnection needs.
    CAnimGraphDoc_NodeBlend2DItem* FindInput(int input) const; // null when there is none
};
