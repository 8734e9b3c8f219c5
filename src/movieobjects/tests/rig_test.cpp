/*
 * Tests rig constraints: operators that read targets and write the transforms of the nodes they
 * hold, called slaves here. A constraint keeps the pose that the node has without it in a slave
 * element, and channels that used to write the transform are redirected there, so that keys and
 * constraint don't overwrite each other. The first tests run constraints by hand and check poses
 * in world space. The later ones cover when the framework runs a constraint and what happens to
 * channels, undo and owned elements when it comes and goes.
 */
#include "movieobjects/channel.h"
#include "movieobjects/dag.h"
#include "movieobjects/rigconstraints.h"
#include "movieobjects/transformcontrol.h"
#include "movieobjects_test.h"

class RigTest : public MovieObjectsTest {
protected:
    // Position and orientation are relative to the parent, while most checks below look at the
    // result in the world.
    CDmeDag* AddNode(const Vector& position, const Quaternion& orientation = {}, CDmeDag* parent = nullptr) {
        auto* node = Create<CDmeDag>("node");
        node->m_Transform->m_Position = position;
        node->m_Transform->m_Orientation = orientation;
        if (parent) parent->m_Children.AddToTail(node->GetHandle());
        return node;
    }
    CDmeConstraintTarget* AddTarget(CDmeRigBaseConstraintOperator* constraint, CDmeDag* node, float weight = 1) {
        auto* target = Create<CDmeConstraintTarget>();
        target->m_Target = node;
        target->m_flTargetWeight = weight;
        constraint->m_Targets.AddToTail(target->GetHandle());
        return target;
    }
    // The slave must know its node before the channels are redirected, because that step finds the
    // channels through the node and takes over its current pose as the base pose. Constraints with
    // several slaves don't fit in here and are set up in their tests.
    template <class Class> Class* Constrain(CDmeDag* node) {
        auto* constraint = Create<Class>();
        constraint->m_Slave->m_Target = node;
        constraint->RedirectChannelsToSlave();
        return constraint;
    }
    // Turns X to Y about the Z axis.
    const Quaternion m_QuarterTurn = AxisAngleQuaternion(90, {0, 0, 1});
};

TEST_F(RigTest, PointGoesAsFarAsTheWeightsSay) {
    CDmeDag* node = AddNode({0, 0, 0}, {}, AddNode({10, 0, 0}));
    auto* point = Constrain<CDmeRigPointConstraintOperator>(node);
    // A weight below 1 leaves the rest to the base pose: 0.75 * 10 + 0.25 * 50 = 20.
    CDmeConstraintTarget* target = AddTarget(point, AddNode({50, 0, 0}), 0.25f);
    point->Operate();
    ExpectNear(node->GetAbsPosition(), {20, 0, 0});
    // The node now stands at 20, but without weight it returns to 10. The blend starts from the
    // base pose in the slave and not from the last result, so repeated runs don't drift.
    target->m_flTargetWeight = 0;
    point->Operate();
    ExpectNear(node->GetAbsPosition(), {10, 0, 0});
    target->m_flTargetWeight = 1;
    // The offset is taken while the node stands at 10, and makes up for the distance to the target
    // at 50. With it even the full weight leaves the node in place.
    target->m_vecOffset = point->ComputeTargetOffset(*target, true).position;
    point->Operate();
    ExpectNear(node->GetAbsPosition(), {10, 0, 0});
    // Two full weights are averaged: the first target with its offset says 10 and the second says
    // 30, which gives 20.
    AddTarget(point, AddNode({30, 0, 0}));
    point->Operate();
    ExpectNear(node->GetAbsPosition(), {20, 0, 0});
}

TEST_F(RigTest, OrientIsThatOfTheWorld) {
    // The parent's turn of 90 degrees has to be taken out again: to face 30 degrees in the world,
    // the node needs -60 degrees below its parent. Its position must stay as it is.
    CDmeDag* node = AddNode({1, 2, 3}, {}, AddNode({}, m_QuarterTurn));
    auto* orient = Constrain<CDmeRigOrientConstraintOperator>(node);
    AddTarget(orient, AddNode({}, AxisAngleQuaternion(30, {0, 0, 1})));
    orient->Operate();
    ExpectSameRotation(node->GetAbsOrientation(), AxisAngleQuaternion(30, {0, 0, 1}));
    ExpectNear(node->m_Transform->m_Position, {1, 2, 3});
}

