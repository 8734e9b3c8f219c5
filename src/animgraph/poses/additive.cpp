/*
 * Does the arithmetic of poses that are differences, bone by bone, and wraps it in operations for
 * a recipe. AddPose and SubtractPose change their first pose in place, so the operations ask for
 * that one as writable and for the second one only to read. The constructors count both uses,
 * which the evaluation relies on when it decides whether a pose may be changed without a copy. The
 * blend of differences does its own arithmetic and keeps its transforms in the instance data of
 * the graph, from one run to the next.
 */
#include "animgraph/poses/additive.h"

#include "animgraph/updatecontext.h"

REFLECTED_CLASS(CAddPoseOperation, CPoseOperation)
REFLECTED_CLASS(CSubtractPoseOperation, CPoseOperation)
REFLECTED_CLASS(CDifferenceBlendPoseOperation, CPoseOperation)

static Quaternion Inverse(const Quaternion& q) { return InvertCTransform({{}, 1, q}).orientation; }

static Quaternion GetParentRotation(const CAnimPose& pose, int bone) {
    // A bone without a parent has the axes of the model, hence no rotation.
    const int parent = pose.GetSkeleton()->m_parents[bone];
    return parent < 0 ? Quaternion() : pose.GetModelSpaceTransform(parent).orientation;
}

static int GetCommonBoneCount(const CAnimPose& a, const CAnimPose& b) {
    // The first pose is the one that is written, so its LOD sets the limit. Bones past the count
    // stay as they are.
    return std::min(a.GetLODBoneCount(), b.GetBoneCount());
}

template <class Function> static void ChangeMorphs(CAnimPose& pose, const CAnimPose& other, Function function) {
    const std::span<float> morphs = pose.WriteMorphWeights();
    const std::span<const float> others = other.GetMorphWeights();
    // Weights that only one of the poses has are left alone.
    for (size_t i = 0; i < std::min(morphs.size(), others.size()); ++i) morphs[i] = function(morphs[i], others[i]);
}

void AddPose(CAnimPose& base, const CAnimPose& difference, AdditiveMode mode, bool morphs) {
    const int count = GetCommonBoneCount(base, difference);
    const std::span<const CTransform> added = difference.GetLocalTransforms();
    if (mode == AdditiveMode::ModelSpace) {
        for (int i = 0; i < count; ++i) { // parents first: each bone turns with those above it
            const CTransform& bone = base.GetLocalTransforms()[i];
            // Read from the base as changed so far, so the parent already has its own difference.
            const Quaternion parent = GetParentRotation(base, i), inverse = Inverse(parent);
            // Brings the turn from the axes of the model into those of the parent. In the model
            // the bone then has parent * inverse * added * parent * bone = added * (parent *
            // bone). With a parent turned 90 degrees about z, a turn about the model's x becomes
            // one about the parent's -y.
            const Quaternion turn = QuaternionMultiply(QuaternionMultiply(inverse, added[i].orientation), parent);
            base.SetLocalTransform(i,
                                   {bone.position + QuaternionRotate(inverse, added[i].position),
                                    1,
                                    QuaternionMultiply(turn, bone.orientation)});
        }
    } else if (const std::span<CTransform> bones = base.WriteLocalTransforms(); mode == AdditiveMode::WholeTransforms) {
        ConcatCTransformArrays(bones.data(), added.data(), bones.data(), uint32_t(count));
    } else {
        for (int i = 0; i < count; ++i) {
            // Positions add up in the axes of the parent, whatever the rotations are: (10, 0, 0)
            // and (0, 2, 0) give (10, 2, 0).
            bones[i].position += added[i].position;
            bones[i].orientation = QuaternionMultiply(bones[i].orientation, added[i].orientation);
        }
    }
    if (morphs) ChangeMorphs(base, difference, std::plus());
}

void SubtractPose(CAnimPose& pose, const CAnimPose& reference, AdditiveMode mode, bool morphs) {
    const int count = GetCommonBoneCount(pose, reference);
    const std::span<const CTransform> taken = reference.GetLocalTransforms();
    if (mode == AdditiveMode::ModelSpace) {
        // This relies on parents having lower indices than their children. Were a parent written
        // first, its children would get the rotation of a difference instead of that of the pose.
        for (int i = count; i-- > 0;) { // children first: each bone is seen as it was
            const CTransform& bone = pose.GetLocalTransforms()[i];
            const Quaternion parent = GetParentRotation(pose, i);
            // What the bone turns beyond the reference, in the axes of the parent. The lines below
            // bring it and the move into those of the model: under a parent turned 90 degrees
            // about z, a move of 2 along x becomes (0, 2, 0).
            const Quaternion turn = QuaternionMultiply(bone.orientation, Inverse(taken[i].orientation));
            pose.SetLocalTransform(i,
                                   {QuaternionRotate(parent, bone.position - taken[i].position),
                                    1,
                                    QuaternionMultiply(QuaternionMultiply(parent, turn), Inverse(parent))});
        }
    } else {
        const std::span<CTransform> bones = pose.WriteLocalTransforms();
        for (int i = 0; i < count; ++i) {
            if (mode == AdditiveMode::WholeTransforms) {
                bones[i] = ConcatCTransforms(bones[i], InvertCTransform(taken[i]));
                continue;
            }
            bones[i].position -= taken[i].position;
            // The inverse of the reference goes on the left because AddPose multiplies the
            // difference on the right: reference * (inverse * bone) is the bone again.
            bones[i].orientation = QuaternionMultiplyScaledLeft(-1, taken[i].orientation, bones[i].orientation);
        }
    }
    if (morphs) ChangeMorphs(pose, reference, std::minus());
}

