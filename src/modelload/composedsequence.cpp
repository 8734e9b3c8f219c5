/*
 * Records the operations that pose a sequence made of parts and layers. Record settles the cycle
 * and the locks of the limbs, then RecordAll builds the sequence's own pose in a separate bucket,
 * with the local layers on it. That pose is merged into the caller's bucket, and the other layers
 * and the auto layers follow on top. Parts are chosen and blended by two pose parameters, so the
 * bucket's owner has to hold their values before anything is recorded.
 */
#include "modelload/composedsequence.h"

#include <algorithm>
#include <cmath>

// From 0 to 1 within its range.
static float GetFraction(const CAnimationBucket& bucket, int parameter) {
    // An index that the model doesn't have, such as the default of -1, counts as 0.
    const std::span<const float> values = bucket.GetOwner().GetPoseParameters();
    return parameter >= 0 && parameter < int(values.size()) ? values[parameter] : 0;
}

// --- Blends ---------------------------------------------------------------------------------------------

// The two neighbours of the parameter's value, and how far it is from the first one to the second.
struct AxisPlace_t {
    int from = 0, to = 0;
    float share = 0;
};

// Looks for the first value that is greater. With values 0, 10 and 30, a parameter of 15 gives
// from 1, to 2 and a share of 0.25. Below the first or from the last on, one clip plays alone. The
// division is by more than zero, as values[to] is greater than the parameter and the value before
// it is not.
static AxisPlace_t FindPlace(const SequenceAxis_t& axis, float value) {
    const CUtlVector<float>& values = axis.m_Values;
    const int to = int(std::ranges::upper_bound(values, value) - values.begin());
    if (to == 0) return {};
    if (to == values.Count()) return {to - 1, to - 1};
    return {to - 1, to, (value - values[to - 1]) / (values[to] - values[to - 1])};
}

// A clip ignores what is below. The other kinds start from a copy of it, because the called
// sequence may build on what plays already.
static void RecordPart(const SequencePart_t& part, CAnimationBucket& bucket, const CAnimationBucket& below,
                       float cycle) {
    if (part.m_nKind == SequencePart_t::CLIP) return bucket.FetchCycle(part.m_nNumber, cycle);
    const bool isDifference = part.m_nKind == SequencePart_t::DIFFERENCE;
    // What is recorded on differences is itself a difference, so the kind of `below` is passed on.
    bucket.Begin(isDifference || below.IsDifference());
    bucket.Copy(below);
    if (isDifference) bucket.Subtract(below, 0); // nothing is changed yet
    bucket.CallSequence(part.m_nNumber, cycle, 1);
    // Taking away what was there before leaves what the sequence has added.
    if (part.m_nKind == SequencePart_t::CHANGE) bucket.Subtract(below, 0);
}

// Blends up to four parts: first two columns within a row, then two such rows. Parts lie row by
// row, so with 3 columns, row 1 and column 2 is part 5. There have to be as many parts as rows
// times columns.
void CComposedSequence::RecordParts(CAnimationBucket& bucket, const CAnimationBucket& below, float cycle) const {
    const CBoneSetup& setup = bucket.GetOwner();
    const AxisPlace_t row = FindPlace(m_Parts.m_Rows, setup.GetPoseParameter(m_Parts.m_Rows.m_nParameter));
    const AxisPlace_t column = FindPlace(m_Parts.m_Columns, setup.GetPoseParameter(m_Parts.m_Columns.m_nParameter));
    const auto fetchRow = [&](CAnimationBucket& target, int number) {
        const int first = number * m_Parts.m_Columns.m_Values.Count();
        RecordPart(m_Parts.m_Parts[first + column.from], target, below, cycle);
        // With a share of 0, the second neighbour would add nothing, so it isn't recorded.
        if (column.share <= 0) return;
        CAnimationBucket other(bucket.GetOwner());
        RecordPart(m_Parts.m_Parts[first + column.to], other, below, cycle);
        target.Slerp(other, 0, column.share);
    };
    fetchRow(bucket, row.from);
    if (row.share <= 0) return;
    CAnimationBucket other(bucket.GetOwner());
    fetchRow(other, row.to);
    bucket.Slerp(other, 0, row.share);
}

// --- Layers ---------------------------------------------------------------------------------------------

