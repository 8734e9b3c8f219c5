/*
 * Compiles document nodes one at a time against a small model with one leg, and compares the
 * runtime nodes and the messages with what is expected. The fixture builds the model, and most
 * tests pass a table of cases to Check, which adds the node, compiles it and compares. The
 * expected texts hold plain indices of bones, chains, feet and sequences, which follow from the
 * order in which the constructor adds them. Inserting something earlier in one of those lists
 * therefore shifts the numbers in many cases, while appending does not.
 */
#include "animgraphdoclib/nodes/tests/movement/nodecompile.h"

using testing::ElementsAreArray;

// A model with a leg (thigh, calf, ankle), of which the ankle holds an attachment.
struct LegModelTest : NodeCompileTest {
    LegModelTest() {
        // Each place is relative to the parent bone, so the ankle stands at height 20 - 8 - 9 = 3
        // in model space. The leg is 8 + 9 = 17 long. The numbers expected in the Feet test come
        // from these.
        const Vector places[] = {{0, 0, 20}, {0, 0, -8}, {0, 0, -9}};
        const char* names[] = {"thigh", "calf", "ankle"};
        // Bone i has bone i - 1 as its parent, which gives the thigh -1, no parent.
        for (int i = 0; i < 3; ++i)
            model.m_Bones.push_back({CUtlStringToken(names[i]), i - 1, names[i], {places[i], 1, {}}});
        // The chain "leg" comes second, so that its index is 1 and a lookup that wrongly gave 0
        // would be noticed. "short" has two joints instead of three and serves a case that fails.
        KeyValues3 chains;
        EXPECT_TRUE(LoadKV3Text_NoHeader(&chains, nullptr, R"({ ikdata = { m_IKChains = [
            { m_Name = "short" m_Joints = [ { m_Bone = { m_Name = "calf" } }, { m_Bone = { m_Name = "ankle" } } ] },
            { m_Name = "leg" m_Joints = [ { m_Bone = { m_Name = "thigh" } }, { m_Bone = { m_Name = "calf" } },
                                          { m_Bone = { m_Name = "ankle" } } ] } ] } })"));
        EXPECT_TRUE(model.LoadSettings(chains));
        const auto data = std::make_shared<CModelAnimationData>();
        data->m_LODs.resize(1);
        // "legs" has index 1, which tells it apart both from the first list and from the -1 of a
        // list that was not found.
        data->m_WeightLists = {{"all"}, {"legs"}};
        EXPECT_TRUE(model.SetAnimationData(data));
        // The usable foot is again the second one, so the cases expect foot index 1. The first has
        // an empty ankle bone name, which the foot lock case reports as a bone that cannot be
        // found.
        model.m_Feet.resize(2);
        model.m_Feet[0].m_name = "stump"; // without an ankle
        model.m_Feet[1].m_name = "left";
        model.m_Feet[1].m_ankleBoneName = "ankle";
        // Added to the ankle at height 3, this puts the foot base at (3, 0, 2) in the bind pose.
        model.m_Feet[1].m_vBallOffset = {3, 0, -1};
        model.m_Feet[1].m_flFootLength = 4;
        model.m_Feet[1].m_flTraceHeight = 30;
        model.m_Feet[1].m_flTraceRadius = 2;
        // The model has no bone "tail". The Aims test expects such an entry to stay in the
        // compiled chain with bone index -1 and its weight of 1.
        model.m_LookAtChains = {{"leg", {{"calf", 0.5f}, {"tail", 1}}}};
        CModel::Attachment_t& toe = model.m_Attachments.emplace_back();
        toe.m_Name = CUtlStringToken("toe");
        toe.m_Attachment.m_name = "toe";
        // The cases recognize this attachment by its one influence, on bone 2, the ankle.
        toe.m_Attachment.m_nInfluences = 1;
        toe.m_InfluenceBones[0] = 2;
        CModel::Attachment_t other;
        other.m_Attachment.m_name = "other";
        // Inserting at the front moves "toe" to index 299, past the 255 that a byte can hold. The
        // reference toe must not be used after this line, because the insertion moves the elements
        // and may reallocate them.
        model.m_Attachments.insert(model.m_Attachments.begin(), 299, other); // more than 8 bits can tell apart
        // The cases expect "walk" at sequence 0 and "pose" at 1, which the base fixture has to
        // supply, so "aim" becomes 2. Its 10 frames are the number that an aim matrix asks for.
        model.m_Sequences.push_back(new CTestAnimation("aim", 10));
        // These take the indices 3 to 9 in the order written here, so "run_w" is 8 and "run_sw" is
        // 9.
        for (const char* name : {"run_s", "run_se", "run_e", "run_ne", "run_n", "run_w", "run_sw"}) // no "run_nw"
            model.m_Sequences.push_back(new CTestAnimation(name, 31));
    }

    // One node to compile: its class, its fields as KeyValues text, the runtime fields expected,
    // and the messages in the order they are reported. Leaving out the messages means that none
    // may appear. An empty compiled text still demands a node, while null demands that there is
    // none.
    struct Case {
        const char *className, *members, *compiled; // null: nothing
        std::vector<const char*> messages = {};
    };
    // Runs the cases in order. A failed ASSERT leaves this function and skips the remaining cases,
    // but the test that called it goes on.
    void Check(std::initializer_list<Case> cases) {
        for (const Case& c : cases) {
            // Names the case in each failure, since the line numbers reported are those of this
            // loop and the same for all cases.
            SCOPED_TRACE(std::string(c.className) + " " + c.members);
            AddNode(c.className, c.members);
            const CAnimUpdateNodeBase* node = Compile();
            // This has to stop the loop: past it, a node that exists surely has an expected text
            // too, so FindDifferences is not handed a null string.
            ASSERT_EQ(node != nullptr, c.compiled != nullptr);
            // Fields that the expected text does not name are not compared. The second
            // BoneMaskNode case of Mixes connects both children and lists only the weight list
            // index.
            EXPECT_EQ(node ? FindDifferences(*node, c.compiled) : "", "");
            EXPECT_THAT(messages, ElementsAreArray(c.messages));
        }
    }
};

