/*
 * Checks the table of node types: how types are looked up, what they inherit from their base, what
 * the creation wizard asks, and which of them exist for a set of features. Words from a game's
 * settings become flags through ParseModelDocFeatures, and a CModelDocNodeTypes built from such
 * flags holds the matching types.
 */
#include "modeldoc/editorsupport.h"
#include "modeldoc/nodetypes.h"
#include "testdocument.h"

#include <algorithm>
#include <map>
#include <memory>

namespace {

class ModelNodeTypes : public ModelDocTest {};

TEST_F(ModelNodeTypes, SurviveSavingCopyingAndUndo) { TestAllModelNodeTypes(); }

TEST_F(ModelNodeTypes, TakeFromTheirBaseWhatTheyDoNotSay) {
    // The lookup ignores case, while the result carries the name as it was declared.
    const ModelDocNodeTypeInfo_t* bone = FindModelDocNodeType("bone");
    ASSERT_TRUE(bone);
    EXPECT_STREQ(bone->name, "Bone");
    EXPECT_STREQ(bone->base->name, "Transform");
    EXPECT_EQ(bone->base->names, NAMES_GENERAL);
    EXPECT_EQ(bone->GetIconPath(), "tools/images/modeldoc_editor/outliner_icon_bone.png");
    EXPECT_TRUE(bone->IsA(CUtlStringToken("Node")));
    // Skeleton has no C++ class of its own and so shares the class info of the plain node.
    EXPECT_EQ(FindModelDocNodeType("Skeleton")->classInfo, &CModelDocNode::s_classInfo);
    EXPECT_EQ(FindModelDocNodeType("PrimarySelectionSet")->names, NAMES_GENERAL);

    std::vector<ModelDocClassID> parents;
    CollectAllowedParents(*FindModelDocNodeType("PrimarySelectionSet"), parents);
    ASSERT_EQ(parents.size(), 2u);
    EXPECT_EQ(parents[0], ModelDocClassID("RootNode"));
    // Transform is known, as the base of Bone, but cannot be created itself. Hologram is not known
    // at all. Both give null.
    EXPECT_EQ(CreateNodeOfClass("Transform"), nullptr);
    EXPECT_EQ(CreateNodeOfClass("Hologram"), nullptr);
    // Documents make their lists in this order.
    const auto place = [](const char* name) {
        return std::ranges::find(GetModelDocNodeTypes(), FindModelDocNodeType(name)) - GetModelDocNodeTypes().begin();
    };
    // Bone comes before RootNode although the root is its ancestor in a document, so the order of
    // the table must not be taken for that of the tree.
    EXPECT_LT(place("TestNode"), place("Bone"));
    EXPECT_LT(place("Bone"), place("RootNode"));
    EXPECT_LT(place("RootNode"), place("Node"));
}

TEST_F(ModelNodeTypes, AskBeforeTheyAreMade) {
    std::map<std::string, std::string> questions;
    for (const ModelDocNodeTypeInfo_t* type : GetModelDocNodeTypes()) {
        // No document takes these nodes, so the pointer has to own them. Types that cannot be
        // created give null and are passed over.
        const std::unique_ptr<CModelDocNode> node(CreateNodeOfClass(type->name));
        if (!node) continue;
        CUtlVector<ModelDocWizardStep_t> steps;
        node->GetCreationWizardSteps(steps);
        for (const ModelDocWizardStep_t& step : steps) {
            const std::string member = step.m_Parameters.GetMemberString("target_attribute", "");
            // A step that names a target attribute must name one that the node really has;
            // otherwise the answer would have nowhere to go.
            EXPECT_TRUE(member.empty() || node->FindAttribute(member.c_str())) << type->name << " " << member;
            // Joins the steps of a type into one string: an attachment asks for its name and then
            // for a bone, which gives "name_prompt; attribute_picker parent_bone; ".
            questions[type->name] += step.m_Kind + (member.empty() ? "" : " " + member) + "; ";
        }
    }
    const std::pair<const char*, const char*> expected[] = {
        {"AnimAlign", "attribute_picker align_to_anim; attribute_picker bone; "},
        {"AnimTurn", "file_browse source_filename; set_initial_value pose_param_name; "},
        {"Attachment", "name_prompt; attribute_picker parent_bone; "},
        {"AnimEvent", "frame_range; "},
        {"Hitbox", "attribute_picker parent_bone; parent_picker; "},
        {"MeshDrawOrder", "set_array_attr_from_pick_type draw_order; "},
        {"Folder", ""},
    };
    // A type without steps has no entry yet; operator[] adds an empty one, which is what Folder
    // expects.
    for (const auto& [type, steps] : expected) EXPECT_EQ(questions[type], steps) << type;
}

TEST_F(ModelNodeTypes, DependOnTheFeaturesOfTheGame) {
    // Semicolons and blanks both separate words, case does not count, and repeated, empty or
    // unknown words do no harm. The word that forces compatibility sets the check flag along with
    // its own, and the name of the game can add a feature without any word.
    const struct {
        const char *words, *game;
        uint32_t features;
    } cases[] = {
        {"", "village", 0},
        {"AnimGraph;acl;acl", "village", FEATURE_ANIMGRAPH | FEATURE_ACL},
        {"animgraph acl", "village", FEATURE_ANIMGRAPH | FEATURE_ACL},
        {"animturn;hover;;default_lod_0", "", FEATURE_DEFAULT_LOD_0},
        {"animgraph_compatibility_force", "", FEATURE_ANIMGRAPH_CHECK | FEATURE_ANIMGRAPH_FORCE},
        {"", "The Trellis", FEATURE_TREL},
    };
    for (const auto& test : cases)
        EXPECT_EQ(ParseModelDocFeatures(test.words, test.game), test.features) << test.words << test.game;

    // One feature of the type's or of its base's is enough.
    const struct {
        // Bone asks for no feature and exists even with none. SpawnConfig is content with either
        // of two, while the editor feature alone is not enough for ConfigGroup.
        uint32_t features;
        const char* type;
        bool exists;
    } types[] = {
        {0, "Bone", true},
        {0, "IKChain", false},
        {FEATURE_ANIMGRAPH, "IKChain", true},
        {FEATURE_EDITORCONFIG, "SpawnConfig", true},
        {FEATURE_MODELCONFIG, "SpawnConfig", true},
        {FEATURE_EDITORCONFIG, "ConfigGroup", false},
        {FEATURE_TREL, "AnimTurn", true},
    };
    // Builds a table of its own for each row, so the result does not depend on the features that
    // the test program was started with.
    for (const auto& test : types)
        EXPECT_EQ(CModelDocNodeTypes(test.features).Find(CUtlStringToken(test.type)) != nullptr, test.exists)
            << test.type << " with " << test.features;
    // The library is already initialized, so this call is the second one and ends the process.
    // EXPECT_EXIT runs it in a child process, which lets the other tests go on. The message is a
    // regular expression, hence the escaped parentheses.
    EXPECT_EXIT(InitModelDocLib(), testing::ExitedWithCode(1), "Calling InitModelDocLib\\(\\) twice in the same DLL.");
}

} // namespace
