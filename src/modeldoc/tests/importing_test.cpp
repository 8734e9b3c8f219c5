/*
 * Checks the helpers that bring data from elsewhere into a model document: finding the place of a
 * bone or attachment by name, copying attachments, stripping an old prefix from the bone names of
 * a pose, and merging morph rules. Problems are collected in a CModelDocErrorList, whose texts and
 * counts the tests compare. Parts that need the Attachment or MorphRule type are skipped where
 * that type is not registered.
 */
#include "animframes/animframes.h"
#include "modeldoc/bone.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/importing.h"
#include "modeldoc/placement.h"
#include "testdocument.h"

namespace {

class ImportedDocuments : public ModelDocTest {
protected:
    CModelDoc m_Document;
};

// Goes through the text form of the attribute, so the tests need not know the class of the node.
// The attribute must exist, as the result of FindAttribute is used unchecked.
void SetText(CModelDocNode& node, const char* attribute, const char* text) {
    EXPECT_TRUE(node.FindAttribute(attribute)->AsValue()->SetValueFromString(node.GetPath(), text));
}

TEST_F(ImportedDocuments, FindPlacesByName) {
    m_Document.Create<CModelDocBone>("hand")->SetOrigin({1, 2, 3});
    m_Document.CreateNode("Folder", "grip");
    CTransform place;
    // Names of bones are found whatever their case.
    EXPECT_TRUE(FindBoneTransform(&m_Document, "HAND", &place));
    EXPECT_EQ(place.position, Vector(1, 2, 3));
    EXPECT_FALSE(FindBoneTransform(&m_Document, "grip", &place));
    // A failed search resets the result: place still held 1 2 3 from the search before.
    EXPECT_EQ(place, CTransform());
    EXPECT_FALSE(FindBoneTransform(nullptr, "hand", nullptr));
    EXPECT_FALSE(FindAttachmentTransform(&m_Document, "hand", &place));

    // Skipping leaves the test at this point, but the checks above have already counted.
    if (!FindModelDocNodeType("Attachment")) GTEST_SKIP() << "there are no attachments yet";
    CModelDocNode* grip = m_Document.CreateNode("Attachment", "grip");
    SetText(*grip, "relative_origin", "0 0 5");
    EXPECT_TRUE(FindAttachmentTransform(&m_Document, "grip", &place));
    EXPECT_EQ(place.position, Vector(0, 0, 5));
    grip->SetTargetName("hand");
    EXPECT_TRUE(FindAttachmentTransform(&m_Document, "grip", &place));
    // With a bone as its target, the attachment is placed relative to it: 1 2 3 of the hand plus 0
    // 0 5 gives 1 2 8.
    EXPECT_EQ(place.position, Vector(1, 2, 8));

    CModelDoc other;
    CopyAttachmentsBetweenDocuments(m_Document, 1, other);
    EXPECT_TRUE(FindAttachmentTransform(&other, "grip", &place));
    // The other document has no bone "hand", so the copy is left with its own offset.
    EXPECT_EQ(place.position, Vector(0, 0, 5));
}

TEST_F(ImportedDocuments, StripOldPrefixesOfBones) {
    CAnimFrameData pose;
    for (const char* name : {"BraskBiped_Spine", "braskbiped.Head", "BraskBipedal", "Neck"})
        pose.AddStream(name, MeshStreamType::Transform);
    CModelDocErrorList errors;
    StripBonePrefixFromStreams(pose, errors);
    EXPECT_FALSE(errors.HasErrors());
    // The prefix goes with either "_" or "." behind it and in any case. "BraskBipedal" has no such
    // separator and keeps its name.
    const char* expected[] = {"Spine", "Head", "BraskBipedal", "Neck"};
    for (int i = 0; i < 4; ++i) EXPECT_STREQ(pose.GetStreamName(i), expected[i]);

    // "NECK" would clash with "Neck", as case does not count, so the stream keeps its full name.
    // It is then renamed at index 4 for the second failure, where nothing would remain after the
    // prefix. The list is not cleared between the calls, so both errors are in it.
    pose.AddStream("BraskBiped_NECK", MeshStreamType::Transform);
    StripBonePrefixFromStreams(pose, errors);
    EXPECT_TRUE(pose.RenameStream(4, "BraskBiped."));
    StripBonePrefixFromStreams(pose, errors);
    ASSERT_EQ(errors.m_Errors.Count(), 2);
    EXPECT_EQ(errors.m_Errors[0].m_Text,
              "Cannot strip prefix from bone 'BraskBiped_NECK', bone 'NECK' already exists in the bind pose");
    EXPECT_EQ(errors.m_Errors[1].m_Text, "Cannot string prefix from bone 'BraskBiped.' - no name remaining!");
}

TEST_F(ImportedDocuments, MergeMorphRules) {
    if (!FindModelDocNodeType("MorphRule")) GTEST_SKIP() << "there are no morph rules yet";
    CModelDoc source;
    const auto add = [](CModelDoc& document, const char* target, const char* expression) {
        CModelDocNode* rule = document.CreateNode("MorphRule");
        SetText(*rule, "target", target);
        SetText(*rule, "expression", expression);
        return rule;
    };
    CModelDocNode* smile = add(m_Document, "smile", "a + b");
    add(source, "Smile", "a - b"), add(source, "frown", "c"), add(source, "FROWN", "C");
    CModelDocErrorList errors;
    ::MergeMorphRules(source, m_Document, smile, errors);
    // "Smile" clashes with the existing "smile" and is not added. "frown" is new, and "FROWN" does
    // not make a third rule, so two remain.
    EXPECT_EQ(m_Document.FindSingletonNode("MorphRuleList")->GetChildCount(), 2);
    ASSERT_EQ(errors.m_Warnings.Count(), 2);
    EXPECT_EQ(errors.m_Warnings[1].m_Text, "Conflicting morph rule :: Smile = a - b");
}

} // namespace