void CComposedSequence::RecordLayer(const SequenceLayer_t& layer, CAnimationBucket& bucket, float cycle,
                                    float weight) const {
    // Leaving here also keeps the divisions below from a range of zero length.
    if (layer.m_flStart >= layer.m_flEnd) {
        bucket.CallSequence(layer.m_nSequence, cycle, layer.m_bFullWeight ? 1 : weight);
        return;
    }
    // A pose parameter goes before the offset. With an offset of 0.25, a cycle of 0.9 becomes 1.15
    // and wraps to 0.15.
    float place = cycle;
    if (layer.m_nParameter >= 0)
        place = GetFraction(bucket, layer.m_nParameter);
    else if (m_Parts.m_flLayerOffset > 0)
        place += m_Parts.m_flLayerOffset, place -= std::floor(place);
    if (place < layer.m_flStart || place > layer.m_flEnd) return;
    // With start 0.2, peak 0.4, tail 0.6 and end 1, a place of 0.3 gives 0.5 and one of 0.9 gives
    // 0.25. Where the peak is at the start or the tail at the end, that branch isn't reached, so
    // nothing is divided by zero.
    float share = 1;
    if (place < layer.m_flPeak)
        share = (place - layer.m_flStart) / (layer.m_flPeak - layer.m_flStart);
    else if (place > layer.m_flTail)
        share = (layer.m_flEnd - place) / (layer.m_flEnd - layer.m_flTail);
    // Eases in and out: 0.25 becomes about 0.16, while 0, 0.5 and 1 stay.
    if (layer.m_bSpline) share = share * share * (3 - 2 * share);
    float layerWeight = layer.m_bFullWeight ? share : share * weight;
    // With a share and a weight of 0.5 each, this gives 0.25 / 0.75, a third. The test for a
    // weight above 0 avoids 0 / 0 when the sequence has its full weight.
    if (layer.m_bCrossfade && place > layer.m_flTail && layerWeight > 0)
        layerWeight = share * weight / (1 - weight + share * weight);
    if (layerWeight > 0)
        bucket.CallSequence(
            layer.m_nSequence, (place - layer.m_flStart) / (layer.m_flEnd - layer.m_flStart), layerWeight);
}

// Where they are now, if they are anywhere.
static bool LockLimbs(std::span<const SequenceIKLock_t> locks, CAnimationBucket& bucket, float weight) {
    // Differences have no place at which a limb could be held. The result tells the caller whether
    // there is anything to restore.
    if (locks.empty() || bucket.IsDifference()) return false;
    for (const SequenceIKLock_t& lock : locks)
        bucket.IKLockInPlace(
            lock.m_nBone, lock.m_flWeight * weight, lock.m_flRotationWeight * weight, lock.m_bPositiveAxis);
    return true;
}

// The cycle is replaced before anything is recorded, so parts, layers and auto layers all get the
// same one.
void CComposedSequence::Record(CAnimationBucket& bucket, float cycle, float weight) const {
    const std::vector<BoneSetupOp_t>& operations = bucket.GetOwner().GetOperations();
    const bool isPart = !operations.empty() && operations.back().m_nDepth > 0; // the last one calls this sequence
    if (m_Parts.m_nCycle == SequenceParts_t::FROM_PARAMETER) cycle = GetFraction(bucket, m_Parts.m_nCycleParameter);
    // A setup parameter of 5 and a duration of 2 make 2.5 loops, so the cycle is 0.5. Without a
    // duration, the cycle stays as given.
    if (m_Parts.m_nCycle == SequenceParts_t::FROM_TIME && GetDuration() > 0) {
        const float loops = bucket.GetOwner().GetSetupParameter() / GetDuration();
        cycle = loops - std::floor(loops);
    }
    if (!LockLimbs(m_Parts.m_IKLocks, bucket, weight)) return RecordAll(bucket, cycle, weight, isPart);
    // Layers may have locks of their own, which end earlier.
    CAnimationBucket unlocked(bucket.GetOwner());
    // Everything is recorded on a copy and put back before the limbs are restored, so these locks
    // act on the finished pose.
    unlocked.Begin(false);
    unlocked.Copy(bucket);
    RecordAll(unlocked, cycle, weight, isPart);
    bucket.Copy(unlocked);
    bucket.IKRestoreAll();
}

// Without parts there is no pose of its own to merge, and all layers play straight on the bucket.
void CComposedSequence::RecordAll(CAnimationBucket& bucket, float cycle, float weight, bool isPart) const {
    if (!m_Parts.m_Parts.empty()) {
        CAnimationBucket own(bucket.GetOwner());
        RecordParts(own, bucket, cycle);
        for (const SequenceLayer_t& layer : m_Parts.m_Layers)
            if (layer.m_bLocal) RecordLayer(layer, own, cycle, 1);
        // Set before the merge and restored right after it, so that the limbs stay where they were
        // before the merge, while the layers below can still move them.
        const bool hasLocks = LockLimbs(m_Parts.m_CommonLocks, bucket, weight);
        switch (m_Parts.m_nMode) {
        case SequenceParts_t::BLEND: bucket.Slerp(own, m_Parts.m_nWeightList, weight); break;
        case SequenceParts_t::ADD: bucket.Add(own, m_Parts.m_nWeightList, weight); break;
        case SequenceParts_t::WORLD_SPACE: bucket.Worldspace(own, m_Parts.m_nWeightList, weight); break;
        }
        if (hasLocks) bucket.IKRestoreAll();
    }
    // Local ones have already changed the sequence's own pose, unless there was none.
    for (const SequenceLayer_t& layer : m_Parts.m_Layers)
        if (!layer.m_bLocal || m_Parts.m_Parts.empty()) RecordLayer(layer, bucket, cycle, weight);
    if (!isPart)
        for (const int sequence : m_Parts.m_AutoLayers) bucket.CallSequence(sequence, cycle, weight);
}
