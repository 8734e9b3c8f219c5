/*
 * Stores, checks and compiles IK chains with their joints and limits. Chains go through a table
 * that maps names in files to fields, and saving and loading both walk this table so that they
 * agree. For the compiled model CModelDocIKData collects the enabled chains, each chain gathers
 * its joints, and each joint's limits make their own compiled data. The limits keep their derived
 * values up to date when they are edited, because compiling just copies them.
 */
#include "modeldoc/constraints/ikchains.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"
#include "schemalib/serialize.h"
#include "toolattr/writemember.h"

#include <algorithm>
#include <cmath>

// The numbers are the values of IKSolverType, and kLeastJoints in Validate is indexed by the same
// values.
static constexpr EnumRow kSolvers[] = {{0, "IKSOLVER_Perlin", "Perlin"},
                                       {1, "IKSOLVER_TwoBone", "Two Bone"},
                                       {2, "IKSOLVER_Fabrik", "FABRIK"},
                                       {3, "IKSOLVER_DogLeg3Bone", "Dog Leg (3-Bone)"},
                                       {4, "IKSOLVER_CCD", "CCD"}};
// The fallback 1 is the Two Bone solver, which is also the default of m_SolverType.
constinit const EnumInfo g_ModelDocIKSolverTexts{"IKSolverType", sizeof(IKSolverType), kSolvers, {.fallback = 1}};

MODEL_NODE(IKData, CModelDocIKData, CModelDocNode, .kind = MODELDOC_SINGLETON, .features = FEATURE_ANIMGRAPH,
           .parents = {"RootNode"}, .description = "All data pertaining to IK.")
MODEL_NODE(IKChain, CModelDocIKChain, CModelDocNode, .names = NAMES_IK_CHAIN, .reference = REFERENCE_IK_CHAIN,
           .features = FEATURE_ANIMGRAPH, .parents = {"IKData"}, .icon = "ikchain",
           .description = "An IK chain describes a section of a model that you wan't to control procedurally.",
           .traits = MODELDOC_TRAIT_1)
MODEL_NODE(IKChainJoint, CModelDocIKChainJoint, CModelDocNode, .names = NAMES_IK_CHAIN, .features = FEATURE_ANIMGRAPH,
           .parents = {"IKChain", "IKChainJoint"}, .icon = "ikchainjoint",
           .description = "An individual joint in an IK chain.")
MODEL_NODE(BaseIKJointConstraint, CModelDocBaseIKJointConstraint, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .features = FEATURE_ANIMGRAPH, .parents = {"IKChain", "IKChainJoint"})
MODEL_NODE(IKJointConstraint_Hinge, CModelDocIKJointConstraint_Hinge, CModelDocBaseIKJointConstraint,
           .names = NAMES_IK_CHAIN, .parents = {"IKChain"}, .icon = "ikjointconstraint_hinge",
           .description = "A joint constraint depicting a hinge: i.e., two bones locked against a plane, with a "
                          "min/max angle.")
MODEL_NODE(IKJointConstraint_Plane, CModelDocIKJointConstraint_Plane, CModelDocBaseIKJointConstraint,
           .names = NAMES_IK_CHAIN, .parents = {"IKChain"}, .icon = "ikjointconstraint_plane",
           .description = "A joint constraint that forces bones to end up on one side of a plane.")

// --- Chains in files ------------------------------------------------------------------------------------

