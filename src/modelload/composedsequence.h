#pragma once
// Sequences that are made of several animations: blended along pose parameters, and with others on top.

#include "animgraph/bonesetup/bonesetup.h"

// A pose parameter along which clips stand.
struct SequenceAxis_t {
    int m_nParameter = -1;            // of the model
    CUtlVector<float> m_Values = {0}; // where each clip plays alone, ascending
};

// Another sequence that plays on top: fully from the peak to the tail, and less towards start and end. With the same
// start and end it always plays, in step.
struct SequenceLayer_t {
    int m_nSequence = -1;
    int m_nParameter = -1; // the range is that of this pose parameter; -1: of the cycle. Both run from 0 to 1
    float m_flStart = 0, m_flPeak = 0, m_flTail = 0, m_flEnd = 0;
    bool m_bSpline = false;
    bool m_bCrossfade = false;  // what fades out makes room for what is below
    bool m_bFullWeight = false; // also while the sequence itself is faded
    bool m_bLocal = false;      // changes the pose of the sequence, before that is put on others
};

struct SequenceIKLock_t {
    int m_nBone = -1; // where the limb ends
    float m_flWeight = 1, m_flRotationWeight = 1;
    bool m_bPositiveAxis = true; // the bones of the limb point along X
};

struct SequencePart_t {
    enum Kind {
        CLIP,       // frames, as they are
        SEQUENCE,   // what a sequence makes of what plays already, with all that belongs to it
        CHANGE,     // only how that differs from what plays already
        DIFFERENCE, // a sequence whose frames are differences, though it isn't marked as one
    } m_nKind = CLIP;
    int m_nNumber = -1; // of the clip or sequence in the model
};

struct SequenceParts_t {
    // Row by row. Without any, only the layers play.
    CUtlVector<SequencePart_t> m_Parts{};
    bool m_bHasFrames = false; // else it only changes what plays already
    SequenceAxis_t m_Rows{}, m_Columns{};

    enum Mode { BLEND, ADD, WORLD_SPACE } m_nMode = BLEND; // how it is put on what plays already
    int m_nWeightList = 0;

    enum Cycle { AS_PLAYED, FROM_PARAMETER, FROM_TIME } m_nCycle = AS_PLAYED;
    int m_nCycleParameter = -1;

    CUtlVector<SequenceLayer_t> m_Layers{};
    float m_flLayerOffset = 0;      // ranges of layers within the cycle count from so much before it
    CUtlVector<int> m_AutoLayers{}; // sequences that play on everything, unless it is part of something else
    CUtlVector<SequenceIKLock_t> m_IKLocks{};
    CUtlVector<SequenceIKLock_t> m_CommonLocks{}; // of all parts, so that their limbs also stay between two of them

    // A clip whose frames are all that it shows, but for how it is put on others.
    bool HasOnlyClip() const {
        return m_Parts.Count() == 1 && m_Parts[0].m_nKind == SequencePart_t::CLIP && m_nCycle == AS_PLAYED &&
               m_Layers.empty() && m_IKLocks.empty();
    }
    bool IsOneClip() const { // which plays as it is
        return HasOnlyClip() && m_nMode == BLEND && m_nWeightList == 0 && m_AutoLayers.empty();
    }
};

class CComposedSequence final : public CModelSequence {
public:
    CComposedSequence(SequenceInfo_t info, SequenceParts_t parts)
        : CModelSequence(std::move(info)), m_Parts(std::move(parts)) {}
    void Record(CAnimationBucket& bucket, float cycle, float weight) const override;

private:
    void RecordAll(CAnimationBucket& bucket, float cycle, float weight, bool isPart) const;
    void RecordParts(CAnimationBucket& bucket, const CAnimationBucket& below, float cycle) const;
    void RecordLayer(const SequenceLayer_t& layer, CAnimationBucket& bucket, float cycle, float weight) const;

    const SequenceParts_t m_Parts;
};