// Covers nodes that mix several children. A connected CHILD compiles to node index 1 and an empty
// input to -1, and a missing child is reported without failing the compile.
TEST_F(LegModelTest, Mixes) {
    constexpr const char* missing = "1 Add: Add node is missing a child.  Will use t-pose by default";
    constexpr const char* missingMasked = "1 Bone Mask: BoneMask node is missing a child.  Will use t-pose by default.";
    // An Add node reports once per missing input, so two empty inputs give two messages, while a
    // Choice node reports once however many are missing. Choice weights are divided by their sum:
    // 1, 3 and 0 become 0.25, 0.75 and 0. The weights 2 and -2 add up to 0, which cannot be
    // divided by, and the children are expected to share equally, 0.5 each. Blend times that are
    // not given come out as 0.2.
    Check({
        {"AddNode", "", "m_pChild1 = { m_nodeIndex = -1 }", {missing, missing}},
        {"AddNode",
         "m_baseInput = CHILD m_additiveInput = CHILD m_bResetAdditive = false",
         "m_pChild1 = { m_nodeIndex = 1 } m_pChild2 = { m_nodeIndex = 1 } m_bResetChild1 = true m_bResetChild2 = "
         "false"},
        {"BoneMaskNode",
         "m_weightListName = 'legs' m_inputConnection1 = CHILD",
         "m_nWeightListIndex = 1 m_pChild1 = { m_nodeIndex = 1 } m_pChild2 = { m_nodeIndex = -1 }",
         {missingMasked}},
        {"BoneMaskNode",
         "m_inputConnection1 = CHILD m_inputConnection2 = CHILD m_bUseBlendScale = true",
         "m_nWeightListIndex = -1",
         {"2 Bone Mask: BoneMask node has invalid weight list",
          "2 Bone Mask: BoneMask node has Blend Source set to \"Parameter\" but does not have a valid parameter set"}},
        {"ChoiceNode", "", "m_children = [] m_weights = []"},
        {"ChoiceNode",
         "m_children = [ { m_weight = 1.0 m_inputConnection = CHILD }, { m_weight = 3.0 m_blendTime = 1.0 }, {} ]",
         "m_children = [ { m_nodeIndex = 1 }, { m_nodeIndex = -1 }, { m_nodeIndex = -1 } ] "
         "m_weights = [ 0.25, 0.75, 0.0 ] m_blendTimes = [ 0.2, 1.0, 0.2 ]",
         {"1 Choice: Choice node is missing one or more children"}},
        {"ChoiceNode",
         "m_children = [ { m_weight = 2.0 m_inputConnection = CHILD }, { m_weight = -2.0 m_inputConnection = CHILD } ]",
         "m_weights = [ 0.5, 0.5 ]"},
    });
}

