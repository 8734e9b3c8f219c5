/*
 * Checks what document nodes compile into. Most tests are tables whose rows hold a class name,
 * member text, the expected members of the compiled node and the expected messages, and CheckAll
 * runs them against the fixture's graph and model. Expected text names just the members a row
 * cares about, and a null one marks settings for which no node is made. Messages begin with a
 * number: in these tables 0 goes with advice, 1 with a missing child that has a fallback, and 2
 * with the remaining problems. The last test skips the tables and builds a motion node from a
 * sequence node directly.
 */
#include "animgraph/motionmatching/motiongraph.h"
#include "animgraphdoclib/nodes/sequence.h"
#include "nodecompile.h"

// A missing reference does not have the same effect everywhere. MoverNode with the unknown
// parameter 99 reports it and still compiles, and SubtractNode without its first child gets index
// -1 and a message, but StanceScaleNode without a child or parameter yields no node at all. When
// one of these cases is changed, keep the difference between an empty expected text, where a node
// must still exist, and nullptr, where it must not.
TEST_F(NodeCompileTest, NodesBecomeWhatTheirSettingsSay) {
    // Parameter handles count within their type: ID 2 becomes vector 0 and ID 1 becomes float 0,
    // although they are different parameters. Many rows also pin defaults by expecting members
    // that the settings leave out, such as the stopping radius of 36 in PathHelperNode or the
    // radii of 120 and 40 in StopAtGoalNode, so changing a default in a node class has to be
    // matched here. Generate Movement is on by default, which is why even the empty MoverNode
    // complains about its velocity parameter.
    CompileCase cases[] = {
        {"ZeroPoseNode", "", ""},
        {"RootNode", "m_inputConnection = CHILD", "m_pChildNode = { m_nodeIndex = 1 }"},
        {"RootNode", "", "m_pChildNode = { m_nodeIndex = -1 }"},

        {"MoverNode",
         "",
         "m_facingTarget = 'Parameter' m_flTurnToFaceLimit = 180.0 m_bApplyMovement = true m_bApplyRotation = false",
         {"2 Mover: Generate Movement is enabled but the Movement Velocity parameter is missing"}},
        {"MoverNode",
         "m_inputConnection = CHILD m_moveVectorParam = { m_id = 2 } m_moveHeadingParam = { m_id = 1 } "
         "m_bOrientMovement = true m_bTurnToFace = true m_facingTarget = 'MoveHeading' m_bLimitOnly = true "
         "m_flTurnToFaceOffset = 5.0 m_bAdditive = true m_damping = { m_speedFunction = 'Spring' }",
         "m_pChildNode = { m_nodeIndex = 1 } m_hMoveVecParam = { m_type = 'ANIMPARAM_VECTOR' m_index = 0 } "
         "m_hMoveHeadingParam = { m_type = 'ANIMPARAM_FLOAT' m_index = 0 } m_bOrientMovement = true "
         "m_bApplyRotation = true m_facingTarget = 'MoveHeading' m_bLimitOnly = true m_flTurnToFaceOffset = 5.0 "
         "m_bAdditive = true m_damping = { m_speedFunction = 'Spring' m_fSpeedScale = 1.0 }"},
        {"MoverNode",
         "m_moveVectorParam = { m_id = 99 } m_bOrientMovement = true m_bTurnToFace = true",
         "",
         {"2 Mover: Generate Movement is enabled but the Movement Velocity parameter is missing",
          "2 Mover: Orient Movement is enabled but the Movement Heading parameter is missing",
          "2 Mover: Turn to Face is enabled but the Facing parameter is missing"}},
        {"TurnHelperNode",
         "m_inputConnection = CHILD m_turnStartTime = 2.0 m_turnDuration = 3.0 m_manualTurnOffset = 4.0 "
         "m_bMatchChildDuration = false m_bUseManualTurnOffset = true",
         "m_pChildNode = { m_nodeIndex = 1 } m_facingTarget = 'LookHeading' m_turnStartTimeOffset = 2.0 "
         "m_turnDuration = 3.0 m_manualTurnOffset = 4.0 m_bMatchChildDuration = false m_bUseManualTurnOffset = true"},
        {"SetFacingNode",
         "m_inputConnection = CHILD m_facingMode = 'FacingMode_Path'",
         "m_pChildNode = { m_nodeIndex = 1 } m_facingMode = 'FacingMode_Path' m_bResetChild = true"},
        {"PathHelperNode",
         "m_inputConnection = CHILD m_flStoppingSpeedScale = 2.0",
         "m_pChildNode = { m_nodeIndex = 1 } m_flStoppingRadius = 36.0 m_flStoppingSpeedScale = 2.0"},
        {"WayPointHelperNode",
         "m_inputConnection = CHILD m_flStartCycle = 0.5 m_flEndCycle = 1.5 m_bOnlyGoals = false "
         "m_bPreventOvershoot = false m_bPreventUndershoot = true",
         "m_pChildNode = { m_nodeIndex = 1 } m_flStartCycle = 0.5 m_flEndCycle = 1.5 m_bOnlyGoals = false "
         "m_bPreventOvershoot = false m_bPreventUndershoot = true"},
        {"StopAtGoalNode",
         "m_inputConnection = CHILD m_flMinScale = 0.25 m_damping = { m_fSpeedScale = 3.0 }",
         "m_pChildNode = { m_nodeIndex = 1 } m_flOuterRadius = 120.0 m_flInnerRadius = 40.0 m_flMaxScale = 1.5 "
         "m_flMinScale = 0.25 m_damping = { m_speedFunction = 'NoDamping' m_fSpeedScale = 3.0 }"},
        {"SlowDownOnSlopesNode",
         "m_inputConnection = CHILD m_flSlowDownStrength = 5.0",
         "m_pChildNode = { m_nodeIndex = 1 } m_flSlowDownStrength = 5.0"},
        {"SpeedScaleNode",
         "m_inputConnection = CHILD m_param = { m_id = 1 }",
         "m_pChildNode = { m_nodeIndex = 1 } m_paramIndex = { m_type = 'ANIMPARAM_FLOAT' m_index = 0 }"},
        {"SpeedScaleNode", "", "", {"2 Speed Scale: Speed Scale node does not have a valid parameter"}},
        {"StanceScaleNode", "", nullptr, {"2 Stance Scale: Missing connection to child node"}},
        {"StanceScaleNode", "m_inputConnection = CHILD", nullptr, {"2 Stance Scale: Missing or invalid parameter"}},
        {"StanceScaleNode",
         "m_inputConnection = CHILD m_param = { m_id = 1 }",
         "m_pChildNode = { m_nodeIndex = 1 } m_hParam = { m_type = 'ANIMPARAM_FLOAT' m_index = 0 }"},

        {"SubtractNode",
         "m_subtractInputConnection = CHILD m_bResetBase = false m_bUseModelSpace = true "
         "m_timingBehavior = 'SyncChildren' m_footMotionTiming = 'Child2'",
         "m_pChild1 = { m_nodeIndex = -1 } m_pChild2 = { m_nodeIndex = 1 } m_bResetChild1 = false "
         "m_bResetChild2 = true m_bUseModelSpace = true m_timingBehavior = 'SyncChildren' "
         "m_footMotionTiming = 'Child2'",
         {"1 Subtract: Subtract node is missing a child.  Will use t-pose by default"}},
        {"RagdollNode",
         "m_inputConnection = CHILD m_poseControlMethod = 'Relative'",
         "m_pChildNode = { m_nodeIndex = 1 } m_nWeightListIndex = -1"},
        {"SkeletalInputNode",
         "m_motionRange = 'AnimVRHandMotionRange_Holding' m_bEnableIK = false",
         "m_fixedOpData = { m_wristBones = [] m_eMotionRange = 'AnimVRHandMotionRange_Holding' m_bEnableIK = false "
         "m_bEnableCollision = true }",
         {"2 DriskVR Skeletal Input: Skeletal Input node requires the model to have Skeletal Input Settings.  Please "
          "add a Skeletal Input Settings node to the model guard in ModelDoc"}},
    };
    // The skeletal input message quotes the model's name, so it has to be set before the cases are
    // run.
    model.m_sName = "guard";
    CheckAll(cases);
}