TEST_F(RigTest, ParentCarriesTheNode) {
    CDmeDag *node = AddNode({10, 0, 0}), *carrier = AddNode({0, 0, 0});
    auto* parent = Constrain<CDmeRigParentConstraintOperator>(node);
    CDmeConstraintTarget* target = AddTarget(parent, carrier);
    // The offset is measured before the carrier turns. It holds the node's pose as seen from the
    // carrier, (10, 0, 0), which the quarter turn then swings to (0, 10, 0).
    const RigPose_t offset = parent->ComputeTargetOffset(*target, true);
    target->m_vecOffset = offset.position;
    target->m_oOffset = offset.orientation;
    carrier->m_Transform->m_Orientation = m_QuarterTurn;
    parent->Operate();
    ExpectNear(node->GetAbsPosition(), {0, 10, 0});
    ExpectSameRotation(node->GetAbsOrientation(), m_QuarterTurn);
}

TEST_F(RigTest, WhatASquashedNodeCarriesKeepsItsSize) {
    CDmeDag *person = AddNode({}), *hand = AddNode({5, 0, 0}), *prop = AddNode({5, 0, 0});
    // An uneven scale above a rotated child skews the child's matrix, so its columns are neither
    // of unit length nor at right angles. A rotation taken from it carelessly would pass the scale
    // on to the prop.
    person->m_Transform->SetValue("vscale", Vector(1, 1, 0.3f));
    person->m_Children.AddToTail(hand->GetHandle());
    hand->m_Transform->m_Orientation = AngleQuaternion({40, 20, 0});
    auto* parent = Constrain<CDmeRigParentConstraintOperator>(prop);
    AddTarget(parent, hand);
    // Several runs, because an error in size would build up when a result feeds into the next one.
    for (int i = 0; i < 3; ++i) parent->Operate();
    const auto expectSize = [&](const Vector& size) {
        const Vector scale = MatrixColumnLengths(prop->GetAbsTransform());
        EXPECT_LT((scale - size).Length(), 1e-4f) << scale.x << " " << scale.y << " " << scale.z;
    };
    expectSize({1, 1, 1});
    // In contrast to the constraint, setting the whole transform takes over the scale too.
    prop->SetAbsTransform(hand->GetAbsTransform());
    expectSize(MatrixColumnLengths(hand->GetAbsTransform()));
}

TEST_F(RigTest, RotationsFollowOneAnother) {
    CDmeDag* node = AddNode({});
    auto* rotation = Constrain<CDmeRigRotationConstraintOperator>(node);
    // Three angles but two axes: the 45 has no axis and is left out. The first axis has length 2
    // and counts as a direction only.
    rotation->m_Rotations.CopyArray(CUtlVector<float>{90, 90, 45});
    rotation->m_Axes.CopyArray(CUtlVector<Vector>{{0, 0, 2}, {1, 0, 0}});
    rotation->Operate();
    // In the order listed, about axes that don't turn along: the first rotation takes X to Y and
    // the second takes Y to Z. The reverse order would end at Y.
    ExpectNear(QuaternionRotate(node->GetAbsOrientation(), {1, 0, 0}), {0, 0, 1});
}

TEST_F(RigTest, AimPointsWithY) {
    CDmeDag* node = AddNode({});
    auto* aim = Constrain<CDmeRigAimConstraintOperator>(node);
    CDmeDag* goal = AddNode({100, 0, 0});
    AddTarget(aim, goal);
    aim->m_nUpType = 1;
    aim->Operate();
    // A turn of -90 degrees about Z, which takes the node's Y axis to the goal on X.
    ExpectSameRotation(node->GetAbsOrientation(), {0, 0, -0.7071068f, 0.7071068f});
    // Half a turn about X leaves the formula without a quaternion.
    goal->SetAbsPosition({0, -100, 0});
    // Y has to point to -Y and Z to -Z, which is half a turn about X. The w of that quaternion is
    // 0, so a conversion that divides by w has nothing to go by.
    aim->m_UpVector = Vector(0, 0, -1);
    aim->Operate();
    ExpectNear(QuaternionRotate(node->GetAbsOrientation(), {0, 1, 0}), {0, -1, 0});
    aim->m_UpVector = Vector(1, 0, 0);
    aim->ConvertUpVectorAxis(true);
    ExpectNear(aim->m_UpVector, {0, 1, 0});
}

