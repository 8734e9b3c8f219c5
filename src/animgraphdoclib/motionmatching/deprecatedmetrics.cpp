// Metrics that only old files have. They kept the ends of motions from being entered, which blocked spans do now.

#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/motionmatching/motionmatchingnode.h"
#include "feetofmodel.h"
#include "modeldata/model.h"
#include "motionmetrics.h"
#include "motionsample.h"
#include "reflection/attributes.h"

#include <algorithm>
#include <cmath>

// METRIC passes this as .reflect, so a class declared with that macro carries the attribute
// without further code.
static void Reflect(Reflection::CTypeInfo& type) { type.AddAttribute(Attribute::Deprecated()); }

#define METRIC(Class, label_, category)                                                                                \
    REFLECTED_CLASS(Class, CAnimGraphDoc_MotionMetric, .label = label_, .flags = category, .reflect = Reflect)
METRIC(CAnimGraphDoc_BlockSelectionMetric, "Block Selection Metric", MOTION_METRIC_FILTER)
METRIC(CAnimGraphDoc_StepsRemainingMetric, "Steps Remaining Metric", MOTION_METRIC_FILTER)
METRIC(CAnimGraphDoc_TimeRemainingMetric, "Time Remaining Metric", MOTION_METRIC_FUTURE)

// Calls `convert(motion, sequence)` for all single animations that end. False, and nothing is called, when the model
// lacks one of them: it may only have another name where the graph is used.
template <class Convert>
static bool ForEachEndingSequence(const CAnimGraphDoc_MotionMatchingNode& node, const CModel& model, Convert convert) {
    // A node outside a graph has no path to collect names along, and the map then stays empty.
    const CAnimGraphDoc_Graph* graph = node.GetGraph();
    const AnimNameMap names = graph ? GetAnimNames(*graph, GetNodePath(*graph, node)) : AnimNameMap();
    // Gathers the matches before converting any. If spans were added during the search, a missing
    // sequence further on would leave them in place while the metric stays too, and the next
    // attempt would add them again.
    std::vector<std::pair<CAnimGraphDoc_SequenceMotionItem*, const ISequence*>> found;
    for (const CSmartPtr<CAnimGraphDoc_MotionItemGroup>& group : node.m_groups) {
        if (!group) continue;
        for (const CSmartPtr<CAnimGraphDoc_MotionItem>& motion : group->m_motions) {
            auto* item = dynamic_cast<CAnimGraphDoc_SequenceMotionItem*>(motion.Get());
            // Null entries and motion graphs fail the cast. A looping motion has no end to block.
            if (!item || item->m_bLoop) continue;
            const int index = model.LookupSequence(FindAnimName(names, item->GetName()));
            if (!model.IsValidSequence(index)) return false;
            found.push_back({item, &model.GetSequence(index)});
        }
    }
    // The callbacks may divide by the duration, so a sequence without length gets no span. It
    // doesn't make the conversion fail either.
    for (const auto& [item, sequence] : found)
        if (sequence->GetDuration() > 0) convert(*item, *sequence);
    return true;
}

// --- Time -----------------------------------------------------------------------------------------------

CMotionMetricEvaluator* CAnimGraphDoc_TimeRemainingMetric::MakeEvaluator(const MotionMetricSource&) const {
    auto* evaluator = new CTimeRemainingMetricEvaluator;
    CopySettings(*this, *evaluator);
    return evaluator;
}

// A motion of 2 seconds at cycle 0.75 has 2 - 2 * 0.75 = 0.5 seconds left. A looping one never
// runs out and gets the maximum.
void CAnimGraphDoc_TimeRemainingMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                        std::span<float> out) const {
    const float duration = sample.GetDuration();
    out[0] = sample.IsLooping() ? m_flMaxTimeRemaining : duration - duration * cycle;
    // Above the maximum, differences no longer matter: with a maximum of 1, both 3 and 1.5 seconds
    // left become 1.
    if (m_bMatchByTimeRemaining) out[0] = std::min(out[0], m_flMaxTimeRemaining);
}

bool CAnimGraphDoc_TimeRemainingMetric::ConvertDeprecated(const CAnimGraphDoc_MotionMatchingNode& node,
                                                          const CModel* model) const {
    // Without the filter there is nothing to block, so the metric can go even when there is no
    // model.
    if (!m_bFilterByTimeRemaining) return true;
    auto convert = [&](CAnimGraphDoc_SequenceMotionItem& motion, const ISequence& sequence) {
        const float duration = sequence.GetDuration();
        // Blocks the last m_flMinTimeRemaining seconds, given as fractions of the motion. For 0.5
        // of 2 seconds the span starts at 0.75 and is 0.25 long. For 3 of 2 seconds the limits
        // give 0 and 1, which blocks the whole motion.
        motion.AddBlockSpan(std::max((duration - m_flMinTimeRemaining) / duration, 0.0f),
                            std::min(m_flMinTimeRemaining, duration) / duration);
    };
    return model && ForEachEndingSequence(node, *model, convert);
}