namespace {

// Files name the members by their places in the compiled chain. Two of the names end with a blank. Some members stand
// in a table of their own.
constexpr struct {
    // The name has to stay exact, blanks included, because loading asks for the same text that
    // saving wrote.
    CKV3MemberName stored;
    std::string_view member;
    // The member inside that table which holds the value, or null when the value stands directly
    // under the stored name. The target bone, for example, is the "m_Name" within its entry.
    const char* inside = nullptr;
} kStoredMembers[] = {
    {"m_bDoBonesOrientAlongPositiveX", "m_bDoBonesOrientAlongPositiveX"},
    {"m_DefaultSolverSettings.m_nNumIterations", "iterations"},
    {"m_DefaultSolverSettings.m_SolverType ", "solver"},
    {"m_DefaultTargetSettings.m_Bone", "target_bone", "m_Name"},
    {"m_DefaultTargetSettings.m_TargetSource", "target_source"},
    {"m_Data.m_DefaultTargetSettings.m_AnimgraphParameterNamePosition", "m_nPositionParameter", "m_id"},
    {"m_Data.m_DefaultTargetSettings.m_AnimgraphParameterNameOrientation", "m_nOrientationParameter", "m_id"},
    {"m_Data.m_EndEffectorFixedOffsetAttachment", "end_effector_offset", "m_Name"},
    {"m_Data.m_bParentJointRequiresAlignment", "parent_requires_alignment"},
    {"m_bUseNewPoleVectorForAxis", "use_new_pole_vector_for_axis"},
    {"m_PoleVectorForAxis ", "pole_vector_direction"},
};

// The key must belong to a field of CModelDocIKChain, since the search result is dereferenced at
// once. Whoever renames a key in ikchains.h has to rename it in kStoredMembers too.
const FieldInfo& GetField(std::string_view key) {
    return *std::ranges::find(CModelDocIKChain::s_classInfo.fields, key, &FieldInfo::Key);
}

} // namespace

// The fields in the table are marked as not stored, so the base class leaves them out and they are
// written here, straight from the object's memory by offset and type.
void CModelDocIKChain::SaveKV3(CKV3TransferSaveContext& context) const {
    CModelDocNode::SaveKV3(context);
    for (const auto& row : kStoredMembers) {
        const FieldInfo& field = GetField(row.member);
        KeyValues3* stored = &AddSavedMember(context, row.stored);
        if (row.inside) stored = stored->AddMember(row.inside);
        ::SaveValue(GetStoredType(field), reinterpret_cast<const char*>(this) + field.offset, *stored, context);
    }
}

void CModelDocIKChain::LoadKV3(CKV3TransferLoadContext& context) {
    CModelDocNode::LoadKV3(context);
    for (const auto& row : kStoredMembers) {
        const FieldInfo& field = GetField(row.member);
        const KeyValues3* stored = TakeMember(context, row.stored);
        // An entry without the inner member counts as missing. In either case the field keeps the
        // value it had, which is the default on a new node.
        if (stored && row.inside) stored = stored->FindMember(row.inside);
        if (stored) ::LoadValue(GetStoredType(field), reinterpret_cast<char*>(this) + field.offset, *stored, context);
    }
}

// --- Chains and joints ----------------------------------------------------------------------------------

CUtlVector<CModelDocIKChainJoint*> CModelDocIKChain::GetJoints() const {
    // Joints may be nested below joints, so the search has to go through all depths.
    return GetChildrenOfType<CModelDocIKChainJoint>(ModelDocDepth::All, FIND_ENABLED);
}

void CModelDocIKChain::Validate(CModelDocErrorList& errors, int) const {
    // Two Bone, at index 1, needs three joints, so a chain with two gets the warning; Dog Leg, at
    // index 3, needs four.
    static constexpr int kLeastJoints[] = {3, 3, 1, 4, 1}; // by solver
    const int joints = GetJoints().Count();
    // A solver value outside the table asks for 0 joints and so gives no warning. The cast turns a
    // negative value into a huge one, which the same test catches.
    const int least = size_t(m_SolverType) < std::size(kLeastJoints) ? kLeastJoints[size_t(m_SolverType)] : 0;
    if (joints < least)
        errors.ReportWarning(this,
                             "Not enough joints for an IK chain of this default solver type (found %d, expected at "
                             "least %d)",
                             joints,
                             least);
    // The bone matters only while the target source is a bone; for other sources its field is
    // hidden and may stay empty.
    if (HasTargetBone() && m_TargetBone.empty())
        errors.ReportError(this, "Invalid bone specified for default target settings.");
}

void CModelDocIKChain::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    steps.emplace_back().m_Kind = "wizard_createikchain";
}