// A node may take its position from one parent and its rotation from another. Turning a result in
// the world into local values must then use the right parent for each half; with one matrix for
// both the checks would miss the goal.
TEST_F(RigTest, AimAndIKReachTheTargetWithOtherParentsForPositionOrRotation) {
    for (const char* override : {"overridePos", "overrideRot"}) {
        CDmeDag *parent = AddNode({10, 0, 0}, m_QuarterTurn), *other = AddNode({0, 3, 0});
        CDmeDag *start = AddNode({0, 0, 5}, {}, parent), *mid = AddNode({1, 0, 0}, {}, start),
                *end = AddNode({1, 0, 0}, {}, mid), *pointer = AddNode({1, 2, 0}, {}, parent);
        // The two nodes written directly below the parent get the override. The joints under start
        // follow through it.
        for (CDmeDag* node : {start, pointer}) {
            node->SetValue("overrideParent", other->GetHandle());
            node->SetValue(override, true);
        }
        // Worked out after the overrides are set, since they move start. The distance is about
        // 1.12, within the reach of two bones of length 1.
        const Vector goal = start->GetAbsPosition() + Vector(0.5f, 1, 0);
        auto* ik = Create<CDmeRigIKConstraintOperator>();
        ik->m_StartJoint->m_Target = start;
        ik->m_MidJoint->m_Target = mid;
        ik->m_EndJoint->m_Target = end;
        AddTarget(ik, AddNode(goal));
        ik->Operate();
        ExpectNear(end->GetAbsPosition(), goal);

        auto* aim = Constrain<CDmeRigAimConstraintOperator>(pointer);
        AddTarget(aim, AddNode(goal));
        aim->Operate();
        ExpectNear(QuaternionRotate(pointer->GetAbsOrientation(), {0, 1, 0}),
                   VectorNormalized(goal - pointer->GetAbsPosition()));
    }
}

TEST_F(RigTest, IKReachesTheTarget) {
    CDmeDag *start = AddNode({0, 0, 5}), *mid = AddNode({1, 0, 0}, {}, start), *end = AddNode({1, 0, 0}, {}, mid);
    auto* ik = Create<CDmeRigIKConstraintOperator>();
    ik->m_StartJoint->m_Target = start;
    ik->m_MidJoint->m_Target = mid;
    ik->m_EndJoint->m_Target = end;
    // The goal is 1 away from start, so bones and distance form a triangle with equal sides. The
    // middle joint lies half way along and sqrt(1 - 0.25) to the side.
    CDmeDag* goal = AddNode({0, 1, 5}, m_QuarterTurn);
    AddTarget(ik, goal);
    ik->Operate();
    ExpectNear(end->GetAbsPosition(), {0, 1, 5});
    ExpectNear(mid->GetAbsPosition(), {0, 0.5f, 5 + std::sqrt(0.75f)}); // towards the pole
    ExpectSameRotation(end->GetAbsOrientation(), m_QuarterTurn);
    // Out of reach: the chain stretches towards the goal and ends at its full length of 2. The
    // bones don't grow.
    goal->SetAbsPosition({0, 30, 5});
    ik->Operate();
    ExpectNear(end->GetAbsPosition(), {0, 2, 5});
    goal->SetAbsPosition(start->GetAbsPosition()); // no direction to go: the chain stays
    ik->Operate();
    ExpectNear(end->GetAbsPosition(), {0, 2, 5});

    CUtlVector<CDmAttribute*> outputs;
    ik->GetOutputAttributes(outputs);
    EXPECT_EQ(outputs.Count(), 3);
}