// --- Steps ----------------------------------------------------------------------------------------------

CMotionMetricEvaluator* CAnimGraphDoc_StepsRemainingMetric::MakeEvaluator(const MotionMetricSource& source) const {
    auto* evaluator = new CStepsRemainingMetricEvaluator;
    // Must choose among feet of the same name as ConvertDeprecated does, or the two would go by
    // the steps of different feet.
    evaluator->m_footIndices = FindFeet(*source.context.GetModel(), m_feet, SameFootName::Last);
    CopySettings(*this, *evaluator);
    return evaluator;
}

// Gives one of two values instead of counting steps: the wanted minimum where enough of the motion
// is left, and 0 for a motion that stays in place or is in the last fifth of its length without
// looping.
void CAnimGraphDoc_StepsRemainingMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                         std::span<float> out) const {
    const bool travels = sample.GetRootMotion(0, 1).m_deltaTransform.Position().LengthSqr() > 0;
    const bool isEnding = !sample.IsLooping() && cycle >= 0.8f;
    out[0] = travels && !isEnding ? m_flMinStepsRemaining : 0;
}

// When the feet touch the ground, in ascending order.
static std::vector<float> GetStanceCycles(const ISequence& sequence, const CUtlVector<int32_t>& feet) {
    std::vector<float> cycles;
    const std::span<const CFootMotion> motions = sequence.GetFootMotions();
    for (int foot : feet) {
        // FindFeet gives -1 for a foot that the model lacks, and a sequence may have motions for
        // fewer feet than asked for.
        if (foot < 0 || size_t(foot) >= motions.size()) continue;
        for (const CFootStride& stride : motions[foot].m_strides) {
            const float stance = stride.m_definition.m_stanceCycle.m_flCycle;
            // A stance at the very end is left out only together with a lift cycle of -1; with
            // another lift cycle it counts.
            const bool isLast = stance == 1 && stride.m_definition.m_footLiftCycle.m_flCycle == -1;
            if (stance >= 0 && !isLast) cycles.push_back(stance);
        }
    }
    // The strides were read foot by foot. Stances at 0.2 and 0.7 for one foot and 0.45 and 0.95
    // for the other only now become 0.2, 0.45, 0.7, 0.95, which the caller needs to count back
    // from the end.
    std::ranges::sort(cycles);
    return cycles;
}

bool CAnimGraphDoc_StepsRemainingMetric::ConvertDeprecated(const CAnimGraphDoc_MotionMatchingNode& node,
                                                           const CModel* model) const {
    if (!model) return false;
    const CUtlVector<int32_t> feet = FindFeet(*model, m_feet, SameFootName::Last);
    // Part of a step counts as a whole one, so 1.5 becomes 2.
    const float steps = std::ceil(m_flMinStepsRemaining);
    auto convert = [&](CAnimGraphDoc_SequenceMotionItem& motion, const ISequence& sequence) {
        if (sequence.GetMovement(0, 1).Position().LengthSqr() == 0) return;
        const std::vector<float> cycles = GetStanceCycles(sequence, feet);
        // Also keeps the index below between 1 and the last stance. The negated form makes a NaN
        // return here as well.
        if (!(steps > 0 && steps < float(cycles.size()))) return;
        // With stances at 0.2, 0.45, 0.7 and 0.95 and 2 steps, this takes index 4 - 2 = 2. The
        // span starts at 0.7 and covers the remaining 0.3.
        const float start = cycles[cycles.size() - size_t(steps)];
        motion.AddBlockSpan(start, 1 - start);
    };
    return ForEachEndingSequence(node, *model, convert);
}

// --- Blocks ---------------------------------------------------------------------------------------------

CMotionMetricEvaluator* CAnimGraphDoc_BlockSelectionMetric::MakeEvaluator(const MotionMetricSource&) const {
    return new CBlockSelectionMetricEvaluator;
}
void CAnimGraphDoc_BlockSelectionMetric::ComputeFeatures(CMotionSampleContext&, float, std::span<float> out) const {
    // The same for each sample, so this value can't tell one from another.
    out[0] = 0;
}
bool CAnimGraphDoc_BlockSelectionMetric::ConvertDeprecated(const CAnimGraphDoc_MotionMatchingNode&,
                                                           const CModel*) const {
    // Adds no spans, so it needs neither the motions nor a model to be done.
    return true;
}
