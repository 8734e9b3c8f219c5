#pragma once
// A motion that can be chosen: an animation, or a blend of several that depends on parameters.
//
// Motion graphs remember nothing. Who plays one says where in the motion a character is.

#include "animgraph/ids.h"
#include "animgraph/movement/footmotion.h"
#include "animgraph/movement/motionconfig.h"
#include "animgraph/parameters/paramspans.h"
#include "animgraph/tags/tags.h"
#include "morv0/refcount.h"
#include "reflection/typeinfo.h"

class CAnimUpdateContext;
class CModel;
class CMotionGraph;
class CPoseRecipe;

inline constexpr int kMaxMotionParameters = 4;

struct MotionGraphSampleContext {
    const CModel* m_pModel; // may be null
    const CMotionGraph& m_Graph;
    const CMotionGraphConfig& m_Config; // the parameters, and the duration
    CycleStep m_Step;                   // where it is now, and where it came from
};

class CMotionNode : public Reflection::Object, public CRefMT {
public:
    FIELDS(CMotionNode)
    FIELD(CUtlString, m_name)
    FIELD(AnimNodeID, m_id)
    END_FIELDS

    virtual CPoseHandle RecordPoseOperations(const MotionGraphSampleContext& sample, CPoseRecipe& recipe) const = 0;
    // Fires what lies on the way.
    virtual void Update(const MotionGraphSampleContext& sample, CAnimUpdateContext& context) const = 0;
    virtual CRootMotion GetMovement(const MotionGraphSampleContext& sample) const = 0;
    virtual void GetFootMotion(const MotionGraphSampleContext& sample, const PositionAndYaw_t& root,
                               CFootMotionArray& feet) const = 0;
    virtual float GetDuration(const CModel* model, std::span<const float, kMaxMotionParameters> parameters) const = 0;

protected:
    CMotionNode() = default;
    CAnimNodePath GetPath() const;
};

class CMotionNodeSequence final : public CMotionNode {
public:
    FIELDS(CMotionNodeSequence)
    FIELD(CUtlVector<TagSpan_t>, m_tags)
    FIELD(int32_t, m_hSequence, -1)
    FIELD(float, m_flPlaybackSpeed, 1) // below 0 it plays backwards
    END_FIELDS

    CPoseHandle RecordPoseOperations(const MotionGraphSampleContext& sample, CPoseRecipe& recipe) const override;
    void Update(const MotionGraphSampleContext& sample, CAnimUpdateContext& context) const override;
    CRootMotion GetMovement(const MotionGraphSampleContext& sample) const override;
    void GetFootMotion(const MotionGraphSampleContext& sample, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    float GetDuration(const CModel* model, std::span<const float, kMaxMotionParameters> parameters) const override;

private:
    CycleStep GetStep(const MotionGraphSampleContext& sample) const; // in the animation
};

struct MotionBlendItem {
    FIELDS(MotionBlendItem)
    FIELD(CSmartPtr<CMotionNode>, m_pChild)
    FIELD(float, m_flKeyValue) // of the parameter, where the child plays alone
    END_FIELDS
};

// Plays one or two of its children, by the value of a parameter.
class CMotionNodeBlend1D final : public CMotionNode {
public:
    FIELDS(CMotionNodeBlend1D)
    FIELD(CUtlVector<MotionBlendItem>, m_blendItems)
    FIELD(int32_t, m_nParamIndex, -1)
    END_FIELDS

    CPoseHandle RecordPoseOperations(const MotionGraphSampleContext& sample, CPoseRecipe& recipe) const override;
    void Update(const MotionGraphSampleContext& sample, CAnimUpdateContext& context) const override;
    CRootMotion GetMovement(const MotionGraphSampleContext& sample) const override;
    void GetFootMotion(const MotionGraphSampleContext& sample, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    float GetDuration(const CModel* model, std::span<const float, kMaxMotionParameters> parameters) const override;

    struct Share {
        const CMotionNode* child = nullptr; // null: nothing plays here
        float weight = 0;
    };
    // The child with the lower value first.
    std::array<Share, 2> FindBlendPair(std::span<const float, kMaxMotionParameters> parameters) const;
};

class CMotionGraph : public CRefMT {
public:
    FIELDS(CMotionGraph)
    FIELD(CParamSpanUpdater, m_paramSpans)
    FIELD(CUtlVector<TagSpan_t>, m_tags)
    FIELD(CSmartPtr<CMotionNode>, m_pRootNode) // null: it has no pose, no movement and no duration
    FIELD(int32_t, m_nParameterCount)
    FIELD(int32_t, m_nConfigStartIndex, -1) // of the first of its configurations in the group
    FIELD(int32_t, m_nConfigCount, -1)
    FIELD(bool, m_bLoop)
    END_ROOT

    // Fires tags and events between the two cycles.
    void Update(const MotionGraphSampleContext& sample, CAnimUpdateContext& context) const;
    void UpdateParamSpans(const MotionGraphSampleContext& sample, CAnimUpdateContext& context) const;
    CPoseHandle RecordPoseOperations(const MotionGraphSampleContext& sample, CPoseRecipe& recipe) const;
    CRootMotion GetMovement(const MotionGraphSampleContext& sample) const;
    void GetFootMotion(const MotionGraphSampleContext& sample, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const;
    // -1 without a root.
    float GetDuration(const CModel* model, std::span<const float, kMaxMotionParameters> parameters) const;
};

// Made in an editor of blends, where the other kind is made of single animations.
class CEditableMotionGraph : public CMotionGraph {
public:
    FIELDS(CEditableMotionGraph)
    END_FIELDS
};