TEST_F(RigTest, SplineLaysJointsAlongACurve) {
    auto* spline = Create<CDmeRigSplineConstraintOperator>();
    spline->m_StartUp = spline->m_EndUp = Vector(0, 0, 1);
    CDmeDag* joints[3];
    for (CDmeDag*& joint : joints) {
        // The loop variable refers into the array, so its address tells which joint it is, and the
        // one before it in memory is the parent. The first joint has none before it.
        joint = AddNode({0, 10, 0}, {}, &joint == joints ? nullptr : *(&joint - 1));
        auto* slave = Create<CDmeConstraintSlave>();
        slave->m_Target = joint;
        spline->m_Slaves.AddToTail(slave->GetHandle());
    }
    // Three targets aren't enough for a curve, so the run below leaves the joints where they are.
    // The fourth one makes it work.
    for (const float x : {5.0f, 15.0f, 25.0f}) AddTarget(spline, AddNode({x, 0, 0}));
    spline->Operate();
    ExpectNear(joints[0]->GetAbsPosition(), {0, 10, 0});
    AddTarget(spline, AddNode({35, 0, 0}, m_QuarterTurn));
    spline->Operate();
    // The joints keep their spacing of 10 along the curve, starting at the first target: 5, 15 and
    // 25. The last target at 35 sets the orientation of the last joint, not its position.
    for (int i = 0; i < 3; ++i) ExpectNear(joints[i]->GetAbsPosition(), {5.0f + 10 * i, 0, 0});
    ExpectSameRotation(joints[2]->GetAbsOrientation(), m_QuarterTurn);
}