void CModelDocIKChainJoint::Validate(CModelDocErrorList& errors, int pass) const {
    // The check looks up another node, so it needs the document, and it runs in pass 1 alone to
    // report a problem once.
    if (pass != 1 || !GetDocument()) return;
    if (m_BoneName.empty()) return errors.ReportError(this, "%s :: No bone defined", GetTypeName());
    const CModelDocNode* bone = GetDocument()->FindNodeByName(NAMES_BONE, m_BoneName.Get());
    // The lookup goes by a group of names, so the node found is also checked to be a bone.
    if (!bone || !bone->IsA("Bone"))
        errors.ReportError(this, "%s :: Invalid bone referenced :: %s", GetTypeName(), m_BoneName.Get());
}

void CModelDocIKChainJoint::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "ikchainjoint");
    AddHelper(factory, "ikchain");
}

bool CModelDocIKChainJoint::GetDisplayText(CUtlString* text, int) const {
    // A joint with a name of its own returns false and leaves the text untouched. An unnamed one
    // shows its type, followed by its bone if it has one.
    if (*GetName()) return false;
    *text = GetTypeName();
    if (!m_BoneName.empty()) *text += " " + m_BoneName;
    return true;
}

// --- Limits of joints -----------------------------------------------------------------------------------

CUtlString CModelDocBaseIKJointConstraint::GetConstrainedBoneName() const {
    // The cast passes a null ancestor through, so a limit outside a joint gives an empty name.
    const auto* joint = dynamic_cast<const CModelDocIKChainJoint*>(FindAncestorOfClass("IKChainJoint"));
    return joint ? joint->m_BoneName : CUtlString();
}

void CModelDocIKJointConstraint_Hinge::SetAngleRange(float minDegrees, float maxDegrees) {
    if (!std::isfinite(minDegrees) || !std::isfinite(maxDegrees)) return;
    // Doubles keep the difference of two huge floats finite and lose less in the whole turns added
    // and taken away below.
    double min = minDegrees, max = maxDegrees;
    // Gives the smallest number of whole turns, in degrees, that covers the argument, and 0 for a
    // negative one: 170 gives 360, 0 gives 0.
    const auto turns = [](double degrees) { return 360 * std::ceil(std::max(degrees, 0.0) / 360); };
    // First the maximum is raised to the minimum or above. With 200 and 30 it becomes 390.
    max += turns(min - max);
    // Both ends then move by the same turns, which keeps the width of the range. In the example
    // 360 is taken off, leaving -160 and 30.
    const double down = turns(min - 180) - turns(-180 - min);
    min -= down;
    max -= down;
    // Last, a range wider than one turn is cut by whole turns: 0 to 800 becomes 0 to 80. Exactly
    // 360 stays a full turn.
    max -= turns(max - min - 360);
    MarkModified();
    m_flMinRadians = float(min) * kDegreesToRadians;
    m_flMaxRadians = float(max) * kDegreesToRadians;
}

void CModelDocIKJointConstraint_Hinge::LoadKV3(CKV3TransferLoadContext& context) {
    CModelDocBaseIKJointConstraint::LoadKV3(context);
    // Both are taken before the test, so a lone maximum is consumed as well, though it has no
    // effect.
    const KeyValues3* min = TakeMember(context, "min_degrees");
    const KeyValues3* max = TakeMember(context, "max_degrees");
    if (!min) return;
    // Degrees win over the radians the base class has just loaded. A missing maximum counts as 90,
    // which is also the default of the field.
    m_flMinRadians = min->GetFloat() * kDegreesToRadians;
    m_flMaxRadians = (max ? max->GetFloat() : 90) * kDegreesToRadians;
}

void CModelDocIKJointConstraint_Plane::SetAngles(const QAngle& angles) {
    MarkModified();
    m_qLocalAngles = angles;
    const Vector normal = AngleVectors(angles);
    // The last component is the distance of the position along the new normal, so the plane turns
    // about the stored position.
    m_Plane = {normal.x, normal.y, normal.z, DotProduct(m_vLocalPosition, normal)};
}

void CModelDocIKJointConstraint_Plane::SetPosition(const Vector& position) {
    MarkModified();
    m_vLocalPosition = position;
    // Uses the normal already in the plane. With the normal (0, 0, 1) and the position (1, 2, 5)
    // the distance is 5, and a move within the plane leaves it alone.
    m_Plane.w = DotProduct(position, Vector(m_Plane.x, m_Plane.y, m_Plane.z));
}

