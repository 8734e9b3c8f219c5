/*
 * Drives bones or morphs from examples, each of which pairs a point with a transform for each
 * slave or a weight for each morph. Fill the lists, then bind, then solve. Binding resolves names
 * and makes m_Interpolator from the examples; solving finds the attachment's point in the local
 * space of its bone, has the interpolator turn it into one weight per example, and blends the
 * outputs by these. The output list of each example must be as long as m_slaves or m_outputMorph:
 * the methods that add and clear keep it so, and BindToModel checks it.
 */
#include "modeldata/posespaceconstraints.h"

#include "mathlib/clamp.h"
#include "modeldata/constraintmath.h"

CLASS(CBoneConstraintPoseSpaceBone_Input_t, void, .name = "CBoneConstraintPoseSpaceBone::Input_t",
      .missingMembersAreNull = true)
CLASS(CBoneConstraintPoseSpaceBone, CBaseConstraint, .copy = &CopyConstraint<CBoneConstraintPoseSpaceBone>)
CLASS(CBoneConstraintPoseSpaceMorph_Input_t, void, .name = "CBoneConstraintPoseSpaceMorph::Input_t",
      .missingMembersAreNull = true)
CLASS(CBoneConstraintPoseSpaceMorph, CBoneConstraintBase, .copy = &CopyConstraint<CBoneConstraintPoseSpaceMorph>)

namespace {

// Null when there is no such example or output.
template <class Inputs, class OutputList> auto* FindOutput(Inputs& inputs, OutputList outputs, int input, int output) {
    // The input index is tested first, as the second test already reads inputs[input].
    const bool exists = inputs.IsValidIndex(input) && (inputs[input].*outputs).IsValidIndex(output);
    return exists ? &(inputs[input].*outputs)[output] : nullptr;
}

} // namespace

// --- Bones ----------------------------------------------------------------------------------------------

int CBoneConstraintPoseSpaceBone::AddInput(const Vector& point) {
    // The new example gets a default transform for each slave already there, so its list is
    // complete at once.
    return m_inputList.AddToTail({point, CUtlVector<CTransform>(m_slaves.size())});
}

// Returns the index of the new output, or -1 for a name that hashes to 0 or is there already. The
// name check ignores case, so Head is a duplicate of head.
int CBoneConstraintPoseSpaceBone::AddOutputBone(const char* name) {
    const uint32_t hash = CUtlStringToken(name).m_nHashCode;
    auto isSame = [&](auto& slave) { return slave.m_nBoneHash == hash || K_stricmp_fast(slave.m_sName, name) == 0; };
    if (!hash || std::ranges::any_of(m_slaves, isSame)) return -1;
    CConstraintSlave slave;
    slave.m_sName = name;
    slave.m_nBoneHash = hash;
    // The examples grow along with m_slaves, so one index fits both: the third bone is output 2 in
    // each list.
    for (Input_t& input : m_inputList) input.m_outputTransformList.AddToTail();
    return m_slaves.AddToTail(std::move(slave));
}

void CBoneConstraintPoseSpaceBone::ClearOutputBones() {
    m_slaves.clear();
    for (Input_t& input : m_inputList) input.m_outputTransformList.clear();
}

void CBoneConstraintPoseSpaceBone::SetAttachmentName(const char* name) {
    // Only the first name is taken, since binding accepts exactly one target.
    if (!m_targets.empty()) return;
    CConstraintTarget target;
    target.m_sName = name;
    target.m_nBoneHash = CUtlStringToken(name).m_nHashCode;
    target.m_flWeight = 1;
    target.m_bIsAttachment = true;
    m_targets.push_back(std::move(target));
}

CTransform CBoneConstraintPoseSpaceBone::GetOutputTransform(int input, int output) const {
    const CTransform* transform = FindOutput(m_inputList, &Input_t::m_outputTransformList, input, output);
    return transform ? *transform : CTransform();
}

bool CBoneConstraintPoseSpaceBone::SetOutputTransform(int input, int output, const CTransform& transform) {
    CTransform* place = FindOutput(m_inputList, &Input_t::m_outputTransformList, input, output);
    if (place) *place = transform;
    return place != nullptr;
}

bool CBoneConstraintPoseSpaceBone::BindToModel(const CModel& model) {
    auto isComplete = [&](const Input_t& input) { return input.m_outputTransformList.size() == m_slaves.size(); };
    // The base binds first, as the target's m_nBone is read below, and the number of targets is
    // tested before m_targets[0] is touched.
    if (!CBaseConstraint::BindToModel(model) || m_targets.size() != 1 || !m_targets[0].m_bIsAttachment ||
        m_slaves.empty() || m_inputList.empty() || !std::ranges::all_of(m_inputList, isComplete))
        return false;
    // The driving point is measured relative to the bone's parent, so a bone without one can't
    // drive anything.
    if (model.GetBoneParent(m_targets[0].m_nBone) < 0) return false;
    // Made from the examples as they are now, so a change to them calls for another bind.
    m_Interpolator = MakeInterpolator(m_inputList);
    return true;
}