// Whatever changes, the framework gives what the constraint gives when it is run by hand.
TEST_F(RigTest, ConstraintsRunWhenAnythingChangesThatTheyRead) {
    std::vector<CDmElement*> things; // whose values change
    // Each stands below a parent, which itself takes its place from another one.
    const auto addNode = [&](const Vector& position, CDmeDag* parent = nullptr) {
        // A node that is given a parent belongs to a chain, and the root of that chain has these
        // parents already.
        if (!parent) {
            parent = AddNode({3, 1, 0}, m_QuarterTurn);
            CDmeDag* other = AddNode({0, 2, 1});
            parent->SetValue("overrideParent", other->GetHandle());
            parent->SetValue("overridePos", true);
            parent->SetValue("overrideRot", true);
            // Set explicitly so that the loop over the attributes finds a scale to change.
            for (CDmeDag* node : {parent, other}) node->m_Transform->SetValue("scale", 1.0f);
            things.insert(things.end(), {parent, parent->m_Transform.Get(), other->m_Transform.Get()});
        }
        CDmeDag* node = AddNode(position, {}, parent);
        things.push_back(node->m_Transform);
        return node;
    };
    // The class is deduced from the empty argument, so callers needn't spell out the template call
    // of a lambda.
    const auto simple = [&]<class Class>(std::type_identity<Class>) -> CDmeRigBaseConstraintOperator* {
        auto* constraint = Constrain<Class>(addNode({1, 0, 0}));
        things.push_back(constraint->m_Slave);
        return constraint;
    };
    // The number of targets and a function that builds the rig. The functions add to the list of
    // things as they go, so the list has to be cleared before one is called.
    const std::pair<int, std::function<CDmeRigBaseConstraintOperator*()>> kinds[] = {
        {2, [&] { return simple(std::type_identity<CDmeRigPointConstraintOperator>()); }},
        {2, [&] { return simple(std::type_identity<CDmeRigOrientConstraintOperator>()); }},
        {2, [&] { return simple(std::type_identity<CDmeRigParentConstraintOperator>()); }},
        {2,
         [&] {
             CDmeRigBaseConstraintOperator* aim = simple(std::type_identity<CDmeRigAimConstraintOperator>());
             // Set together with the up type, so that the constraint has a further node to read
             // and a change of it can matter.
             static_cast<CDmeRigAimConstraintOperator*>(aim)->m_UpSpaceTarget = addNode({0, 0, 9});
             static_cast<CDmeRigAimConstraintOperator*>(aim)->m_nUpType = 2;
             return aim;
         }},
        {1,
         [&] {
             auto* ik = Create<CDmeRigIKConstraintOperator>();
             CDmeDag* joint = nullptr;
             for (CDmeConstraintSlave* slave : {ik->m_StartJoint.Get(), ik->m_MidJoint.Get(), ik->m_EndJoint.Get()}) {
                 slave->m_Target = joint = addNode({2, 0, 0}, joint);
                 things.push_back(slave);
             }
             ik->m_PvTarget = addNode({0, 0, 9});
             return ik;
         }},
        {4, [&] {
             auto* spline = Create<CDmeRigSplineConstraintOperator>();
             spline->m_StartUp = spline->m_EndUp = Vector(0, 0, 1);
             CDmeDag* joint = nullptr;
             for (int i = 0; i < 3; ++i) {
                 auto* slave = Create<CDmeConstraintSlave>();
                 slave->m_Target = joint = addNode({0, 2, 0}, joint);
                 spline->m_Slaves.AddToTail(slave->GetHandle());
             }
             return spline;
         }}};
    for (const auto& [targets, make] : kinds) {
        things.clear();
        CDmeRigBaseConstraintOperator* constraint = make();
        for (int i = 0; i < targets; ++i)
            things.push_back(AddTarget(constraint, addNode({4.0f * float(i), 2, 1}), 0.4f));
        things.push_back(constraint);
        IDmeOperator* const operators[] = {constraint};
        g_pDmElementFramework->SetOperators(operators);
        // Brings the outputs up to date first. A later run then happens because of the one
        // attribute changed before it.
        g_pDmElementFramework->Operate();
        CUtlVector<CDmAttribute*> outputs;
        constraint->GetOutputAttributes(outputs);
        for (CDmElement* thing : things)
            for (CDmAttribute* a = thing->FirstAttribute(); a; a = a->NextAttribute()) {
                // The constraint overwrites its outputs, so a change made there wouldn't be an
                // input.
                if (outputs.HasElement(a)) continue;
                g_pDmElementFramework->BeginEdit();
                // Changes aren't taken back: each step starts from the values that the steps
                // before it left. Types other than these four are passed over.
                if (a->GetType() == DmAttributeType_t::Float)
                    a->SetValue(a->GetValue<float>() + 0.1f);
                else if (a->GetType() == DmAttributeType_t::Vector3)
                    a->SetValue(a->GetValue<Vector>() + Vector(0.3f, 0.2f, 0.5f));
                else if (a->GetType() == DmAttributeType_t::Quaternion)
                    a->SetValue(QuaternionStorage(AxisAngleQuaternion(20, VectorNormalized({1, 2, 3}))));
                else if (a->GetType() == DmAttributeType_t::Bool)
                    a->SetValue(!a->GetValue<bool>());
                else
                    continue;
                // If the constraint fails to name this attribute among what it reads, the
                // framework leaves it out and the outputs keep their old values.
                g_pDmElementFramework->Operate();
                // Copies, because the run by hand below writes to the same attributes.
                std::vector<Quaternion> rotations;
                std::vector<Vector> positions;
                for (const CDmAttribute* output : outputs)
                    if (output->GetType() == DmAttributeType_t::Quaternion)
                        rotations.push_back(output->GetValue<QuaternionStorage>());
                    else
                        positions.push_back(output->GetValue<Vector>());
                g_pDmElementFramework->BeginEdit();
                constraint->Operate();
                // Names the constraint, the element and the attribute, without which a failure in
                // these nested loops couldn't be placed.
                SCOPED_TRACE(std::string(constraint->GetTypeString()) + ": " + thing->GetTypeString() + ' ' +
                             a->GetName());
                // Rotations and positions were stored in two lists, so each needs its own counter
                // while the outputs are walked in the same order again.
                size_t rotation = 0, position = 0;
                for (const CDmAttribute* output : outputs)
                    if (output->GetType() == DmAttributeType_t::Quaternion)
                        ExpectSameRotation(rotations[rotation++], output->GetValue<QuaternionStorage>(), 1e-3f);
                    else
                        ExpectNear(positions[position++], output->GetValue<Vector>(), 1e-3f);
            }
        g_pDmElementFramework->BeginEdit();
        // The pointers in the framework must not outlast the rig, and the next kind registers its
        // own.
        g_pDmElementFramework->SetOperators({});
    }
}