// Masks have shares of the model's morphs too, which are numbered from 1.
TEST_F(LegModelTest, MasksFitTheMorphs) {
    // A copy of the fixture's data that the test can write to. The model is given this same
    // object, so that the loop below can change the mask through data without setting it on the
    // model again.
    const auto data = std::make_shared<CModelAnimationData>(*model.GetAnimationData());
    data->m_Channels.push_back({PoseChannelType_t::Float, 4});
    data->m_FloatControllers = {{1, 0}, {2, 0}};
    // Two elements with a weight for each. The loop replaces only the elements, so the two weights
    // stay as they are in every case.
    data->m_WeightLists[1].m_Channels = {{0, {{false, {1, 2}, {1, 1}}}}};
    model.m_Morphs.resize(2);
    ASSERT_TRUE(model.SetAnimationData(data));
    // With two morphs the valid numbers are 1 and 2, so 0 and 3 lie just outside at either end.
    // The last case has one index against two weights. Unlike a weight list that is not found, a
    // malformed one must make the whole compile fail.
    struct Case {
        CUtlVector<int> morphs;
        const char* error; // null: none
    } cases[] = {
        {{1, 2}, nullptr},
        {{0, 1}, "2 Bone Mask: BoneMask \"legs\" on model guard has indices outside the valid range for its skeleton"},
        {{1, 3}, "2 Bone Mask: BoneMask \"legs\" on model guard has indices outside the valid range for its skeleton"},
        {{1}, "2 Bone Mask: BoneMask \"legs\" on model guard does not have matching indices and weights"},
    };
    // The messages quote the model's name, so it has to be set before the first compile.
    model.m_sName = "guard";
    for (const Case& c : cases) {
        data->m_WeightLists[1].m_Channels[0].m_LODs[0].m_Elements = c.morphs;
        AddNode("BoneMaskNode", "m_weightListName = 'legs' m_inputConnection1 = CHILD m_inputConnection2 = CHILD");
        EXPECT_EQ(Compile() == nullptr, c.error != nullptr);
        EXPECT_EQ(messages, c.error ? std::vector<std::string>{c.error} : std::vector<std::string>());
    }
}

TEST_F(LegModelTest, BlendsByOneValue) {
    constexpr const char* noParameter = "2 Blend 1D: Blend Source set to \"Parameter\", but no parameter is set";
    constexpr const char* noChild = "1 Blend 1D: Blend item is missing a connection to a child node";
// The blend values 3, 1 and 2 are out of order on purpose of the sorting: ascending they are
// children 1, 2 and 0, which is the m_sortedOrder expected. The children themselves must stay in
// their written order. The third has no connection, so each use of this text also brings the
// noChild message.
#define CHILDREN                                                                                                       \
    "m_param = { m_id = 1 } m_children = [ { m_blendValue = 3.0 m_inputConnection = CHILD }, "                         \
    "{ m_blendValue = 1.0 m_inputConnection = CHILD }, { m_blendValue = 2.0 } ]"
    // With BlendKey_Velocity the written values no longer decide the order, and 0, 1, 2 is
    // expected. The directional node looks up the prefix with eight suffixes, in the order s, se,
    // e, ne, n, nw, w, sw. "run_nw" does not exist and gives -1, and the duration is the mean over
    // all eight places: seven of one second and one of zero make 7 / 8 = 0.875. A value source
    // such as MoveHeading or MoveSpeed needs no parameter, so its absence is not reported there.
    Check({
        {"BlendNode", "", "m_children = []", {noParameter}},
        {"BlendNode",
         CHILDREN,
         "m_children = [ { m_nodeIndex = 1 }, { m_nodeIndex = 1 }, { m_nodeIndex = -1 } ] "
         "m_targetValues = [ 3.0, 1.0, 2.0 ] m_sortedOrder = [ 1, 2, 0 ] m_paramIndex = { m_index = 0 }",
         {noChild}},
        {"BlendNode", CHILDREN "m_blendKeyType = 'BlendKey_Velocity'", "m_sortedOrder = [ 0, 1, 2 ]", {noChild}},

        {"DirectionalBlendNode",
         "m_animNamePrefix = 'run' m_blendValueSource = 'MoveHeading'",
         "m_hSequences = [ 3, 4, 5, 6, 7, -1, 8, 9 ] m_duration = 0.875",
         {"2 Directional Blend: Directional Blend node is missing a sequence"}},
        {"CycleControlNode",
         "m_inputConnection = CHILD",
         "m_pChildNode = { m_nodeIndex = 1 }",
         {"2 Cycle Control: Cycle Control node is missing its control parameter"}},
        {"CycleControlNode", "m_valueSource = 'MoveSpeed'", "m_pChildNode = { m_nodeIndex = -1 }"},
    });
}