// SingleFrameNode and StanceOverrideNode both take a frame of a sequence but treat bad input
// differently. The first compiles anyway, with sequence -1 for an unknown name or cycle 0 for a
// frame out of range; the second yields no node. StanceOverrideNode looks at the sequence in
// Sequence mode only: in Node mode the unknown 'run' passes without a message, and a missing
// stance source is the failure instead.
TEST_F(NodeCompileTest, FramesOfAnimations) {
    // The highest frame of 'walk' is 30, so frame 15 gives cycle 15 / 30 = 0.5 and the last frame
    // gives 1.0. The last frame of 'pose' gives 0.0, so a sequence without length needs its own
    // answer in place of that division. With the first frame selected, the stored index 99 is
    // ignored and not range checked. Frame 31 keeps sequence 0 but gets the pose cache index
    // 65535, the same as a node with no sequence.
    CompileCase cases[] = {
        {"SingleFrameNode", "", "m_hSequence = -1 m_flCycle = 0.0 m_hPoseCacheHandle = { m_nIndex = 65535 }"},
        {"SingleFrameNode",
         "m_sequenceName = 'walk' m_nFrameIndex = 15",
         "m_hSequence = 0 m_flCycle = 0.5 m_hPoseCacheHandle = { m_nIndex = 0 }"},
        {"SingleFrameNode", "m_sequenceName = 'walk' m_eFrameSelection = 'LastFrame'", "m_flCycle = 1.0"},
        {"SingleFrameNode", "m_sequenceName = 'walk' m_eFrameSelection = 0 m_nFrameIndex = 99", "m_flCycle = 0.0"},
        {"SingleFrameNode", "m_sequenceName = 'pose' m_eFrameSelection = 'LastFrame'", "m_flCycle = 0.0"},
        {"SingleFrameNode",
         "m_sequenceName = 'walk' m_nFrameIndex = 31",
         "m_hSequence = 0 m_flCycle = 0.0 m_hPoseCacheHandle = { m_nIndex = 65535 }",
         {"2 walk : 31: Requested Frame 31, Max Frame: 30"}},
        {"SingleFrameNode", "m_sequenceName = 'run'", "m_hSequence = -1", {"2 run : 0: Cannot find sequence run"}},

        {"StanceOverrideNode",
         "m_inputConnection = CHILD m_sequenceName = 'walk' m_nFrameIndex = 9 m_blendParamID = { m_id = 1 }",
         "m_eMode = 'Sequence' m_pChildNode = { m_nodeIndex = 1 } m_hParameter = { m_type = 'ANIMPARAM_FLOAT' } "
         "m_footStanceInfo = [ { m_vPosition = [ 10.0, 0.0, 0.0 ] m_flDirection = 0.0 } ]"},
        {"StanceOverrideNode",
         "m_inputConnection = CHILD m_stanceSourceConnection = CHILD m_eMode = 'Node' m_sequenceName = 'run'",
         "m_eMode = 'Node' m_pStanceSourceNode = { m_nodeIndex = 1 } m_footStanceInfo = []"},
        {"StanceOverrideNode", "", nullptr, {"2 Stance Override: Missing connection to child node"}},
        {"StanceOverrideNode",
         "m_inputConnection = CHILD m_eMode = 'Node'",
         nullptr,
         {"2 Stance Override: Missing connection to stance source node"}},
        {"StanceOverrideNode",
         "m_inputConnection = CHILD",
         nullptr,
         {"2 Stance Override: Stance Override missing sequence"}},
        {"StanceOverrideNode",
         "m_inputConnection = CHILD m_sequenceName = 'run'",
         nullptr,
         {"2 Stance Override: Cannot find sequence run"}},
        {"StanceOverrideNode",
         "m_inputConnection = CHILD m_sequenceName = 'walk' m_nFrameIndex = 30",
         nullptr,
         {"2 Stance Override: Selected frame is outside of valid range"}},
    };
    CheckAll(cases);
}