TEST_F(RigTest, ChannelsWriteTheBasePoseMeanwhile) {
    CDmeDag* node = AddNode({1, 2, 3});
    auto* control = Create<CDmeTransformControl>();
    auto* channel = Create<CDmeChannel>();
    channel->m_FromElement = control;
    channel->m_FromAttribute.Set("valuePosition");
    channel->SetOutput(node->m_Transform, "position");
    auto* point = Constrain<CDmeRigPointConstraintOperator>(node);
    EXPECT_EQ(channel->m_ToElement.Get(), point->m_Slave.Get());
    // The slave starts with the pose that the node had, so redirecting the channel doesn't lose
    // it.
    ExpectNear(point->m_Slave->m_Position, {1, 2, 3});
    EXPECT_TRUE(point->HasSlaveNamed("NODE"));

    // The channel, then the constraint that needs its result.
    CUtlVector<CDmeOperator*> operators;
    // The channel writes the slave, which the constraint reads, so the channel has to come first
    // in the list.
    node->GatherOperators(operators);
    EXPECT_EQ(operators, (CUtlVector<CDmeOperator*>{channel, point}));

    node->m_Transform->m_Position = Vector(7, 8, 9);
    point->RestoreChannelsToTransform();
    EXPECT_EQ(channel->m_ToElement.Get(), node->m_Transform.Get());
    // Going back hands the node's present position to the control that feeds the channel.
    // Otherwise the next run of the channel would move the node back to an old value.
    ExpectNear(control->m_ValuePosition, {7, 8, 9});
}

// A cup that its keys put on the table goes from the left hand to the right one.
TEST_F(RigTest, AConstraintThatGoesLeavesTheKeysToTheOther) {
    CDmeDag* cup = AddNode({0, 0, 50});
    auto* channel = Create<CDmeChannel>();
    channel->SetOutput(cup->m_Transform, "position");
    auto* left = Constrain<CDmeRigPointConstraintOperator>(cup);
    AddTarget(left, AddNode({0, -15, 0}));
    left->Operate();
    // The channel already writes to the first constraint's slave at this point, so the second one
    // can't find it by looking at the node's transform alone.
    auto* right = Constrain<CDmeRigPointConstraintOperator>(cup);
    CDmeConstraintTarget* rightHand = AddTarget(right, AddNode({0, 15, 0}));
    // Restoring comes before destroying, while the slave that the channel writes to still exists.
    // The channel goes on to the constraint that remains, and not to the transform, where the two
    // would overwrite each other.
    left->RestoreChannelsToTransform();
    g_pDataModel->DestroyElement(left->GetHandle());
    EXPECT_EQ(channel->m_ToElement.Get(), right->m_Slave.Get());
    right->Operate();
    ExpectNear(cup->GetAbsPosition(), {0, 15, 0});
    // Without weight the base pose shows: it is the one of the keys, at height 50, and not the
    // place in the left hand from which the cup was taken over.
    rightHand->m_flTargetWeight = 0;
    right->Operate();
    ExpectNear(cup->GetAbsPosition(), {0, 0, 50});
    right->RestoreChannelsToTransform();
    EXPECT_EQ(channel->m_ToElement.Get(), cup->m_Transform.Get());
}

TEST_F(RigTest, UndoingAConstraintPutsTheNodeBack) {
    CDmeDag *lamp = AddNode({1, 2, 3}), *goal = AddNode({50, 0, 0});
    // Holds the lamp, and through the attribute set below the constraint as well, while changes
    // are resolved.
    const CDmStrongRef scene(lamp->GetHandle());
    g_pDataModel->SetUndoEnabled(true);
    CDmeRigPointConstraintOperator* point;
    {
        const CUndoScope step("Constrain");
        point = Constrain<CDmeRigPointConstraintOperator>(lamp);
        AddTarget(point, goal);
        lamp->SetValue("constraint", point->GetHandle());
    }
    for (int i = 0; i < 2; ++i) {
        {
            // Playback isn't recorded, so the undo history knows nothing of the move to (50, 0,
            // 0). Undoing the creation has to put the node back nevertheless.
            const CDisableUndo playing;
            point->Operate();
        }
        ExpectNear(lamp->GetAbsPosition(), {50, 0, 0});
        g_pDataModel->Undo();
        ExpectNear(lamp->GetAbsPosition(), {1, 2, 3});
        // Brings the constraint back for the second round, which shows that undo still works after
        // a redo.
        g_pDataModel->Redo();
    }
    g_pDataModel->SetUndoEnabled(false);
    // The history may hold on to elements, which would then be counted as left over at the end of
    // the test.
    g_pDataModel->WipeUndo();
}