TEST_F(LegModelTest, TagsOfAnimations) {
// Starts at 0.25 and lasts 0.5, so the compiled span ends at 0.75. The argument has to be a string
// literal, because it is joined with the literals around it.
#define SPAN(tag)                                                                                                      \
    "{ _class = 'CAnimGraphDoc_TagSpan' m_id = { m_id = " tag " } m_fStartCycle = 0.25 m_fDuration = 0.5 }"
    CSmartPtr<CAnimGraphDoc_ClipData> clip(new CAnimGraphDoc_ClipData);
    clip->m_clipName = "walk";
    // The graph knows tag 9, which compiles to index 0, but not tag 10, which gives -1 or is left
    // out. Spans added this way run from 0 to 0.1, which tells them apart from those of SPAN.
    for (uint32_t tag : {9, 10}) clip->AddTagSpan(AnimTagID(tag));
    auto& clips = graph->m_clipDataManager.m_itemTable;
    // FindOrInsert returns the position of the clip's name in the table, and the clip is then
    // stored in that slot.
    clips.Value(clips.FindOrInsert(clip->m_clipName, HashString(clip->m_clipName))) = clip;
    // The node's own spans come first, then those of the clip, and null entries are skipped. Cycle
    // Control Clip keeps the clip's unknown tag as -1, whereas Direct Playback drops it; both
    // report it. In the 2D blend the null item is skipped as well, so the child node's item lands
    // at index 1, as m_nodeItemIndices says. Its duration is the custom 3.0 even without the flag,
    // while "walk" keeps its own 1.0. An item without a sequence or child stays in the list with
    // both indices at -1.
    Check({
        {"CycleControlClipNode",
         "m_valueSource = 'MoveSpeed' m_sequenceName = 'walk' m_tagSpans = [ " SPAN("9") ", null ]",
         "m_hSequence = 0 m_duration = 1.0 m_tags = [ { m_tagIndex = 0 m_startCycle = 0.25 m_endCycle = 0.75 }, "
         "{ m_tagIndex = 0 m_startCycle = 0.0 m_endCycle = 0.1 }, "
         "{ m_tagIndex = -1 m_startCycle = 0.0 m_endCycle = 0.1 } ]",
         {"2 walk: Clip Span has invalid tag"}},
        {"CycleControlClipNode",
         "m_tagSpans = [ " SPAN("10") " ]",
         "m_hSequence = -1 m_duration = 0.0",
         {"2 Cycle Control Clip: Cycle Control Clip node is missing its control parameter",
          "2 Cycle Control Clip: Node Span has invalid tag",
          "2 Cycle Control Clip: Keyframed node does not have a valid sequence"}},
        {"CycleControlClipNode",
         "m_valueSource = 'MoveSpeed' m_sequenceName = 'pose'",
         "m_hSequence = 1 m_duration = 0.0",
         {"0 pose: Sequence pose has zero duration; consider replacing this node with a Single Frame node for better "
          "perf"}},
        {"DirectPlaybackNode",
         "m_inputConnection = CHILD",
         "m_pChildNode = { m_nodeIndex = 1 } m_bFinishEarly = false m_bResetOnFinish = true m_allTags = [ "
         "{ m_sequenceName = 'walk' m_tags = [ { m_tagIndex = 0 m_startCycle = 0.0 m_endCycle = 0.1 } ] } ]",
         {"1 Direct Playback: Clip[walk] Span has invalid tag"}},
        {"Blend2DNode",
         "m_paramX = { m_id = 1 } m_blendSourceY = 'MoveSpeed' m_tagSpans = [ " SPAN(
             "9") " ] m_items = [ null, "
                  "{ _class = 'CAnimGraphDoc_SequenceBlend2DItem' m_sequenceName = 'walk' m_blendValue = [ 1.0, 2.0 ] "
                  "}, "
                  "{ _class = 'CAnimGraphDoc_NodeBlend2DItem' m_inputConnection = CHILD m_flCustomDuration = 3.0 }, "
                  "{ _class = 'CAnimGraphDoc_SequenceBlend2DItem' m_flCustomDuration = 1.5 m_bUseCustomDuration = true "
                  "} ]",
         "m_nodeItemIndices = [ 1 ] m_tags = [ { m_tagIndex = 0 m_startCycle = 0.25 m_endCycle = 0.75 } ] m_items = [ "
         "{ m_tags = [ { m_tagIndex = 0 m_startCycle = 0.0 m_endCycle = 0.1 }, "
         "{ m_tagIndex = -1 m_startCycle = 0.0 m_endCycle = 0.1 } ] m_pChild = { m_nodeIndex = -1 } m_hSequence = 0 "
         "m_vPos = [ 1.0, 2.0 ] m_flDuration = 1.0 m_bUseCustomDuration = false }, "
         "{ m_tags = [] m_pChild = { m_nodeIndex = 1 } m_hSequence = -1 m_vPos = [ 0.0, 0.0 ] m_flDuration = 3.0 "
         "m_bUseCustomDuration = false }, "
         "{ m_tags = [] m_pChild = { m_nodeIndex = -1 } m_hSequence = -1 m_vPos = [ 0.0, 0.0 ] m_flDuration = 1.5 "
         "m_bUseCustomDuration = true } ]"}, // the message about the missing tag is the item's
        {"Blend2DNode",
         "",
         "m_items = []",
         {"2 Blend 2D: Blend Source for the X Axis set to \"Parameter\", but no parameter is set",
          "2 Blend 2D: Blend Source for the Y Axis set to \"Parameter\", but no parameter is set"}},
    });
}

