/*
 * Compiles a node that locks feet to the ground, along with its list of feet, into a
 * CFootLockUpdateNode. Compile takes the child first, then the settings of the node as a whole,
 * then the feet one by one. For each foot, CompileFoot resolves the names against the model, and
 * CompileFootSettings uses that result to add tracing, rotation limits and tags. The two results
 * go into two parallel lists. A foot that is not found is reported and keeps its place in both.
 */
#include "animgraph/footlock/footlocknode.h"

#include "footitem.h"
#include "modeldata/model.h"

// Settings of one foot. The foot, bone and chain are stored by name and the tags by ID; they
// become indices only in Compile, so a name that the model does not have shows up there and not
// here.
struct CFootLockItem {
    FIELDS(CFootLockItem)
    FIELD(CUtlString, m_footName, {}, .label = "Foot", .metadata = {ChoiceOf("Foot")})
    FIELD(CUtlString, m_targetBoneName, {}, .label = "Target Bone", .metadata = {ChoiceOf("Bone")})
    FIELD(CUtlString, m_ikChainName, {}, .label = "IK Chain", .metadata = {ChoiceOf("IKChain")})
    FIELD(AnimTagID, m_disableTagID, {}, .label = "Disable Tag", .metadata = {ChoiceOf("Tag")})
    FIELD(float, m_flMaxRotationLeft, 90, .label = "Max Left Rotation", .max = 180)
    FIELD(float, m_flMaxRotationRight, 90, .label = "Max Right Rotation", .max = 180)
    FIELD(AnimTagID, m_footstepLandedTag, {}, .label = "Footstep Landed Tag", .metadata = {ChoiceOf("Tag")})
    END_FIELDS

    void GetLabel(CUtlString& label) const { label = m_footName; }
};
// An item is labelled with its foot name, so one without a foot has an empty label.
CLASS(CFootLockItem, void, .label = "Item", .elementLabel = CALL(CFootLockItem::GetLabel))