TEST_F(RigTest, AConstraintThatGoesTakesItsPartsAlong) {
    for (const bool isDestroyed : {true, false}) {
        SCOPED_TRACE(isDestroyed ? "somebody destroys it" : "nothing holds it any more");
        CDmeDag* node = AddNode({1, 2, 3});
        const CDmStrongRef scene(node->GetHandle());
        auto* channel = Create<CDmeChannel>();
        channel->SetOutput(node->m_Transform, "position");
        auto* point = Constrain<CDmeRigPointConstraintOperator>(node);
        CDmeDag* onlyItsTarget = AddNode({});
        const DmElementHandle_t slave = point->m_Slave->GetHandle(), constraint = point->GetHandle(),
                                target = AddTarget(point, onlyItsTarget)->GetHandle();
        // The one reference that keeps the constraint alive. Removing this attribute is the second
        // way to let it go, besides destroying it outright.
        node->SetValue("constraint", constraint);
        g_pDataModel->SetUndoEnabled(true);
        const auto remove = [&] {
            // In the second case the element goes when the changes are resolved, because nothing
            // reaches it any more.
            isDestroyed ? g_pDataModel->DestroyElement(constraint) : node->RemoveAttribute("constraint");
            ResolveChanges();
        };
        {
            const CUndoScope step("Move");
            point->m_Slave->m_Position = Vector(4, 5, 6);
        }
        {
            const CUndoScope step("Delete");
            // Changes made to a part in the same step that deletes it. Undoing the step has to
            // take them back too, and not just revive the part as it was when it went.
            point->m_Slave->m_Position = Vector(7, 8, 9);
            point->m_Slave->SetValue("extra", 1);
            remove();
        }
        for (int i = 0; i < 2; ++i) {
            // Another search for orphans in a later frame must find the same state and not bring
            // up parts that are already gone.
            for (int frame = 0; frame < 2; ++frame) {
                EXPECT_FALSE(channel->m_ToElement.Get());
                for (const DmElementHandle_t gone : {slave, target}) EXPECT_FALSE(g_pDataModel->GetElement(gone));
                g_pDataModel->RequestOrphanSearch();
                ResolveChanges();
            }
            g_pDataModel->Undo();
            // The parts come back under their old handles, which is why the channel and the list
            // of targets find them again.
            ASSERT_EQ(point->m_Slave->GetHandle(), slave);
            ExpectNear(point->m_Slave->m_Position, {4, 5, 6});
            EXPECT_FALSE(point->m_Slave->HasAttribute("extra"));
            EXPECT_EQ(channel->m_ToElement.Get(), g_pDataModel->GetElement(slave));
            EXPECT_EQ(point->m_Targets.GetElement(0), g_pDataModel->GetElement(target));
            // The revived elements are reachable again, so the searches of later frames must leave
            // them alone, including the node that nothing but the target refers to.
            for (int frame = 0; frame < 3; ++frame) ResolveChanges();
            EXPECT_FALSE(onlyItsTarget->IsHidden());
            // Takes back the step before as well. The two redos then move the slave and delete the
            // constraint again, as the next round expects.
            g_pDataModel->Undo();
            ExpectNear(point->m_Slave->m_Position, {1, 2, 3});
            g_pDataModel->Redo();
            g_pDataModel->Redo();
            ResolveChanges();
        }
        // Revives the constraint once more, so that it can be removed without undo. With the
        // history wiped nothing else holds it, and the constraint's own handle must be dead along
        // with those of its parts.
        g_pDataModel->Undo();
        g_pDataModel->SetUndoEnabled(false);
        g_pDataModel->WipeUndo();
        remove();
        for (const DmElementHandle_t gone : {constraint, slave, target}) EXPECT_FALSE(g_pDataModel->GetElement(gone));
    }
}
