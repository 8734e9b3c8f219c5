#pragma once
// What a motion matching node can play: single animations, and small graphs that blend some.

#include "animgraphdoclib/motion/motionnodebuilder.h"
#include "animgraphdoclib/motionmatching/motionparameters.h"
#include "animgraphdoclib/nodes/sequenceuser.h"
#include "animgraphdoclib/paramspans.h"

class CMotionGraph; // animgraph/motionmatching/motiongraph.h

class CAnimGraphDoc_MotionItem : public CAnimGraphDoc_Object,
                                 public IAnimGraphDoc_TagSpanContainer,
                                 public IAnimGraphDoc_ParamSpanContainer {
public:
    FIELDS(CAnimGraphDoc_MotionItem)
    FIELD(CAnimGraphDoc_MotionParameterManager, m_paramManager)
    FIELD(TagSpans, m_blockSpans) // where the motion is never entered; may hold null
    FIELD(TagSpans, m_tagSpans)
    FIELD(ParamSpans, m_paramSpans)
    FIELD(bool, m_bLoop)
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_MotionItem)

    virtual CUtlString GetName() const = 0;
    virtual void CollectSequences(AnimGraphDocSequenceUses& uses) const = 0;
    // Null when the motion can't be played; the log then says why. Messages are about the node that has the motion,
    // where it isn't the motion's own fault.
    virtual CSmartPtr<CMotionGraph> BuildMotionGraph(CAnimGraphDoc_CompileContext& context,
                                                     const Reflection::Object& node) const = 0;

    TagSpans& GetTagSpans() override { return m_tagSpans; }
    ParamSpans& GetParamSpans() override { return m_paramSpans; }
    void AddBlockSpan(float startCycle, float duration);

    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override; // without the motion's own parameters

protected:
    CSmartPtr<CMotionGraph> CreateMotionGraph(CAnimGraphDoc_CompileContext& context) const; // without a root
};

class CAnimGraphDoc_SequenceMotionItem final : public CAnimGraphDoc_MotionItem {
public:
    FIELDS(CAnimGraphDoc_SequenceMotionItem)
    FIELD(CUtlString, m_sequenceName)
    END_FIELDS

    CUtlString GetName() const override { return m_sequenceName.IsEmpty() ? "<Invalid Clip>" : m_sequenceName; }
    void CollectSequences(AnimGraphDocSequenceUses& uses) const override { uses.Add(GetName()); }
    CSmartPtr<CMotionGraph> BuildMotionGraph(CAnimGraphDoc_CompileContext& context,
                                             const Reflection::Object& node) const override;
};

// --- Motion graphs --------------------------------------------------------------------------------------

// Its nodes choose from the motion's parameters instead of the graph's.
class CAnimGraphDoc_MotionNodeManager : public CAnimGraphDoc_NodeManager {
public:
    FIELDS(CAnimGraphDoc_MotionNodeManager)
    END_FIELDS

    std::vector<const Reflection::CTypeInfo*> GetCreatableNodeTypes(bool includeDeprecated) const override;
};

class CAnimGraphDoc_GraphMotionItem final : public CAnimGraphDoc_MotionItem {
public:
    FIELDS(CAnimGraphDoc_GraphMotionItem)
    FIELD(CUtlString, m_name, "New Graph")
    FIELD(CAnimGraphDoc_MotionNodeManager, m_nodeManager)
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_GraphMotionItem)

    CAnimGraphDoc_GraphMotionItem() { LinkParts(); }
    CAnimGraphDoc_GraphMotionItem(const CAnimGraphDoc_GraphMotionItem&) = default;
    CAnimGraphDoc_GraphMotionItem& operator=(const CAnimGraphDoc_GraphMotionItem&) = default;

    CUtlString GetName() const override { return m_name; }
    void CollectSequences(AnimGraphDocSequenceUses& uses) const override;
    CSmartPtr<CMotionGraph> BuildMotionGraph(CAnimGraphDoc_CompileContext& context,
                                             const Reflection::Object& node) const override;
    void LinkParts() override { m_nodeManager.SetParamProvider(&m_paramManager); }
};