// Tags of a played sequence come from two places: the spans of the node itself, then those in the
// document's clip data for the same sequence name. An unknown tag is kept with index -1 and
// reported, while an unknown parameter in a parameter span stops the node from compiling.
TEST_F(NodeCompileTest, AnimationsPlayWithTheirTags) {
    // The null entry must be skipped. The other starts at 0.5 and lasts 0.25, so it compiles to an
    // end cycle of 0.5 + 0.25 = 0.75, and tag ID 9 becomes index 0.
    const std::string spans =
        "m_tagSpans = [ null, { _class = 'CAnimGraphDoc_TagSpan' m_id = { m_id = 9 } m_fStartCycle = "
        "0.5 m_fDuration = 0.25 } ]";
    const std::string missing = "m_paramSpans = [ { _class = 'CAnimGraphDoc_ParamSpan' m_id = { m_id = 99 } } ]";
    CSmartPtr<CAnimGraphDoc_ClipData> clip(new CAnimGraphDoc_ClipData);
    clip->m_clipName = "walk";
    // Tag 99 does not exist, so every 'walk' row below reports an invalid span, even the last one,
    // whose node has no tag spans of its own. Added without times, the span runs from 0.0 to 0.1.
    clip->AddTagSpan(AnimTagID(99));
    auto& clips = graph->m_clipDataManager.m_itemTable;
    // The table is keyed by clip name, which has to equal the node's sequence name for the spans
    // to be found.
    clips.Value(clips.FindOrInsert(clip->m_clipName, HashString(clip->m_clipName))) = clip;
    // Kept in a named string because the rows hold c_str() pointers, which must stay valid until
    // CheckAll is done.
    const std::string walk = "m_sequenceName = 'walk' m_playbackSpeed = 2.0 m_bLoop = true " + spans;
    const std::string walkWithMissing = "m_sequenceName = 'walk' " + missing;
    CompileCase cases[] = {
        {"SequenceNode",
         walk.c_str(),
         "m_hSequence = 0 m_duration = 1.0 m_playbackSpeed = 2.0 m_bLoop = true m_tags = [ "
         "{ m_tagIndex = 0 m_startCycle = 0.5 m_endCycle = 0.75 }, "
         "{ m_tagIndex = -1 m_startCycle = 0.0 m_endCycle = 0.1 } ]",
         {"2 walk: Clip walk has invalid tag span"}},
        {"SequenceNode",
         "m_sequenceName = 'pose'",
         "m_hSequence = 1 m_duration = 0.0",
         {"0 pose: Sequence pose has zero duration; consider replacing this node with a Single Frame node for better "
          "perf"}},
        {"SequenceNode",
         "",
         "m_hSequence = -1 m_duration = 0.0 m_playbackSpeed = 1.0",
         {"2 Animation Clip: Keyframed node does not have a valid sequence"}},
        {"SequenceNode",
         walkWithMissing.c_str(),
         nullptr,
         {"2 walk: Clip walk has invalid tag span",
          "2 walk: Parameter span is referencing a missing or invalid parameter"}},
    };
    CheckAll(cases);
}

