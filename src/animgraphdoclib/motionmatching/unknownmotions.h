/*
 * Gives motions and metrics of unknown classes the methods that their bases ask for, so that a
 * document can hold them beside the known ones. They have no sequences and no features to offer,
 * but still tell which ids they use, and compiling them is an error.
 */
#pragma once
// Motions and metrics of classes that this version doesn't know.

#include "animgraphdoclib/motionmatching/motionitems.h"
#include "animgraphdoclib/motionmatching/motionmetric.h"
#include "animgraphdoclib/unknownclasses.h"

class CAnimGraphDoc_UnknownMotionItem final : public CAnimGraphDoc_MotionItem {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownMotionItem)
    CUtlString GetName() const override { return "Unknown"; }
    // Which of the stored values name a sequence can't be told without knowing the class, so none
    // are reported.
    void CollectSequences(AnimGraphDocSequenceUses&) const override {}
    CSmartPtr<CMotionGraph> BuildMotionGraph(CAnimGraphDoc_CompileContext& context,
                                             const Reflection::Object& node) const override; // an error
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { CollectUnknownIDs(*this, used); }
};

class CAnimGraphDoc_UnknownMotionMetric final : public CAnimGraphDoc_MotionMetric {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownMotionMetric)
    int GetDimensionCount() const override { return 0; }
    // With a dimension count of 0 there is no room for features, so nothing is written.
    void ComputeFeatures(CMotionSampleContext&, float, std::span<float>) const override {}
    CMotionMetricEvaluator* MakeEvaluator(const MotionMetricSource& source) const override; // an error
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { CollectUnknownIDs(*this, used); }
};