// --- The operations -------------------------------------------------------------------------------------

CAddPoseOperation::CAddPoseOperation(CPoseRecipe& recipe, CPoseHandle base, CPoseHandle difference, AdditiveMode mode)
    : m_hBase(base), m_hDifference(difference), m_eMode(mode) {
    // One use for each request in Execute. If both handles name the same step, the count of 2
    // makes the first request copy the pose, and the second still finds the original.
    recipe.Use(base);
    recipe.Use(difference);
}

CSmartPtr<CAnimPose> CAddPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hBase);
    if (CSmartPtr<const CAnimPose> difference = context.GetPose(m_hDifference))
        AddPose(*pose, *difference, m_eMode, context.AreMorphsWanted());
    return pose;
}

CSubtractPoseOperation::CSubtractPoseOperation(CPoseRecipe& recipe, CPoseHandle pose, CPoseHandle reference,
                                               AdditiveMode mode)
    : m_hPose(pose), m_hReference(reference), m_eMode(mode) {
    recipe.Use(pose);
    recipe.Use(reference);
}

CSmartPtr<CAnimPose> CSubtractPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hPose);
    if (CSmartPtr<const CAnimPose> reference = context.GetPose(m_hReference))
        SubtractPose(*pose, *reference, m_eMode, context.AreMorphsWanted());
    return pose;
}

CDifferenceBlendPoseOperation::CDifferenceBlendPoseOperation(CPoseRecipe& recipe, CPoseHandle current,
                                                             CPoseHandle previous,
                                                             CAnimInstanceArray<CTransform> difference,
                                                             CAnimInstanceRecord<bool> isNew, float decay,
                                                             float decayOfOld)
    : m_hCurrent(current), m_hPrevious(previous), m_Difference(difference), m_IsNew(isNew), m_flDecay(decay),
      m_flDecayOfOld(decayOfOld) {
    recipe.Use(current);
    recipe.Use(previous);
}

static CTransform Fade(const CTransform& difference, float decay) {
    CTransform faded;
    // Goes from the difference towards the identity: a decay of 0.25 leaves about three quarters,
    // so a move of 8 becomes about 6.
    CTransformSlerpApprox(faded, difference, {}, decay);
    return faded;
}

CSmartPtr<CAnimPose> CDifferenceBlendPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hCurrent);
    // The kept difference lives in the update context, so without one there is nothing to fade.
    if (!context.GetUpdateContext()) return pose;
    const std::span<CTransform> kept = context.GetUpdateContext()->Get(m_Difference);
    const int count = std::min(pose->GetLODBoneCount(), int(kept.size()));
    CSmartPtr<const CAnimPose> previous = context.GetPose(m_hPrevious);
    // A read-only run leaves the flag and the kept transforms alone, so that the run for the shown
    // pose still finds them as they were.
    if (!context.IsReadOnly()) context.GetUpdateContext()->Get(m_IsNew) = false;
    // Nothing new to keep, and what was kept has faded completely.
    if (!previous && m_flDecay >= 1) return pose;
    const std::span<CTransform> bones = pose->WriteLocalTransforms();
    for (int i = 0; i < count; ++i) {
        CTransform difference = kept[i];
        if (previous) {
            // Current * difference is the previous pose, so with a decay of 0 the change can't be
            // seen. Without rotations, a bone now at 10 that was at 4 has a difference of -6: a
            // decay of 0.5 shows it at 7. This must read the bone before it is changed below.
            difference = ConcatCTransforms(InvertCTransform(bones[i]), previous->GetLocalTransforms()[i]);
            // When a change comes during an earlier fade, the rest of the old difference goes on
            // top, or the bone would jump by that much. It has to be read before the next line
            // overwrites it.
            if (m_flDecayOfOld < 1) difference = ConcatCTransforms(difference, Fade(kept[i], m_flDecayOfOld));
            if (!context.IsReadOnly()) kept[i] = difference;
        }
        if (m_flDecay < 1) bones[i] = ConcatCTransforms(bones[i], Fade(difference, m_flDecay));
    }
    return pose;
}