// A sequence node can also produce a motion node, and there an unknown sequence means no result,
// whereas SingleFrameNode still compiles with sequence -1.
TEST_F(NodeCompileTest, AnimationsAreMotionsToo) {
    auto& walk = dynamic_cast<CAnimGraphDoc_SequenceNode&>(AddNode("SequenceNode", "m_sequenceName = 'walk'"));
    walk.AddTagSpan(AnimTagID(9));
    // Fills the compiled graph that the context below refers to.
    Compile();
    CAnimGraphDoc_CompileContext context(*graph, *compiled, &model);
    const CSmartPtr<CMotionNode> motion = walk.BuildMotionNode(context, graph->m_nodeManager);
    ASSERT_TRUE(motion);
    EXPECT_EQ(FindDifferences(*motion, "m_name = 'walk' m_id = { m_id = 3 } m_hSequence = 0 m_flPlaybackSpeed = 1.0"),
              "");
    // The span added to the node above has to reach the motion as well.
    EXPECT_EQ(dynamic_cast<const CMotionNodeSequence&>(*motion).m_tags.Count(), 1);
    // The model has no 'run'. The node reads its name anew at each build, so the same context can
    // be used again.
    walk.SetSequenceName("run");
    EXPECT_FALSE(walk.BuildMotionNode(context, graph->m_nodeManager));
    // The list is matched exactly, so the successful build before the rename must not have logged
    // anything.
    EXPECT_THAT(messages, testing::ElementsAre("2 run: Cannot find sequence \"run\""));
}