TEST_F(LegModelTest, Aims) {
// Ends with a space so that further fields can follow directly in the next literal.
#define TOE "m_inputConnection = CHILD m_attachmentName = 'toe' "
    // Maximum frames are the frame count less one: 9 for "aim" and 30 for "walk". An aim matrix
    // complains about the 31 frames of "walk" but still compiles with it, and a lean matrix
    // accepts them without a message. Attachment names are case-sensitive, so 'TOE' is not found.
    // In the world space look-at case the target does not count as a position although
    // m_bIsPosition is set, and the yaw limit is 180 instead of 45.
    Check({
        {"AimMatrixNode",
         TOE "m_sequenceName = 'aim' m_blendMode = 'AimMatrixBlendMode_BoneMask' m_boneMaskName = 'legs'",
         "m_pChildNode = { m_nodeIndex = 1 } m_hSequence = 2 m_bResetChild = true m_opFixedSettings = { "
         "m_attachment = { m_numInfluences = 1 } m_nSequenceMaxFrame = 9 m_nBoneMaskIndex = 1 "
         "m_bTargetIsPosition = true }"},
        {"AimMatrixNode",
         "m_attachmentName = 'TOE' m_blendMode = 'AimMatrixBlendMode_None' m_target = 'VectorParameter'",
         "m_pChildNode = { m_nodeIndex = -1 } m_hSequence = -1 m_opFixedSettings = { m_bTargetIsPosition = false }",
         {"2 Aim Matrix: Aim Matrix does not have a valid sequence",
          "2 Aim Matrix: Aim Matrix has invalid parameter",
          "2 Aim Matrix: Aim Matrix does not have a valid attachment."}},
        {"AimMatrixNode",
         "m_attachmentName = 'toe' m_sequenceName = 'walk'",
         "m_hSequence = 0 m_opFixedSettings = { m_nSequenceMaxFrame = 30 }",
         {"2 Aim Matrix: Aim Matrix sequence walk has 31 frames, needs 10",
          "2 Aim Matrix: Aim Matrix is missing a child."}},
        {"LookAtNode",
         TOE "m_lookatChainName = 'leg' m_param = { m_id = 2 } m_bIsPosition = true",
         "m_paramIndex = { m_index = 0 } m_opFixedSettings = { m_flYawLimit = 45.0 m_bTargetIsPosition = true "
         "m_bones = [ { m_index = 1 m_weight = 0.5 }, { m_index = -1 m_weight = 1.0 } ] }"},
        {"LookAtNode",
         "m_target = 'LookTarget_WorldSpace' m_bIsPosition = true m_bRotateYawForward = false",
         "m_opFixedSettings = { m_flYawLimit = 180.0 m_bTargetIsPosition = false m_bones = [] }",
         {"2 Look At: Lookat does not have a valid attachment.",
          "2 Look At: Lookat does not have a valid lookat chain."}},
        {"LeanMatrixNode",
         "m_sequenceName = 'walk' m_verticalAxisDirection = [ 0.0, 0.0, 1.0 ]",
         "m_hSequence = 0 m_nSequenceMaxFrame = 30 m_verticalAxis = [ 0.0, 0.0, 1.0 ] "
         "m_horizontalAxis = [ 0.0, 1.0, 0.0 ]"},
        {"LeanMatrixNode",
         "m_blendSource = 'VectorParameter'",
         "m_hSequence = -1",
         {"2 Lean Matrix: Lean Matrix does not have a valid sequence",
          "2 Lean Matrix: Blend Source set to \"Parameter\", but no parameter is set"}},
    });

    // Matrix nodes also put the poses they need into the static pose cache, which Check does not
    // look at. Pose i is frame i of the sequence, so pose 8 of "walk" has cycle 8 / 30.
    AddNode("LeanMatrixNode", "m_sequenceName = 'walk'");
    Compile();
    const CUtlVector<CCachedPose>& poses = compiled->m_pStaticPoseCache->m_poses;
    ASSERT_EQ(poses.Count(), 9);
    EXPECT_FLOAT_EQ(poses[8].m_flCycle, 8 / 30.0f);
    AddNode("AimMatrixNode", "m_sequenceName = 'aim'");
    Compile();
    // Ten poses and not 9 + 10, because each compile starts with a cache of its own. It is reached
    // through compiled again, since poses still refers to the cache of the compile before. Pose 3
    // of the 10 frames has cycle 3 / 9.
    ASSERT_EQ(compiled->m_pStaticPoseCache->m_poses.Count(), 10);
    EXPECT_FLOAT_EQ(compiled->m_pStaticPoseCache->m_poses[3].m_flCycle, 1 / 3.0f);
}