Vector4D CModelDocIKJointConstraint_Plane::NormalizePlane(const Vector4D& plane) {
    Vector normal(plane.x, plane.y, plane.z);
    const float length = normal.Length();
    if (std::abs(length - 1) < 1e-6f) return plane; // another rounding would change it at each save
    // A zero normal can't be divided by its length, so it becomes (0, 0, 1). The distance is kept
    // as given: (0, 0, 2, 6) becomes (0, 0, 1, 6).
    normal = length > 0 ? normal / length : Vector(0, 0, 1);
    return {normal.x, normal.y, normal.z, plane.w};
}

// --- In the compiled model ------------------------------------------------------------------------------

CSmartPtr<IIKJointConstraintData> CModelDocIKJointConstraint_Hinge::MakeCompiled() const {
    CSmartPtr<CIKJointConstraintData_Hinge> hinge(new CIKJointConstraintData_Hinge);
    hinge->m_flMinRadians = m_flMinRadians;
    hinge->m_flMaxRadians = m_flMaxRadians;
    hinge->m_HingeAxis = m_HingeAxis;
    return hinge;
}

CSmartPtr<IIKJointConstraintData> CModelDocIKJointConstraint_Plane::MakeCompiled() const {
    CSmartPtr<CIKJointConstraintData_Plane> plane(new CIKJointConstraintData_Plane);
    // Angles and position aren't passed on, so SetAngles and SetPosition must have kept the plane
    // in step with them.
    plane->m_Plane = m_Plane;
    return plane;
}

IKChainData CModelDocIKChain::MakeCompiled() const {
    IKChainData chain; // the game finds the joint above it
    chain.m_Name = GetName();
    for (const CModelDocIKChainJoint* joint : GetJoints()) {
        IKChainJointData& compiled = chain.m_Joints.emplace_back();
        compiled.m_Bone.m_Name = joint->m_BoneName;
        // Searching all depths here would also bring in the limits of joints nested below this
        // one.
        for (const auto* limit : joint->GetChildrenOfType<CModelDocBaseIKJointConstraint>(ModelDocDepth::Folders))
            compiled.m_JointConstraintData.push_back(limit->MakeCompiled());
    }
    chain.m_EndEffectorFixedOffsetAttachment.m_Name = m_EndEffectorOffset;
    chain.m_bDoBonesOrientAlongPositiveX = m_bDoBonesOrientAlongPositiveX;
    chain.m_DefaultSolverSettings.m_SolverType = m_SolverType;
    chain.m_DefaultSolverSettings.m_nNumIterations = m_nNumIterations;
    IKTargetSettings_t& target = chain.m_DefaultTargetSettings;
    target.m_TargetSource = m_TargetSource;
    target.m_Bone.m_Name = m_TargetBone;
    target.m_AnimgraphParameterNamePosition = AnimParamID(m_nPositionParameter);
    target.m_AnimgraphParameterNameOrientation = AnimParamID(m_nOrientationParameter);
    chain.m_bParentJointRequiresAlignment = m_bParentRequiresAlignment;
    chain.m_PoleVectorForAxis = m_PoleVectorForAxis;
    chain.m_bUseNewPoleVectorForAxis = m_bUseNewPoleVectorForAxis;
    return chain;
}

void CModelDocIKData::WriteModelKeyValues(KeyValues3& keyValues) const {
    const CUtlVector<CModelDocIKChain*> chains = GetChildrenOfType<CModelDocIKChain>(ModelDocDepth::All, FIND_ENABLED);
    // A model without enabled chains gets no "ikdata" at all.
    if (chains.empty()) return;
    KeyValues3& stored = *keyValues.FindOrCreateMember("ikdata")->AddMember("m_IKChains");
    // Made an array before the loop, which appends one element for each chain.
    stored.SetToEmptyArray();
    for (const CModelDocIKChain* chain : chains) SaveObject(chain->MakeCompiled(), *stored.ArrayAddToTail());
}