// Keeps the feet of a walking character on the ground where they step.
class CAnimGraphDoc_FootLockNode final : public CAnimGraphDoc_Node {
public:
    // Several groups depend on a switch: the leg twist and hinge settings on the two-bone solver,
    // the trace settings on ground tracing, and the hip drop values on tracing and hip drop
    // together. Hiding does not clear a value, so code that reads a field has to test its switch
    // too. The default of m_rootHeightDamping stands in parentheses because the preprocessor would
    // split the macro argument at the comma inside the braces.
    FIELDS(CAnimGraphDoc_FootLockNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(CUtlVector<CFootLockItem>, m_items, {}, .label = "Feet", .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(CUtlString, m_hipBoneName, {}, .label = "Hip Bone", .metadata = {ChoiceOf("Bone")})
    FIELD(float, m_flBlendTime, 0.2f, .label = "Blend Time")
    FIELD(bool, m_bApplyFootRotationLimits, true, .label = "Apply Foot Rotation Limits")
    FIELD(bool, m_bResetChild, true, .label = "Reset Child")

    FIELD(IKSolverType, m_ikSolverType, IKSolverType::IKSOLVER_TwoBone, .label = "IK Solver Type", .group = "IK",
          .changed = CHANGED(2))
    FIELD(bool, m_bAlwaysUseFallbackHinge, true, .label = "Always use fallback hinge", .group = "IK",
          .state = STATE(self.UsesTwoBones() ? Editable : Hidden))
    FIELD(bool, m_bApplyLegTwistLimits, false, .label = "Limit Leg Twist", .group = "IK",
          .state = STATE(self.UsesTwoBones() ? Editable : Hidden))
    FIELD(float, m_flMaxLegTwist, 45, .label = "Max Leg Twist Angle", .group = "IK",
          .state = STATE(self.UsesTwoBones() ? Editable : Hidden))

    FIELD(float, m_flStrideCurveScale, 1, .label = "Curve Foot Paths", .group = "Curve Paths", .max = 1)
    FIELD(float, m_flStrideCurveLimitScale, 0.25f, .label = "Curve Paths Limit", .group = "Curve Paths", .max = 1)
    FIELD(bool, m_bEnableVerticalCurvedPaths, false, .label = "Enable Vertical Curved Paths",
          .group = "Curve Paths") // carried only

    FIELD(bool, m_bModulateStepHeight, true, .label = "Modulate Step Height", .group = "Step Height",
          .changed = CHANGED(2))
    FIELD(float, m_flStepHeightIncreaseScale, 0, .label = "Height Increase Scale", .group = "Step Height",
          .state = STATE(self.m_bModulateStepHeight ? Editable : Hidden))
    FIELD(float, m_flStepHeightDecreaseScale, 1, .label = "Height Decrease Scale", .group = "Step Height",
          .state = STATE(self.m_bModulateStepHeight ? Editable : Hidden))

    FIELD(bool, m_bEnableHipShift, false, .label = "Enable Hip Shift", .group = "Hip Shift")
    FIELD(float, m_flHipShiftScale, 0.5f, .label = "Hip Shift Scale", .group = "Hip Shift", .max = 1)
    FIELD(CAnimInputDamping, m_hipShiftDamping, {}, .label = "Damping", .group = "Hip Shift")

    FIELD(bool, m_bApplyTilt, false, .label = "Apply Tilt", .group = "Tilt")
    FIELD(float, m_flTiltPlanePitchSpringStrength, 5, .label = "Tilt Plane Pitch Spring Strength", .group = "Tilt")
    FIELD(float, m_flTiltPlaneRollSpringStrength, 5, .label = "Tilt Plane Roll Spring Strength", .group = "Tilt")

    FIELD(bool, m_bEnableLockBreaking, true, .label = "Enable Lock Breaking", .group = "Lock Breaking")
    FIELD(float, m_flLockBreakTolerance, 0.2f, .label = "Tolerance", .group = "Lock Breaking")
    FIELD(float, m_flLockBreakBlendTime, 0.2f, .label = "Blend Time", .group = "Lock Breaking")

    FIELD(bool, m_bEnableStretching, false, .label = "Enable Stretching", .group = "Stretch")
    FIELD(float, m_flMaxStretchAmount, 2, .label = "Max Stretch Amount", .group = "Stretch")
    FIELD(float, m_flStretchExtensionScale, 0.998f, .label = "Extension Scale", .group = "Stretch", .max = 1)

    FIELD(bool, m_bEnableGroundTracing, false, .label = "Enable Ground Tracing", .group = "Ground IK",
          .changed = CHANGED(2))
    FIELD(float, m_flTraceAngleBlend, 0, .label = "Angle Traces with Slope", .group = "Ground IK", .max = 1,
          .state = STATE(self.m_bEnableGroundTracing ? Editable : Hidden))
    FIELD(bool, m_bApplyHipDrop, false, .label = "Apply Hip Drop", .group = "Ground IK",
          .state = STATE(self.m_bEnableGroundTracing ? Editable : Hidden), .changed = CHANGED(2))
    FIELD(float, m_flMaxFootHeight, -12, .label = "Max Foot Lift", .group = "Ground IK",
          .state = STATE(self.DropsHips() ? Editable : Hidden))
    FIELD(float, m_flExtensionScale, 0.7f, .label = "Leg Extension Scale", .group = "Ground IK",
          .state = STATE(self.DropsHips() ? Editable : Hidden))
    FIELD(CAnimInputDamping, m_hipDampingSettings, {}, .label = "Hip Damping", .group = "Ground IK",
          .state = STATE(self.DropsHips() ? Editable : Hidden))

    FIELD(bool, m_bEnableRootHeightDamping, false, .label = "Enable Root Height Damping",
          .group = "Root Height Damping", .changed = CHANGED(2))
    FIELD(CAnimInputDamping, m_rootHeightDamping, (CAnimInputDamping{DampingSpeedFunction::Spring, 12}),
          .label = "Damping Settings", .group = "Root Height Damping",
          .state = STATE(self.m_bEnableRootHeightDamping ? Editable : Hidden))
    FIELD(float, m_flMaxRootHeightOffset, 100, .label = "Max Offset", .group = "Root Height Damping",
          .state = STATE(self.m_bEnableRootHeightDamping ? Editable : Hidden))
    FIELD(float, m_flMinRootHeightOffset, -100, .label = "Min Offset", .group = "Root Height Damping",
          .state = STATE(self.m_bEnableRootHeightDamping ? Editable : Hidden))
    END_FIELDS

    bool UsesTwoBones() const { return m_ikSolverType == IKSolverType::IKSOLVER_TwoBone; }
    // Both flags count, because the hip drop switch keeps its value when tracing is turned off and
    // the switch is hidden. With m_bApplyHipDrop true and m_bEnableGroundTracing false the result
    // is false.
    bool DropsHips() const { return m_bEnableGroundTracing && m_bApplyHipDrop; } // down to where the ground is
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

private:
    // Fills the part that all feet share. It has to leave m_footInfo to Compile, which adds the
    // feet afterwards.
    void CompileSettings(const CAnimGraphDoc_CompileContext& context, FootLockPoseOpFixedSettings& settings) const;
    // Expects the result of CompileFoot for the same item, and gives default settings if the foot
    // was not found.
    FootFixedSettings CompileFootSettings(const CFootLockItem& item, const FootFixedData_t& foot,
                                          const CAnimGraphDoc_CompileContext& context) const;
};
REFLECTED_CLASS(CAnimGraphDoc_FootLockNode, CAnimGraphDoc_Node, .label = "Stride Retargeting",
                .metadata = {{"Color", 0x4e7b30ff}})

void CAnimGraphDoc_FootLockNode::CompileSettings(const CAnimGraphDoc_CompileContext& context,
                                                 FootLockPoseOpFixedSettings& settings) const {
    CopySettings(*this, settings);
    settings.m_nHipBoneIndex = FindBone(context, m_hipBoneName);
    // Set after the copy so that the combined condition stands, not the bare switch, which may
    // still be on while tracing is off.
    settings.m_bApplyHipDrop = DropsHips();
    // There are two blend times, and this one takes the value from the lock breaking group, not
    // m_flBlendTime. Both default to 0.2, so a mix-up would not show until someone changes one of
    // them.
    settings.m_flLockBlendTime = m_flLockBreakBlendTime;
}

FootFixedSettings CAnimGraphDoc_FootLockNode::CompileFootSettings(const CFootLockItem& item,
                                                                  const FootFixedData_t& foot,
                                                                  const CAnimGraphDoc_CompileContext& context) const {
    FootFixedSettings settings;
    // This test also guards the two lines below. CompileFoot sets the foot index only after it has
    // found a model and a matching entry in m_Feet, so from here on the model pointer is not null
    // and the index is within range.
    if (foot.m_nFootIndex < 0) return settings;
    const CModel& model = *context.GetModel();
    const CFootDefinition& definition = model.m_Feet[foot.m_nFootIndex];
    // Filled by position, height before radius. Both come from the model, so feet of different
    // sizes can be traced differently within one node.
    settings.m_traceSettings = {definition.m_flTraceHeight, definition.m_flTraceRadius};
    // The toe offset is relative to the ankle, and the bind transform takes it to model space: an
    // unrotated ankle at (0, 5, 4) and an offset of (6, 0, -4) give (6, 5, 0). Without an ankle
    // bone the position keeps its default; CompileFoot has already reported that.
    if (foot.m_nAnkleBoneIndex >= 0)
        settings.m_vFootBaseBindPosePositionMS =
            model.GetBindModelTransform({}, foot.m_nAnkleBoneIndex).TransformPoint(foot.m_vToeOffset);
    settings.m_flFootBaseLength = definition.m_flFootLength;
    // CompileFoot puts the same limits into FootFixedData_t. Both copies come from the item, so a
    // change to how limits are derived has to be made in both places.
    settings.m_flMaxRotationLeft = item.m_flMaxRotationLeft;
    settings.m_flMaxRotationRight = item.m_flMaxRotationRight;
    // Neither this tag nor the disable tag is checked here, so a foot may go without them.
    settings.m_footstepLandedTagIndex = context.GetTagIndex(item.m_footstepLandedTag);
    // Tracing and its angle blend are set once on the node and repeated for each foot, so they
    // cannot differ between feet.
    settings.m_bEnableTracing = m_bEnableGroundTracing;
    settings.m_flTraceAngleBlend = m_flTraceAngleBlend;
    settings.m_nDisableTagIndex = context.GetTagIndex(item.m_disableTagID);
    settings.m_nFootIndex = foot.m_nFootIndex;
    return settings;
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_FootLockNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    // Reported but not fatal: the loop below has nothing to do, and the node comes back with both
    // foot lists empty.
    if (m_items.IsEmpty())
        context.Error(this, "Foot Lock node (%s): No feet defined; node will do nothing", m_sName.Get());
    CSmartPtr<CFootLockUpdateNode> node(new CFootLockUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    // The settings are split over two targets, the pose operation's fixed settings and the node
    // itself, and each gets its own copy pass from the same document fields.
    CompileSettings(context, node->m_opFixedSettings);
    CopySettings(*this, *node);
    // The limits are clamped so that the range always contains zero, the undisturbed root height.
    // A maximum of -5 becomes 0 and a minimum of 20 becomes 0, while the defaults 100 and -100
    // stay.
    node->m_flMaxRootHeightOffset = std::max(m_flMaxRootHeightOffset, 0.0f);
    node->m_flMinRootHeightOffset = std::min(m_flMinRootHeightOffset, 0.0f);
    // Assigned by hand because the switch has another name in the update node.
    node->m_bApplyHipShift = m_bEnableHipShift;
    // Has to come after CopySettings, so that a true value in the document does not end up in the
    // node.
    node->m_bEnableVerticalCurvedPaths = false; // documents only carry it

    for (const CFootLockItem& item : m_items) {
        // FootItem_t holds references to the item's strings and is filled by position. The three
        // names have the same type, so swapping two of them would still compile. The temporary
        // lasts until the call ends, which is enough because the result is returned by value.
        const FootFixedData_t foot = CompileFoot({item.m_footName,
                                                  item.m_targetBoneName,
                                                  item.m_ikChainName,
                                                  item.m_flMaxRotationLeft,
                                                  item.m_flMaxRotationRight},
                                                 *this,
                                                 context);
        // CompileFoot leaves this report to its caller. Without a model no foot can be found, so
        // the error then appears once for each item.
        if (foot.m_nFootIndex < 0)
            context.Error(this,
                          "Foot Lock node (%s): Failed to find foot with name \"%s\"",
                          m_sName.Get(),
                          item.m_footName.Get());
        // Both lists grow in the same pass, even for a foot that was not found, so entry i of each
        // belongs to item i. With three items and the second unknown, both lists have three
        // entries, and the second holds an index of -1 beside default settings.
        node->m_opFixedSettings.m_footInfo.push_back(foot);
        node->m_footSettings.push_back(CompileFootSettings(item, foot, context));
    }
    return node;
}