TEST_F(LegModelTest, Feet) {
#define LEFT "m_footName = 'left' m_targetBoneName = 'ankle' m_ikChainName = 'leg' "
    // What both foot nodes work out alike for the left foot: the toe offset is the foot's ball
    // offset, the ankle is bone 2, the thigh at the top of the chain is the anchor, and "leg" is
    // chain 1.
    constexpr const char* foot = "m_vToeOffset = [ 3.0, 0.0, -1.0 ] m_vHeelOffset = [ 0.0, 0.0, 0.0 ] "
                                 "m_nTargetBoneIndex = 2 m_nAnkleBoneIndex = 2 m_nIKAnchorBoneIndex = 0 "
                                 "m_ikChainIndex = 1 ";
    // The full leg length of 8 + 9 = 17 is the IK limit here. The case asks for hip drop, curved
    // paths and a root offset of -5, yet the compiled node is expected to have the first two off
    // and the offset at 0. The tag goes to the landed tag of the foot settings, so the foot info
    // keeps -1. The text is a named string because Case stores only a pointer, which must stay
    // valid until Check returns.
    const std::string locked = "m_pChildNode = { m_nodeIndex = 1 } m_flMaxRootHeightOffset = 0.0 "
                               "m_bEnableVerticalCurvedPaths = false "
                               "m_opFixedSettings = { m_nHipBoneIndex = 0 m_bApplyHipDrop = false m_footInfo = [ { " +
                               std::string(foot) +
                               "m_flMaxIKLength = 17.0 m_nFootIndex = 1 m_nTagIndex = -1 m_flMaxRotationLeft = 30.0 "
                               "m_flMaxRotationRight = 90.0 } ] } m_footSettings = [ { m_traceSettings = { "
                               "m_flTraceHeight = 30.0 m_flTraceRadius = 2.0 } m_vFootBaseBindPosePositionMS = [ 3.0, "
                               "0.0, 2.0 ] m_flFootBaseLength = 4.0 m_flMaxRotationLeft = 30.0 m_flMaxRotationRight = "
                               "90.0 m_footstepLandedTagIndex = 0 m_bEnableTracing = false m_flTraceAngleBlend = 0.0 "
                               "m_nDisableTagIndex = -1 m_nFootIndex = 1 } ]";
    // A straight amount of 0.5 halves the limit to 17 * 0.5 = 8.5. The rotation limits are not
    // given in the case and come out as 90.
    const std::string pinned = "m_params = [ { m_type = 'ANIMPARAM_BOOL' m_index = 0 } ] m_poseOpFixedData = { "
                               "m_footInfo = [ { " +
                               std::string(foot) +
                               "m_flMaxIKLength = 8.5 m_nFootIndex = 1 m_nTagIndex = 0 m_flMaxRotationLeft = 90.0 "
                               "m_flMaxRotationRight = 90.0 } ] }";
    // Most bad items are reported and leave the node usable; the exception is foot pinning timed
    // by parameter with an item that has none, which compiles to nothing. One item can give
    // several messages: 'right' lacks both its target bone and its foot. A foot step trigger keeps
    // an unknown tag as -1 and reports it, but an item without a foot gets -1 silently. Foot
    // adjustment leaves a missing clip out, so 'walk', 'jog' and 'aim' become 0 and 2. Without a
    // base clip its pose handle is 65535.
    Check({
        {"FootLockNode",
         "m_inputConnection = CHILD m_hipBoneName = 'thigh' m_bApplyHipDrop = true m_flMaxRootHeightOffset = -5.0 "
         "m_bEnableVerticalCurvedPaths = true "
         "m_items = [ { " LEFT "m_flMaxRotationLeft = 30.0 m_footstepLandedTag = { m_id = 9 } } ]",
         locked.c_str()},
        {"FootLockNode",
         "m_sName = 'Feet' m_items = [ { m_footName = 'right' }, { m_footName = 'stump' m_targetBoneName = 'calf' "
         "m_ikChainName = 'short' } ]",
         "m_pChildNode = { m_nodeIndex = -1 }",
         {"2 Feet: Invalid target bone for foot \"right\"",
          "2 Feet: Foot Lock node (Feet): Failed to find foot with name \"right\"",
          "2 Feet: Failed to find ankle bone with name \"\".  Check the Feet settings of this model in ModelDoc"}},
        {"FootLockNode",
         "",
         "m_footSettings = []",
         {"2 Stride Retargeting: Foot Lock node (Unnamed): No feet defined; node will do nothing"}},
        {"FootPinningNode",
         "m_eTimingSource = 'Parameter' m_flMaxLegStraightAmount = 0.5 m_items = [ { " LEFT
         "m_tag = { m_id = 9 } m_param = { m_id = 4 } } ]",
         pinned.c_str()},
        {"FootPinningNode",
         "m_items = [ { m_targetBoneName = 'calf' m_ikChainName = 'arm' } ]",
         "m_params = []",
         {"2 Foot Pinning: Failed to find IK chain with name \"arm\"",
          "2 Foot Pinning: Failed to find foot with name \"\""}},
        {"SolveIKChainNode",
         "m_IkChains = [ { m_IkChain = 'tail' } ]",
         "m_pChildNode = { m_nodeIndex = -1 }",
         {"2 Solve IK Chain: Failed to find IK chain with name \"tail\""}},
        {"FootPinningNode",
         "m_eTimingSource = 'Parameter' m_items = [ {} ]",
         nullptr,
         {"2 Foot Pinning: Invalid parameter"}},
        {"FootPinningNode", "", "m_params = []", {"1 Foot Pinning: No feet defined; node will do nothing"}},
        {"FootStepTriggerNode",
         "m_items = [ { m_footName = 'left' m_triggerPhase = 'StepPhase_InAir' m_tags = [ { m_id = 9 }, { m_id = 8 } ] "
         "}, {} ]",
         "m_flTolerance = 1.5 m_triggers = [ { m_tags = [ 0, -1 ] m_nFootIndex = 1 m_triggerPhase = 'StepPhase_InAir' "
         "}, { m_tags = [] m_nFootIndex = -1 m_triggerPhase = 'StepPhase_OnGround' } ]",
         {"2 Foot Step Trigger: Item has invalid tag"}},
        {"FootAdjustmentNode",
         "m_facingTarget = { m_id = 1 } m_baseClipName = 'pose' m_clips = [ 'walk', 'jog', 'aim' ]",
         "m_facingTarget = { m_index = 0 } m_hBasePoseCacheHandle = { m_nIndex = 0 } m_clips = [ 0, 2 ]",
         {"2 Foot Adjustment: Reference to missing animation jog"}},
        {"FootAdjustmentNode",
         "",
         "m_hBasePoseCacheHandle = { m_nIndex = 65535 }",
         {"2 Foot Adjustment: Missing Parameter"}},
    });
}

