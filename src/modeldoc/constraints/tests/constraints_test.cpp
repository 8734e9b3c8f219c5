/*
 * Tests animation constraints as nodes of a document: which bones they read and move, how they
 * change when the model is scaled or mirrored, and whether a pose space constraint keeps its data
 * through copying, saving, loading and undo. Inputs and outputs are child nodes of an aim
 * constraint, while the pose space node keeps them in a constraint object of its own and gives
 * access to it through attributes.
 */
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/bone.h"
#include "modeldoc/constraints/posespace.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/tests/testcompile.h"

namespace {

class ModelConstraints : public ModelDocTest {
protected:
    CModelDoc m_Document;

    template <class Node> Node& Add(CModelDocNode* parent, const char* name = "") {
        return *m_Document.Create<Node>(name, parent);
    }
    // Turns a refused display text into "none", so that it can't be confused with an empty one.
    static std::string Text(const CModelDocNode& node) {
        CUtlString text;
        return node.GetDisplayText(&text, 0) ? text : "none";
    }
};

TEST_F(ModelConstraints, TellWhatTheyReadAndMove) {
    CModelDocNode* list = m_Document.FindSingletonNode("AnimConstraintList");
    auto& aim = Add<CModelDocAnimConstraintAim>(list);
    EXPECT_EQ(Text(aim), "none");
    // The display text lists both spellings and skips the empty name, while the output names treat
    // "hand" and "Hand" as one bone and keep the first.
    for (const char* bone : {"hand", "Hand", ""}) Add<CModelDocAnimConstraintSlave>(&aim).m_ParentBoneName = bone;
    EXPECT_EQ(Text(aim), "Aim :: hand, Hand");
    CUtlVector<CUtlString> names;
    aim.GetOutputBoneNames(names);
    EXPECT_EQ(names, CUtlVector<CUtlString>{"hand"});

    auto& input = Add<CModelDocAnimConstraintBoneInput>(&aim);
    CModelDocErrorList errors;
    input.Validate(errors, 0);
    ASSERT_EQ(errors.m_Warnings.size(), 1u);
    EXPECT_EQ(errors.m_Warnings[0].m_Text, "Constraint missing parent bone");
    EXPECT_EQ(Text(input), "Bone Input :: <NONE>");
    input.m_ParentBoneName = "elbow";
    // Stands below another input and not directly below the constraint, and is still found.
    Add<CModelDocAnimConstraintBoneInput>(&input).m_ParentBoneName = "wrist";
    Add<CModelDocAnimConstraintAttachmentInput>(&aim).m_ParentAttachmentName = "grip";
    // An attachment input is resolved to the bone that carries the attachment, here "palm", and
    // "grip" matches "GRIP" despite the case.
    Add<CModelDocAttachment>(nullptr, "GRIP").SetTargetName("palm");
    // Still holds "hand" from the query above.
    names.clear();
    aim.GetInputBoneNames(names);
    EXPECT_EQ(names, (CUtlVector<CUtlString>{"elbow", "wrist", "palm"}));
}

TEST_F(ModelConstraints, FollowTheModelWhenItIsMirrored) {
    auto& aim = Add<CModelDocAnimConstraintAim>(nullptr);
    // Not of unit length, to show that the vector comes out normalized and isn't stretched by the
    // scale of 3.
    aim.m_vUpVector = {0, 0, 2};
    aim.ApplyScaleAndMirror({.m_flScale = 3});
    EXPECT_EQ(aim.m_vUpVector, Vector(0, 0, 1));
    EXPECT_EQ(aim.m_AimOffset, QAngle());
    aim.ApplyScaleAndMirror({.m_bMirrorY = true});
    // Compared without its sign, because 180 and -180 are the same turn.
    EXPECT_NEAR(std::abs(aim.m_AimOffset.y), 180, 1e-3f);

    auto& input = Add<CModelDocAnimConstraintBoneInput>(&aim);
    Add<CModelDocBone>(nullptr, "hip").SetOrigin({10, 0, 0});
    // Without a bone the offset is in model space: 1 * 2, mirrored, gives -2. Below "hip" the
    // frame is mirrored as well, so the offset stays at +2.
    for (const auto& [bone, expected] : {std::pair{"", Vector(-2, 0, 0)}, {"hip", Vector(2, 0, 0)}}) {
        input.m_ParentBoneName = bone;
        // Set again in both rounds, because the transformation changes it in place.
        input.m_vRelativeOrigin = {1, 0, 0};
        input.ApplyScaleAndMirror({.m_flScale = 2, .m_bMirrorX = true});
        // A mirrored bone has its X axis the other way round.
        EXPECT_NEAR((input.m_vRelativeOrigin - expected).Length(), 0, 1e-4f) << bone;
    }
}

TEST_F(ModelConstraints, HoldExamplesOfPoses) {
    // Given no parent, the node lands in the "AnimConstraintList", where the check below expects
    // it as the first child.
    auto& node = Add<CModelDocAnimConstraintPoseSpaceBone>(nullptr);
    CBoneConstraintPoseSpaceBone& constraint = node.GetConstraintForModify();
    for (const char* bone : {"a", "b"}) constraint.AddOutputBone(bone);
    constraint.AddInput({1, 2, 3});
    // There is one input and there are two outputs, so (0, 1) means the first input and the bone
    // "b".
    constraint.SetOutputTransform(0, 1, {{4, 5, 6}, 1, {}});
    EXPECT_EQ(Text(node), "PoseSpaceBone :: a, b");
    CModelDocNameRemapTable table;
    table.Insert("b", "c");
    EXPECT_TRUE(node.RemapReferences(table));
    // Returns false because the first run left no "b" to replace.
    EXPECT_FALSE(node.RemapReferences(table));
    EXPECT_EQ(Text(node), "PoseSpaceBone :: a, c");
    const auto set = [&](const char* name, const char* value) {
        // Opens a group for each change, so that the single Undo at the end takes back "second"
        // and nothing before it.
        m_Document.BeginUndoGroup("%s", name);
        return node.FindAttribute(name)->AsValue()->SetValueFromString(node.GetPath(), value);
    };
    set("falloff", "0.25");
    set("rbf_type", "2");
    set("rbf_type", "7");
    set("attachment_name", "first");
    set("attachment_name", "second");
    const auto check = [](const CModelDoc& document) {
        const auto& copy = dynamic_cast<const CModelDocAnimConstraintPoseSpaceBone&>(
            *document.FindSingletonNode("AnimConstraintList")->GetChild(0));
        EXPECT_EQ(copy.GetConstraint().GetOutputTransform(0, 1).position, Vector(4, 5, 6));
        EXPECT_EQ(copy.GetFalloff(), 0.25f);
        // The later attempt to set 7 has no effect, and the 2 from before stays.
        EXPECT_EQ(copy.GetRbfType(), 2);
        EXPECT_EQ(copy.GetAttachmentName(), "second");
    };
    check(m_Document);
    check(*m_Document.Clone(MODELDOC_NO_UNDO));
    CModelDoc loaded;
    const std::string text = SaveModelText(m_Document);
    EXPECT_TRUE(loaded.LoadFromText(text));
    check(loaded);
    // Saving what was loaded gives the same text again, so the round trip loses nothing that is
    // written.
    EXPECT_EQ(SaveModelText(loaded), text);
    // The loaded copy has the falloff 0.25 although this word isn't in the text, so the value is
    // saved in another form.
    EXPECT_EQ(text.find("falloff"), text.npos);
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(node.GetAttachmentName(), "first");
}

} // namespace