ConstraintResult CBoneConstraintPoseSpaceBone::SolveBound(const CModel& model, std::span<CTransform> bones,
                                                          std::span<float>) {
    const size_t count = m_inputList.size();
    Scratch scratch;
    auto weights = scratch.Array<float>(count);
    const CConstraintTarget& driver = m_targets[0];
    // The offset is a point in the bone's own space. The local transform carries it into the
    // parent's, so moving the whole model leaves the weights as they were.
    const Vector point = LocalTransform(model, bones, driver.m_nBone).TransformPoint(driver.m_Offset.position);
    if (!m_Interpolator.ComputeWeights(point, weights)) return ConstraintResult::Nothing;

    auto rotations = scratch.Array<Quaternion>(count);
    for (size_t output = 0; output < m_slaves.size(); ++output) {
        const CConstraintSlave& slave = m_slaves[output];
        if (slave.m_nBone < 0) continue; // added after binding
        CTransform local;
        for (size_t i = 0; i < count; ++i) {
            const CTransform& example = m_inputList[i].m_outputTransformList[output];
            // Positions add up by weight: 0 and 8 with weights 0.25 and 0.75 give 6.
            local.position += weights[i] * example.position;
            rotations[i] = example.orientation;
        }
        // Rotations can't be summed as positions are, so they are gathered first and averaged
        // together.
        local.orientation = QuaternionLogAverage(rotations, weights.data());
        // The examples are relative to the parent, whose transform is therefore applied on top.
        // Earlier slaves have been handled by now, so list a parent before its child if both are
        // slaves.
        slave.MoveTo(ConcatCTransforms(ParentTransform(model, bones, slave.m_nBone), local), bones);
    }
    return ConstraintResult::Bones;
}

// --- Morphs ---------------------------------------------------------------------------------------------

int CBoneConstraintPoseSpaceMorph::AddInput(const Vector& point) {
    return m_inputList.AddToTail({point, CUtlVector<float>(m_outputMorph.size())});
}

int CBoneConstraintPoseSpaceMorph::AddOutputMorph(const char* name) {
    // Unlike output bones, morphs are told apart by name alone, ignoring case.
    if (std::ranges::any_of(m_outputMorph, [&](auto& morph) { return K_stricmp_fast(morph, name) == 0; })) return -1;
    for (Input_t& input : m_inputList) input.m_outputWeightList.AddToTail();
    return m_outputMorph.AddToTail(name);
}

void CBoneConstraintPoseSpaceMorph::ClearOutputMorphs() {
    m_outputMorph.clear();
    for (Input_t& input : m_inputList) input.m_outputWeightList.clear();
}

float CBoneConstraintPoseSpaceMorph::GetOutputWeight(int input, int output) const {
    const float* weight = FindOutput(m_inputList, &Input_t::m_outputWeightList, input, output);
    return weight ? *weight : 0;
}

bool CBoneConstraintPoseSpaceMorph::SetOutputWeight(int input, int output, float weight) {
    float* place = FindOutput(m_inputList, &Input_t::m_outputWeightList, input, output);
    if (place) *place = weight;
    return place != nullptr;
}

bool CBoneConstraintPoseSpaceMorph::BindToModel(const CModel& model) {
    auto isComplete = [&](const Input_t& input) { return input.m_outputWeightList.size() == m_outputMorph.size(); };
    if (m_inputList.empty() || m_outputMorph.empty() || !std::ranges::all_of(m_inputList, isComplete)) return false;

    m_nBone = model.FindBoneIndexByToken(CUtlStringToken(m_sBoneName.Get()));
    const int parent = model.GetBoneParent(m_nBone);
    const uint8_t attachment = model.FindAttachment(CUtlStringToken(m_sAttachmentName.Get()));
    // Only influence 0 is used below, so an attachment with several is turned down rather than
    // followed in part.
    if (parent < 0 || model.GetAttachmentInfluenceCount(attachment) != 1) return false;
    m_vAttachment = model.GetAttachmentInfluence(attachment, 0).position;
    // Solving takes the local transform of m_nBone, which needs its parent as well.
    m_NeededBones = {parent, m_nBone};

    m_Morphs.clear();
    for (const CUtlString& name : m_outputMorph) {
        m_Morphs.push_back(model.FindMorphIndex(name));
        // One unknown morph fails the bind, so solving can use the indices in m_Morphs without
        // testing them.
        if (m_Morphs.back() < 0) return false;
    }
    m_Interpolator = MakeInterpolator(m_inputList);
    return true;
}

ConstraintResult CBoneConstraintPoseSpaceMorph::SolveBound(const CModel& model, std::span<CTransform> bones,
                                                           std::span<float> morphWeights) {
    // m_Morphs holds indices into the model's morphs, so with a shorter span the writes below
    // could run past its end.
    if (morphWeights.size() < model.m_Morphs.size()) return ConstraintResult::Nothing;
    Scratch scratch;
    auto weights = scratch.Array<float>(m_inputList.size());
    if (!m_Interpolator.ComputeWeights(LocalTransform(model, bones, m_nBone).TransformPoint(m_vAttachment), weights))
        return ConstraintResult::Nothing;
    // Runs over m_Morphs and not m_outputMorph, as a morph added after binding has no index yet.
    for (int output = 0; output < int(m_Morphs.size()); ++output) {
        float value = 0;
        for (int i = 0; i < m_inputList.Count(); ++i) value += weights[i] * GetOutputWeight(i, output);
        // Replaces the weight that was there and doesn't add to it. Outputs of 1 and 2 with
        // weights 0.6 and 0.4 give 1.4, which m_bClamp cuts to 1.
        morphWeights[m_Morphs[output]] = m_bClamp ? ClampFloat(value, 0, 1) : value;
    }
    return ConstraintResult::MorphWeights;
}