TEST_F(LegModelTest, MovesBonesAndCharacters) {
    // Parameter 4 is the trigger in the hit reaction case below. Its setting must not lead to a
    // message there.
    graph->GetParameterManager().GetParameterByID(AnimParamID(4))->m_eNetworkSetting = AnimParamNetworkSetting::Never;
    // Parameter 1 is the hit strength in the same case, where being interpolated must be reported.
    // The cast to a reference throws if the parameter is not a float, so a changed fixture fails
    // here and not later with a puzzling message.
    dynamic_cast<CFloatAnimParameter&>(*graph->GetParameterManager().GetParameterByID(AnimParamID(1))).m_bInterpolate =
        true;
    // The jiggle time step is one over the rate, 1 / 50 = 0.02, and a rate of 0 gives a step of 0
    // without a division. A jump from 0.75 that lasts 0.5 would end at 1.25, so its end is capped
    // at 1.0, while the original duration stays 0.5. Follow Path reports a missing facing
    // parameter only when turning is switched on. The empty texts for BindPoseNode and
    // InputStreamNode ask just for a node without messages, and a comment compiles to no node at
    // all.
    Check({
        {"FollowAttachmentNode",
         TOE "m_boneName = 'calf'",
         "m_opFixedData = { m_boneIndex = 1 m_attachment = { m_numInfluences = 1 } }"},
        {"FollowAttachmentNode",
         "",
         "m_opFixedData = { m_boneIndex = -1 }",
         {"2 Follow Attachment: Invalid Bone",
          "2 Follow Attachment: Follow Attachment node does not have a valid attachment"}},
        {"JiggleBoneNode",
         "m_items = [ { m_boneName = 'calf' m_flSimRateFPS = 50.0 }, { m_flSimRateFPS = 0.0 } ]",
         "m_opFixedData = { m_boneSettings = [ { m_nBoneIndex = 1 m_flSpringStrength = 10.0 m_flMaxTimeStep = 0.02 "
         "m_flDamping = 0.01 m_vBoundsMaxLS = [ 10.0, 10.0, 10.0 ] m_vBoundsMinLS = [ -10.0, -10.0, -10.0 ] "
         "m_eSimSpace = 'SimSpace_World' }, { m_nBoneIndex = -1 m_flSpringStrength = 10.0 m_flMaxTimeStep = 0.0 "
         "m_flDamping = 0.01 m_vBoundsMaxLS = [ 10.0, 10.0, 10.0 ] m_vBoundsMinLS = [ -10.0, -10.0, -10.0 ] "
         "m_eSimSpace = 'SimSpace_World' } ] }"},
        {"JiggleBoneNode",
         "",
         "m_opFixedData = { m_boneSettings = [] }",
         {"2 Jiggle Bone: Jiggle Bone node (Unnamed): No items defined; node will do nothing"}},
        // A trigger may do what would spoil the description of the hit.
        {"HitReactNode",
         "m_triggerParam = { m_id = 4 } m_hitBoneParam = { m_id = 5 } m_hitOffsetParam = { m_id = 2 } "
         "m_hitStrengthParam = { m_id = 1 } m_weightListName = 'legs' m_hipBoneName = 'thigh'",
         "m_triggerParam = { m_type = 'ANIMPARAM_BOOL' m_index = 0 } m_hitStrengthParam = { m_type = "
         "'ANIMPARAM_FLOAT' } m_opFixedSettings = { m_nWeightListIndex = 1 m_nHipBoneIndex = 0 }",
         {"2 Procedural Hit Reactions: Missing parameter for Hit Direction",
          "2 Procedural Hit Reactions: Hit React node requires its Hit Strength parameter Speed to NOT be "
          "interpolated"}},
        {"JumpHelperNode",
         "m_sequenceName = 'walk' m_targetParamID = { m_id = 2 } m_flJumpStartCycle = 0.75 m_flJumpDuration = 0.5 "
         "m_bTranslateY = false",
         "m_hSequence = 0 m_duration = 1.0 m_hTargetParam = { m_index = 0 } m_flJumpStartCycle = 0.75 "
         "m_flJumpEndCycle = 1.0 m_flOriginalJumpDuration = 0.5 m_bTranslationAxis = [ true, false, true ]"},
        {"JumpHelperNode",
         "",
         "m_hSequence = -1 m_flOriginalJumpDuration = 0.0",
         {"2 Jump Helper: Keyframed node does not have a valid sequence", "2 Jump Helper: Missing target parameter"}},
        {"FollowPathNode",
         "m_inputConnection = CHILD m_damping = { m_fSpeedScale = 3.0 } m_param = { m_id = 1 }",
         "m_pChildNode = { m_nodeIndex = 1 } m_turnDamping = { m_fSpeedScale = 3.0 } m_hParam = { m_index = 0 }"},
        {"FollowPathNode",
         "m_facingTarget = 'Parameter'",
         "m_bTurnToFace = true",
         {"2 Follow Path: Follow Path node set to turn to face \"Parameter\", but no parameter is set"}},
        {"FollowPathNode", "m_facingTarget = 'Parameter' m_bTurnToFace = false", "m_bTurnToFace = false"},
        {"ChoreoNode", "m_inputConnection = CHILD", "m_pChildNode = { m_nodeIndex = 1 }"},
        {"BindPoseNode", "", ""},
        {"InputStreamNode", "", ""},
        {"CommentNode", "m_commentText = 'later'", nullptr},
    });
}
