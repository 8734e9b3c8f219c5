/*
 * Drops, drags, joins and hangs things in a simulated world, and checks where they are some
 * seconds later. The fixture owns the world and the hulls and meshes its helpers make; tests add
 * bodies, aggregates, joints and cloth to the world, set their motion, and advance it with Run or
 * single steps. Nothing moves between steps except what a test places itself. Most expectations
 * are plain geometry with a tolerance, while those about rest and repeatability compare exactly.
 * Loops that try several cases in one world clear away what would disturb the next case.
 */
#include "iface/globals.h"
#include "iface/physics.h"
#include "modeldata/physicsaggregate.h"
#include "standin/testworkspace.h"

#include <functional>
#include <gtest/gtest.h>

namespace {

// One bit of the masks in CollisionAttributes_t. Finish sets it both for what a shape is and for
// what it meets, so any two finished shapes stop each other.
constexpr uint64_t kSolid = 1;

// Gives each test a fresh world and the helpers to fill it. Bodies belong to the world and are
// only pointed to by the tests; hulls and meshes belong to the fixture, because several bodies may
// use one and shapes keep only a pointer to it.
struct PhysicsWorldTest : testing::Test {
    PhysicsWorldTest() : world(g_pPhysics->CreateWorld()) {}
    ~PhysicsWorldTest() override {
        // The world has to go first, as the shapes of its bodies still point to the hulls and
        // meshes freed below.
        world = nullptr;
        for (RnHull_t* hull : hulls) g_pPhysics->DestroyHull(hull);
        for (RnMesh_t* mesh : meshes) g_pPhysics->DestroyMesh(mesh);
    }

    // The body has no shape yet and keeps the motion CreateBody gave it. Callers add shapes first
    // and make it dynamic last.
    IPhysicsBody* Place(const Vector& at, const QAngle& angles = {}) {
        IPhysicsBody* body = world->CreateBody();
        body->SetTransform({.position = at, .orientation = AngleQuaternion(angles)});
        return body;
    }
    // Its origin is in the middle of its ground.
    IPhysicsBody* AddBox(const Vector& at, const Vector& size, bool falls = true) {
        std::vector<Vector> corners;
        // Each bit of i picks a side on one axis. With a size of 40 each way, i = 5 has bits 1 and
        // 4 and gives (20, -20, 40).
        for (int i = 0; i < 8; ++i)
            corners.push_back(Vector(i & 1 ? 0.5f : -0.5f, i & 2 ? 0.5f : -0.5f, i & 4 ? 1 : 0) * size);
        // Kept until the test ends, even if the body is destroyed before, so loops that make boxes
        // add to this list each time.
        hulls.push_back(g_pPhysics->CreateHull(8, corners.data()));
        IPhysicsBody* body = Place(at);
        Finish(body->AddHull(hulls.back(), 1));
        if (falls) body->SetMotion(PhysicsMotion::Dynamic);
        return body;
    }
    IPhysicsBody* AddGround(const QAngle& slope = {}, float scale = 1) {
        // Both triangles run counterclockwise seen from above, so they face up. The ground is 4000
        // units wide, and a scale of 20 makes that 80000.
        const Vector corners[] = {{-2000, -2000, 0}, {2000, -2000, 0}, {2000, 2000, 0}, {-2000, 2000, 0}};
        meshes.push_back(g_pPhysics->CreateMesh(std::array{0, 1, 2, 0, 2, 3}, corners));
        IPhysicsBody* ground = Place({}, slope);
        Finish(ground->AddMesh(meshes.back(), Vector(1, 1, 1) * scale));
        return ground;
    }
    static void Finish(IPhysicsShape* shape) {
        shape->SetCollisionAttributes({.interactAs = kSolid, .interactWith = kSolid, .group = 4});
        SurfaceProperties_t wood;
        g_pPhysics->FindSurfaceProperties(CUtlStringToken("wood"), &wood);
        shape->SetSurfaceProperties(wood);
    }
    // Steps of a sixtieth of a second, with a fraction of a step dropped: Run(0.1f) makes 6 steps.
    void Run(float seconds) {
        for (int i = 0; i < int(seconds * 60); ++i) world->Step(1.0f / 60);
    }

    // Members are made in the order they stand here, so the workspace is there before the
    // constructor calls CreateWorld, and goes only after the world is gone.
    const TestWorkspace workspace{{}};
    std::unique_ptr<IPhysicsWorld> world;
    std::vector<RnHull_t*> hulls;
    std::vector<RnMesh_t*> meshes;
};

TEST_F(PhysicsWorldTest, WhatFallsComesToRestOnWhatIsBelow) {
    IPhysicsBody* ground = AddGround();
    std::vector<IPhysicsBody*> stack;
    // Each box starts 5 above the one below it, and the lowest 10 above the ground. Box 4 begins
    // at 190 and has to settle at 160, four heights of 40.
    for (int i = 0; i < 5; ++i) stack.push_back(AddBox({0, 0, 10 + 45.0f * float(i)}, {40, 40, 40}));
    IPhysicsBody* fast = AddBox({600, 0, 800}, {40, 40, 40});
    IPhysicsBody* coin = AddBox({300, 0, 500}, {3, 3, 2}); // falls further in a step than it is high
    IPhysicsBody* marble = Place({-300, 0, 50});
    // The centre is one radius above the body's origin, so the origin ends at the height of the
    // ground if the marble doesn't turn on its way.
    Finish(marble->AddSphere({0, 0, 5}, 5));
    marble->SetMotion(PhysicsMotion::Dynamic);
    Run(8);
    for (size_t i = 0; i < stack.size(); ++i)
        EXPECT_LT((stack[i]->GetTransform().position - Vector(0, 0, 40.0f * float(i))).Length(), 3) << i;
    // The middle of the coin is 1 above the ground if it lies flat and 1.5 if it stands on a side,
    // and the tolerance takes in both.
    EXPECT_NEAR(coin->GetTransform().TransformPoint({0, 0, 1}).z, 1.25f, 0.5f); // on whatever side
    EXPECT_LT((fast->GetTransform().position - Vector(600, 0, 0)).Length(), 1) << "it falls straight down";
    EXPECT_NEAR(marble->GetTransform().position.z, 0, 0.5f);
    const CTransform atRest = stack[4]->GetTransform();
    Run(1);
    // Compared exactly: what is at rest may not even tremble.
    EXPECT_EQ(stack[4]->GetTransform(), atRest);

    world->DestroyBody(ground); // they wake
    Run(1);
    EXPECT_LT(coin->GetTransform().position.z, -300);
}

// Thin, round and of several parts. They rest within seconds, and nothing moves when they are let go again.
TEST_F(PhysicsWorldTest, ThingsOfAllKindsStayOnTheFloor) {
    AddGround();
    // Unlike AddBox, this takes the lowest corner of the part instead of the middle of its ground,
    // and can be called repeatedly for one body.
    const auto addPart = [&](IPhysicsBody* body, const Vector& size, const Vector& low) {
        std::vector<Vector> corners;
        for (int i = 0; i < 8; ++i) corners.push_back(low + Vector(i & 1 ? 1 : 0, i & 2 ? 1 : 0, i & 4 ? 1 : 0) * size);
        hulls.push_back(g_pPhysics->CreateHull(8, corners.data()));
        Finish(body->AddHull(hulls.back(), 1));
    };
    const std::function<void(IPhysicsBody*)> kKinds[] = {
        [&](IPhysicsBody* letter) {
            addPart(letter, {9, 6, 0.1f}, {});
        },
        [&](IPhysicsBody* coin) {
            std::vector<Vector> corners;
            // Pairs of points, one below and one above, at 16 angles of 22.5 degrees. With i = 5
            // the angle is 2 * 0.3927, or 45 degrees, and the height is 0.1.
            for (int i = 0; i < 32; ++i)
                corners.push_back(
                    {0.5f * std::cos(float(i / 2) * 0.3927f), 0.5f * std::sin(float(i / 2) * 0.3927f), i % 2 * 0.1f});
            hulls.push_back(g_pPhysics->CreateHull(32, corners.data()));
            Finish(coin->AddHull(hulls.back(), 1));
        },
        [&](IPhysicsBody* pen) {
            Finish(pen->AddCapsule({0, 0, 0}, {6, 0, 0}, 0.2f));
        },
        [&](IPhysicsBody* ball) { Finish(ball->AddSphere({}, 4)); },
        [&](IPhysicsBody* bottle) {
            Finish(bottle->AddCapsule({0, 0, 2}, {0, 0, 7}, 2));
            Finish(bottle->AddCapsule({0, 0, 7}, {0, 0, 12}, 0.5f));
        },
        [&](IPhysicsBody* chair) {
            addPart(chair, {18, 18, 2}, {0, 0, 16});
            addPart(chair, {18, 2, 20}, {0, 0, 18});
            for (const Vector& leg : {Vector(0, 0, 0), Vector(16, 0, 0), Vector(0, 16, 0), Vector(16, 16, 0)})
                addPart(chair, {2, 2, 16}, leg);
        },
    };
    std::vector<IPhysicsBody*> things;
    // Eight of each of the six kinds, in rows of eight. Each starts 8 higher than the last and
    // turned differently, so they land on different sides and at different times: the last one is
    // at (420, 300, 406).
    for (int i = 0; i < 48; ++i) {
        const float turn = float(i);
        IPhysicsBody* thing = things.emplace_back(Place({60.0f * float(i % 8), 60.0f * float(i / 8), 30 + 8 * turn}));
        thing->SetTransform({thing->GetTransform().position, 1, AngleQuaternion({37 * turn, 71 * turn, 13 * turn})});
        kKinds[i % std::size(kKinds)](thing);
        thing->SetMotion(PhysicsMotion::Dynamic);
    }
    const auto getPlaces = [&] {
        std::vector<CTransform> places;
        for (const IPhysicsBody* thing : things) places.push_back(thing->GetTransform());
        return places;
    };
    Run(12);
    const std::vector<CTransform> atRest = getPlaces();
    // Every kind has its origin in or on its shape, so an origin below the floor means that the
    // thing has sunk in.
    for (size_t i = 0; i < things.size(); ++i) EXPECT_GT(atRest[i].position.z, -0.1f) << i;
    Run(1);
    EXPECT_EQ(getPlaces(), atRest);
    // Holding and releasing must not wake a hidden overlap. If a thing had come to rest slightly
    // inside the floor and were pushed out now, it would move by more than the hundredth allowed.
    for (IPhysicsBody* thing : things) thing->SetMotion(PhysicsMotion::Static);
    Run(0.1f);
    for (IPhysicsBody* thing : things) thing->SetMotion(PhysicsMotion::Dynamic);
    Run(3);
    for (size_t i = 0; i < things.size(); ++i)
        EXPECT_LT((getPlaces()[i].position - atRest[i].position).Length(), 0.01f) << i;
}

TEST_F(PhysicsWorldTest, SlopesHoldWhatRubsOnThem) {
    // Something slides once the tangent of the slope exceeds the friction. That is 0.27 at 15
    // degrees, where the box must stay within 5 units, and 1 at 45 degrees, where it must have
    // left.
    for (const float angle : {15.0f, 45.0f}) {
        IPhysicsBody* ground = AddGround({angle, 0, 0});
        IPhysicsBody* box = AddBox({}, {40, 40, 20});
        // Turned like the ground, so it lands flat instead of tumbling from an edge, which would
        // say nothing about friction.
        box->SetTransform({.position = {0, 0, 1}, .orientation = AngleQuaternion({angle, 0, 0})});
        Run(2);
        EXPECT_EQ(box->GetTransform().position.Length() < 5, angle < 20) << angle;
        world->DestroyBody(box);
        world->DestroyBody(ground);
    }
}

TEST_F(PhysicsWorldTest, BallsRollToTheEndOfLongSlopes) {
    AddGround({20, 0, 0}, 20);
    // On a slope of 20 degrees the centre is 6 * cos(20), or 5.6, from the surface, so a ball of
    // radius 5 starts just clear of it.
    IPhysicsBody* ball = Place({0, 0, 6});
    Finish(ball->AddSphere({}, 5));
    ball->SetMotion(PhysicsMotion::Dynamic);
    Run(14);
    // Only the fifteenth second is measured. The ball must still cover more than 500 units in it,
    // so neither damping nor falling asleep may have slowed it down by then.
    const float before = ball->GetTransform().position.x;
    Run(1);
    EXPECT_GT(ball->GetTransform().position.x - before, 500);
}

TEST_F(PhysicsWorldTest, ShapesOnlyStopWhatTheyInteractWith) {
    constexpr uint64_t kWater = 1 << 9;
    // What the cases ask for: it is enough if one of the two interacts with what the other is.
    // Group 1 stops nothing even then. In group 3 the ground's own wish doesn't count, so the box
    // has to name what the ground is. An exclusion wins over interactWith. Cases without
    // interactAs rely on its default being solid.
    const struct {
        CollisionAttributes_t ground, box;
        bool stops;
    } kCases[] = {
        {{.interactWith = kSolid, .group = 4}, {.group = 4}, true},
        {{.group = 4}, {.interactWith = kSolid, .group = 4}, true},
        {{.group = 4}, {.group = 4}, false},
        {{.interactWith = kSolid, .group = 1}, {.interactWith = kSolid, .group = 4}, false},
        {{.interactAs = kWater, .interactWith = kSolid, .group = 3}, {.interactWith = kSolid, .group = 4}, false},
        {{.interactAs = kWater, .group = 3}, {.interactWith = kWater, .group = 4}, true},
        {{.interactWith = kSolid, .interactExclude = kSolid, .group = 4}, {.group = 4}, false},
    };
    for (const auto& test : kCases) {
        IPhysicsBody* ground = AddGround();
        IPhysicsBody* box = AddBox({0, 0, 5}, {40, 40, 40});
        // Replaces what Finish has set, before the first step, so the bodies never meet under the
        // old attributes.
        ground->GetShape(0)->SetCollisionAttributes(test.ground);
        box->GetShape(0)->SetCollisionAttributes(test.box);
        Run(1);
        // The box starts at 5. After a second it either lies at about 0 or has fallen far below.
        EXPECT_EQ(box->GetTransform().position.z > -1, test.stops) << &test - kCases;
        world->DestroyBody(box);
        world->DestroyBody(ground);
    }
}

TEST_F(PhysicsWorldTest, PinsHoldUntilTheirBodiesEnd) {
    for (const float frequency : {0.0f, 15.0f}) {
        IPhysicsBody* anchor = Place({0, 0, 500});
        anchor->SetMotion(PhysicsMotion::Keyframed);
        // The corner named below starts at (20, 20, 500), 28 units from the anchor, so the pin has
        // to pull the box in as well as hold it.
        IPhysicsBody* box = AddBox({0, 0, 460}, {40, 40, 40});
        PhysicsJointDesc_t desc;
        desc.bodies[0] = anchor;
        desc.bodies[1] = box;
        desc.springFrequency = frequency;
        desc.springDamping = 1;
        desc.isRotationFree = true;
        desc.frames[1].position = {20, 20, 40}; // by one of its upper corners
        IPhysicsJoint* pin = world->CreateJoint(desc);
        Run(6);
        const auto getCorner = [&] { return box->GetTransform().TransformPoint({20, 20, 40}); };
        EXPECT_LT((getCorner() - Vector(0, 0, 500)).Length(), 1) << frequency;
        // The middle of the box is 34.6 from its corner, so hanging straight down it is at 465.4.
        // An upright box would have it at 480.
        EXPECT_LT(box->GetTransform().TransformPoint({0, 0, 20}).z, 470) << "it hangs from the corner";
        anchor->SetTransform({.position = {100, 0, 500}, .orientation = {}});
        Run(3);
        EXPECT_LT((getCorner() - Vector(100, 0, 500)).Length(), 1) << frequency;

        // The pin outlives one of its bodies. It must let go of the other, yet the pointer stays
        // valid until DestroyJoint.
        world->DestroyBody(anchor);
        Run(2);
        EXPECT_LT(getCorner().z, 0);
        world->DestroyJoint(pin);
        world->DestroyBody(box);
    }
}

// Bones with a ball each, 20 units apart. Each but the first is held beside the one before it.
KPhysXAggregateData_t MakeChain(PhysicsJointType_t type, int bones = 2) {
    KPhysXAggregateData_t data;
    for (int i = 0; i < bones; ++i) {
        data.m_boneNames.push_back(i ? "arm" : "body");
        data.m_bindPose.emplace_back().SetColumn(3, {20.0f * float(i), 0, 0});
        KPhysXBodyPart_t& part = data.m_parts.emplace_back();
        part.m_rnShape.m_spheres.emplace_back().m_Sphere.m_flRadius = 5;
        part.m_flLinearDamping = 0.8f; // soon at rest
        if (i == 0) continue;
        KPhysXJoint_t& joint = data.m_joints.emplace_back();
        joint.m_nType = type;
        joint.m_nBody1 = uint16_t(i - 1);
        joint.m_nBody2 = uint16_t(i);
        // The first frame stays at the origin of the earlier body, so the joint sits in the middle
        // of that ball and the next one swings around it at a distance of 20.
        joint.m_Frame2.position = {-20, 0, 0};
    }
    return data;
}

TEST_F(PhysicsWorldTest, JointsOfModelsMoveAsTheirKindSays) {
    // The second ball is held beside the first one, and hangs, or can't.
    const struct {
        PhysicsJointType_t type;
        // A spherical joint lets the ball hang straight down, 20 times the scale. A weld doesn't
        // give at all, and a revolute joint only turns about Z, which is upright here, so weight
        // can't move it.
        float scale, height;
    } kCases[] = {{JOINT_SPHERICAL, 1, -20}, {JOINT_SPHERICAL, 2, -40}, {JOINT_WELD, 1, 0}, {JOINT_REVOLUTE, 1, 0}};
    for (const auto& test : kCases) {
        const KPhysXAggregateData_t data = MakeChain(test.type);
        IPhysicsAggregate* chain = world->CreateAggregate(data, {});
        ASSERT_EQ(chain->GetBodyCount(), 2);
        // Names are found whatever their case: the bone is called "arm".
        EXPECT_EQ(chain->FindBody(CUtlStringToken("ARM")), chain->GetBody(1));
        // Moved out to where the scaled joint will hold it, so that SetScale doesn't leave the
        // joint stretched. The first body is never made dynamic and carries the other.
        chain->GetBody(1)->SetTransform({.position = Vector(20, 0, 0) * test.scale, .orientation = {}});
        chain->SetScale(test.scale);
        chain->GetBody(1)->SetMotion(PhysicsMotion::Dynamic);
        Run(20);
        EXPECT_NEAR(chain->GetBody(1)->GetTransform().position.z, test.height, 1) << test.type;
        EXPECT_NEAR(chain->GetBody(1)->GetTransform().position.Length(), 20 * test.scale, 1) << test.type;
        world->DestroyAggregate(chain);
    }
}

// Drags a table with a crate on it, on which lies a book, towards a box.
TEST_F(PhysicsWorldTest, WhatIsMovedTakesAlongWhatLiesOnItAndPushesWhatIsInItsWay) {
    // The table is moved as a fixed thing in one pass and as a falling one in the other, and has
    // to carry its load the same way in both.
    for (const bool falls : {false, true}) {
        IPhysicsBody* ground = AddGround();
        IPhysicsBody* table = AddBox({}, {100, 100, 40}, falls);
        IPhysicsBody* crate = AddBox({30, 0, 40}, {30, 30, 30});
        IPhysicsBody* book = AddBox({30, 0, 70}, {9, 6, 1});
        IPhysicsBody* vase = AddBox({-30, 20, 40}, {8, 8, 12});
        IPhysicsBody* box = AddBox({100, 0, 0}, {20, 20, 20});
        IPhysicsBody* far = AddBox({0, 300, 0}, {20, 20, 20});
        const auto expectAt = [](const IPhysicsBody* body, const Vector& place) {
            const Vector at = body->GetTransform().position;
            EXPECT_LT((at - place).Length(), 1) << at.x << " " << at.y << " " << at.z;
        };
        Run(1);
        // Thirty moves of 4 make 120 units. The table's edge, 50 from its middle, touches the box
        // at x 90 in the tenth move and then pushes it.
        for (int i = 1; i <= 30; ++i) {
            table->SetTransform({{4.0f * float(i), 0, 0}, 1, Quaternion()});
            if (i == 15) table->SetMotion(PhysicsMotion::Static); // somebody holds it from now on
            world->Step(1.0f / 60);
        }
        expectAt(crate, {150, 0, 40});
        expectAt(book, {150, 0, 70});
        expectAt(vase, {90, 20, 40});
        // The table's edge ends at 120 + 50 = 170, and the box reaches 10 to each side.
        expectAt(box, {180, 0, 0});
        // One big jump with a quarter turn. The crate's offset (30, 0, 40) becomes (0, 30, 40),
        // which gives (0, 630, 240). What lies between, such as the far box, mustn't be swept
        // along.
        table->SetTransform({{0, 600, 200}, 1, AngleQuaternion({0, 90, 0})}); // over all that is between
        world->Step(1.0f / 60);
        expectAt(crate, {0, 630, 240});
        expectAt(far, {0, 300, 0});
        ground->SetTransform({{0, 0, 50}, 1, Quaternion()});
        Run(0.1f);
        expectAt(far, {0, 300, 50});
        expectAt(box, {180, 0, 50});
        // Everything goes, the ground included, as the next pass puts its things in the same
        // places.
        for (IPhysicsBody* body : {ground, table, crate, book, vase, box, far}) world->DestroyBody(body);
    }
}

// Who drags something gives it a place that goes on into the floor, or behind the wall, wherever the thing is by now.
TEST_F(PhysicsWorldTest, WhatIsDraggedStopsAtFloorsAndPushesNothingThroughThem) {
    AddGround();
    AddBox({200, 0, 0}, {8, 600, 200}, false);
    IPhysicsBody* below = AddBox({}, {9, 6, 1});
    // The way is added in each of 30 steps, so the second thing is asked to go 270 below the
    // floor. The fourth presses on the small box that already lies there. The last is asked to go
    // to x 200, into the wall, whose front is at 196: with half a width of 15 it can get to 181.
    const struct {
        Vector at, size, way; // in a picture
    } cases[] = {
        {{500, 0, 0}, {9, 6, 1}, {0, 0, -1}},
        {{500, 100, 0}, {30, 30, 30}, {0, 0, -9}},
        {{500, 200, 0}, {100, 8, 2}, {0, 0, -0.1f}},
        {{0, 0, 1}, {30, 30, 30}, {0, 0, -2}},
        {{170, 100, 0}, {30, 30, 30}, {1, 0, 0}},
    };
    std::vector<IPhysicsBody*> dragged;
    for (const auto& test : cases) dragged.push_back(AddBox(test.at, test.size));
    Run(1);
    for (int i = 1; i <= 30; ++i) {
        for (size_t k = 0; k < dragged.size(); ++k)
            dragged[k]->SetTransform({cases[k].at + cases[k].way * float(i), 1, Quaternion()});
        world->Step(1.0f / 60);
    }
    Run(1);
    // Wider than 1 because the fourth thing may end on top of the box below it, which is 1 high.
    for (const IPhysicsBody* body : dragged) EXPECT_NEAR(body->GetTransform().position.z, 0, 1.2f);
    EXPECT_NEAR(below->GetTransform().position.z, 0, 1);
    EXPECT_LT(dragged.back()->GetTransform().position.x, 190);
}

TEST_F(PhysicsWorldTest, WhatIsMovedWhileNothingFallsBeginsThere) {
    AddGround();
    // A fixed shelf from 60 to 62. The crate rests on it and is then put beneath, where its top at
    // 19 + 40 = 59 just fits.
    AddBox({0, 0, 60}, {200, 60, 2}, false);
    IPhysicsBody* crate = AddBox({0, 0, 62}, {40, 40, 40});
    Run(1);
    // No step runs until the crate is dynamic again, so the world sees only the new place. Taken
    // as a movement from the old one, it would lead through the shelf and could leave the crate
    // caught above.
    crate->SetMotion(PhysicsMotion::Static);
    crate->SetTransform({{0, 0, 19}, 1, Quaternion()}); // below the shelf
    crate->SetMotion(PhysicsMotion::Dynamic);
    Run(1);
    EXPECT_NEAR(crate->GetTransform().position.z, 0, 1);
}

// One end of a chain lies on a table, the other one hangs down.
TEST_F(PhysicsWorldTest, WhatHangsOnAJointGoesAlongWithItsNeighbour) {
    for (const bool bodiesCollide : {false, true}) {
        KPhysXAggregateData_t data = MakeChain(JOINT_SPHERICAL, 4);
        // The heavy first ball stays on the table against the pull of the three light ones.
        for (KPhysXBodyPart_t& part : data.m_parts) part.m_flMass = &part == &data.m_parts[0] ? 100 : 1;
        for (KPhysXJoint_t& joint : data.m_joints) joint.m_bEnableCollision = bodiesCollide;
        IPhysicsBody* table = AddBox({}, {100, 100, 100}, false);
        // The first ball touches the table top at 100, since its middle is at 105 and its radius
        // is 5. The others are at x 55, 75 and 95, beyond the edge at 50, and begin to fall.
        IPhysicsAggregate* chain = world->CreateAggregate(data, {{35, 0, 105}, 1, Quaternion()});
        chain->SetCollisionAttributes({.interactAs = kSolid, .interactWith = kSolid, .group = 4});
        chain->SetMotion(PhysicsMotion::Dynamic);
        Run(0.2f);
        const float height = chain->GetBody(3)->GetTransform().position.z;
        EXPECT_LT(height, 100);
        table->SetTransform({{0, 0, 5000}, 1, Quaternion()});
        world->Step(1.0f / 60);
        // Only the first ball lies on the table, but the whole chain has to rise with it in that
        // one step. Otherwise the joints would be stretched by 5000 units.
        EXPECT_NEAR(chain->GetBody(3)->GetTransform().position.z, height + 5000, 5) << bodiesCollide;
        world->DestroyAggregate(chain);
        world->DestroyBody(table);
    }
}

TEST_F(PhysicsWorldTest, BodiesMayTouchOnlyWhenAllTheirJointsAllowIt) {
    KPhysXAggregateData_t data = MakeChain(JOINT_SPHERICAL);
    // Balls of radius 25 that are 20 apart overlap, so they would push each other away if they
    // were allowed to touch.
    for (KPhysXBodyPart_t& part : data.m_parts) part.m_rnShape.m_spheres[0].m_Sphere.m_flRadius = 25;
    // Copied before it is added, so nothing refers into the array while it grows.
    data.m_joints.push_back(KPhysXJoint_t(data.m_joints[0]));
    data.m_joints[1].m_bEnableCollision = true;
    IPhysicsAggregate* chain = world->CreateAggregate(data, {});
    chain->SetCollisionAttributes({.interactAs = kSolid, .interactWith = kSolid, .group = 4});
    chain->GetBody(1)->SetMotion(PhysicsMotion::Dynamic);
    // The second pass places the body anew, as the rule must also hold after a move.
    for (int i = 0; i < 2; ++i) {
        chain->GetBody(1)->SetTransform({{20, 0, 0}, 1, Quaternion()});
        Run(1);
        EXPECT_NEAR(chain->GetBody(1)->GetTransform().position.Length(), 20, 1) << "moved " << i;
    }
}

// The second body is an arm to one side, which its weight turns about the joint's axis Z.
TEST_F(PhysicsWorldTest, JointsTurnAsFarAsTheirRangeSays) {
    constexpr float kRadians = 0.0174533f;
    for (const auto type : {JOINT_REVOLUTE, JOINT_CONICAL, JOINT_WHEEL})
        for (const auto& [least, greatest] :
             {std::pair(0.0f, 60.0f), std::pair(-60.0f, 0.0f), std::pair(-20.0f, 50.0f)})
            for (const float side : {-1.0f, 1.0f}) {
                KPhysXAggregateData_t data = MakeChain(type);
                data.m_bindPose[1] = data.m_bindPose[0];
                data.m_parts[1].m_rnShape.m_spheres[0].m_Sphere.m_vCenter = {20 * side, 0, 0};
                KPhysXJoint_t& joint = data.m_joints[0];
                // Lays the joint's Z axis level, so weight can turn the arm about it. A positive
                // angle raises the body's X axis.
                joint.m_Frame1.orientation = joint.m_Frame2.orientation = AngleQuaternion({0, 0, 90});
                joint.m_Frame2.position = {};
                joint.m_bEnableTwistLimit = true;
                joint.m_TwistLimit.m_flMin = least * kRadians;
                joint.m_TwistLimit.m_flMax = greatest * kRadians;
                // The range of a wheel is given as the swing limit too, as the twist limit alone
                // isn't what this kind is tested by.
                if (type == JOINT_WHEEL) joint.m_SwingLimit = joint.m_TwistLimit;
                IPhysicsAggregate* door = world->CreateAggregate(data, {});
                door->GetBody(1)->SetMotion(PhysicsMotion::Dynamic);
                Run(6);
                const Vector arm = QuaternionRotate(door->GetBody(1)->GetTransform().orientation, {1, 0, 0});
                // An arm towards +X sinks to the least angle. One towards -X sinks as well, but
                // that raises the X axis to the greatest: for -20 to 50 the results are -20 and
                // 50.
                EXPECT_NEAR(std::atan2(arm.z, arm.x) / kRadians, side > 0 ? least : greatest, 2)
                    << type << ": " << least << " to " << greatest;
                world->DestroyAggregate(door);
            }
}

TEST_F(PhysicsWorldTest, WhatIsHeavyHangsOnAChainOfLightLinks) {
    KPhysXAggregateData_t data = MakeChain(JOINT_SPHERICAL, 10);
    // The last ball weighs 500 times as much as each link above it, which is where joints solved
    // one after another tend to stretch.
    for (KPhysXBodyPart_t& part : data.m_parts) part.m_flMass = &part == &data.m_parts.back() ? 500 : 1;
    IPhysicsAggregate* chain = world->CreateAggregate(data, {});
    for (int i = 1; i < 10; ++i) chain->GetBody(i)->SetMotion(PhysicsMotion::Dynamic);
    Run(20);
    // Nine joints of 20 units each make 180, and only 2 units of stretch are allowed.
    EXPECT_LT((chain->GetBody(9)->GetTransform().position - Vector(0, 0, -180)).Length(), 2);
}

TEST_F(PhysicsWorldTest, JointsHoldUpNothingThatFallsWithThem) {
    KPhysXAggregateData_t data = MakeChain(JOINT_SPHERICAL);
    // Without damping, the limbs should fall like the single ball they are compared with.
    for (KPhysXBodyPart_t& part : data.m_parts) part.m_flLinearDamping = 0;
    IPhysicsAggregate* limbs = world->CreateAggregate(data, {});
    limbs->SetMotion(PhysicsMotion::Dynamic);
    IPhysicsBody* ball = Place({0, 500, 0});
    Finish(ball->AddSphere({}, 5));
    ball->SetMotion(PhysicsMotion::Dynamic);
    Run(1);
    EXPECT_NEAR(limbs->GetBody(0)->GetTransform().position.z, ball->GetTransform().position.z, 10);
}

// The arm is behind a heavy box, where a fall has thrown it.
TEST_F(PhysicsWorldTest, LimbsThatAreCaughtComeBack) {
    AddGround();
    const KPhysXAggregateData_t data = MakeChain(JOINT_SPHERICAL);
    IPhysicsAggregate* limbs = world->CreateAggregate(data, {{0, 0, 30}, 1, Quaternion()});
    limbs->SetCollisionAttributes({.interactAs = kSolid, .interactWith = kSolid, .group = 4});
    // Fills x 10 to 40. The arm beyond it at x 50 has its held end at 30, inside the box and 30
    // from the joint, so the joint starts out torn apart.
    AddBox({25, 0, 0}, {30, 200, 200});
    limbs->GetBody(1)->SetTransform({{50, 0, 30}, 1, Quaternion()});
    limbs->GetBody(1)->SetMotion(PhysicsMotion::Dynamic);
    Run(5);
    const Vector held = limbs->GetBody(1)->GetTransform().TransformPoint({-20, 0, 0});
    EXPECT_LT((held - Vector(0, 0, 30)).Length(), 1);
}

TEST_F(PhysicsWorldTest, WheelsAreOnTheirSpringsWithinTheLimits) {
    KPhysXAggregateData_t data = MakeChain(JOINT_WHEEL);
    // Puts the joint in the middle of the wheel, so its height is how far it has moved along the
    // limit.
    data.m_joints[0].m_Frame2.position = {};
    data.m_joints[0].m_bEnableLinearLimit = true;
    data.m_joints[0].m_LinearLimit.m_flMin = -10;
    data.m_joints[0].m_LinearLimit.m_flMax = 10;
    for (const float frequency : {0.0f, 5.0f}) {
        data.m_joints[0].m_flLinearFrequency = frequency;
        IPhysicsAggregate* wheel = world->CreateAggregate(data, {});
        wheel->GetBody(1)->SetMotion(PhysicsMotion::Dynamic);
        Run(4);
        // Without a spring the wheel drops to the lower limit of -10. With one it must be carried
        // near the middle.
        EXPECT_NEAR(wheel->GetBody(1)->GetTransform().position.z, frequency > 0 ? 0 : -10, 0.5f);
        world->DestroyAggregate(wheel);
    }
}

// Three nodes 10 units apart. The first one is held.
PhysFeModelDesc_t MakeHangingCloth() {
    PhysFeModelDesc_t model;
    for (int i = 0; i < 3; ++i) model.m_InitPose.push_back({{0, 0, -10.0f * float(i)}, 1, Quaternion()});
    model.m_nNodeCount = 3;
    model.m_nStaticNodes = 1;
    for (uint16_t i = 0; i < 2; ++i) {
        FeRod_t& rod = model.m_Rods.emplace_back();
        rod.nNode[0] = i, rod.nNode[1] = uint16_t(i + 1);
        rod.flMinDist = rod.flMaxDist = 10;
        // The first node is held, so the other end of its rod takes the whole correction. The
        // second rod shares it equally.
        rod.flWeight0 = i == 0 ? 0 : 0.5f;
        rod.flRelaxationFactor = 1;
    }
    return model;
}

TEST_F(PhysicsWorldTest, ClothThatWasCaughtComesBackInFrontOfTheNextFloor) {
    AddGround();
    AddBox({0, 0, 100}, {200, 200, 10}, false);
    const PhysFeModelDesc_t model = MakeHangingCloth();
    IPhysicsCloth* cloth = world->CreateCloth(model);
    cloth->SetPaused(false);
    // One entry for each node: the first follows holder 0, and -1 leaves a node to the simulation.
    const int16_t bones[] = {0, -1, -1};
    for (const float height : {200.0f, 12.0f}) { // through the box, to less than its length above the ground
        const CTransform holder{{0, 0, height}, 1, Quaternion()};
        cloth->SetAnimation(bones, {&holder, 1});
        // The nodes start near the origin, so the loose ones are first put below their holder and
        // above the box. The second holder is under the box, which leaves them caught on top.
        if (height == 200) cloth->GetNodePositions()[1].z = 190, cloth->GetNodePositions()[2].z = 180;
        Run(3);
    }
    const std::span<const Vector4D> nodes = cloth->GetNodePositions();
    // One rod below the holder at 12 is 2. The next rod would reach -8, so the last node has to
    // lie on the ground, to the side.
    EXPECT_NEAR(nodes[1].z, 2, 1);
    EXPECT_NEAR(nodes[2].z, 0, 1);
    EXPECT_NEAR((nodes[2].XYZ() - nodes[1].XYZ()).Length(), 10, 1);
}

TEST_F(PhysicsWorldTest, WhatFallsOnClothDoesNotPressItThroughTheFloor) {
    AddGround();
    const PhysFeModelDesc_t model = MakeHangingCloth();
    std::vector<IPhysicsCloth*> cloths;
    for (int i = 0; i < 30; ++i) {
        const CTransform holder{{60 * float(i), 0, 20}, 1, Quaternion()};
        cloths.push_back(world->CreateCloth(model));
        cloths.back()->SetPaused(false);
        cloths.back()->SetAnimation(std::array<int16_t, 3>{0, -1, -1}, {&holder, 1});
        // Lifts the nodes to 21, 11 and 1, so that even the lowest starts above the floor.
        for (Vector4D& node : cloths.back()->GetNodePositions()) node.x += holder.position.x, node.z += 21;
        // Each box comes down on its cloth at a different angle, to try many ways of pressing a
        // node against the floor.
        AddBox(holder.position + Vector(3, 0, 30), {16, 16, 16})
            ->SetTransform(
                {holder.position + Vector(3, 0, 30), 1, AngleQuaternion({10 * float(i), 77 * float(i), 3 * float(i)})});
    }
    Run(3);
    for (IPhysicsCloth* cloth : cloths)
        for (const Vector4D& node : cloth->GetNodePositions()) EXPECT_GT(node.z, 0) << node.x;
}

TEST_F(PhysicsWorldTest, FloorsThatAreRaisedTakeClothAlong) {
    IPhysicsBody* floors[] = {AddGround(), AddBox({0, 0, 100}, {200, 200, 1}, false)};
    const PhysFeModelDesc_t model = MakeHangingCloth();
    for (IPhysicsBody* floor : floors) {
        const Vector below = floor->GetTransform().position;
        // The second floor is a box 1 high that stands at 100.
        const float top = floor == floors[0] ? 0 : 101;
        IPhysicsCloth* cloth = world->CreateCloth(model);
        cloth->SetPaused(false);
        const CTransform holder{{0, 0, top + 15}, 1, Quaternion()};
        cloth->SetAnimation(std::array<int16_t, 3>{0, -1, -1}, {&holder, 1});
        for (Vector4D& node : cloth->GetNodePositions()) node.z += top + 21;
        Run(3);
        // Heights are counted from where the floor was at first, so the single steps are 1, 1 and
        // 10. At 12 the floor is still 3 below the holder.
        for (const float height : {1.0f, 2.0f, 12.0f}) {
            floor->SetTransform({below + Vector(0, 0, height), 1, Quaternion()});
            world->Step(1.0f / 60);
            for (const Vector4D& node : cloth->GetNodePositions()) EXPECT_GT(node.z, top + height) << height;
        }
    }
}

TEST_F(PhysicsWorldTest, ClothThatIsHeldTooFarApartRests) {
    PhysFeModelDesc_t model = MakeHangingCloth();
    model.m_nStaticNodes = 2;
    model.m_Rods[1].flWeight0 = 0;
    IPhysicsCloth* cloth = world->CreateCloth(model);
    cloth->SetPaused(false);
    const int16_t bones[] = {0, 1, -1};
    // The holders are 80 apart, but both rods together are only 20 long. Their lengths can't all
    // be met, and the cloth has to settle anyway.
    const CTransform holders[] = {{{0, 0, 100}, 1, Quaternion()}, {{80, 0, 100}, 1, Quaternion()}};
    model.m_Rods[0].nNode[1] = 2; // from the first to the last, and on to the second
    cloth->SetAnimation(bones, holders);
    Run(4);
    const Vector rests = cloth->GetNodePositions()[2].XYZ();
    for (int i = 0; i < 60; ++i) {
        world->Step(1.0f / 60);
        // Compared with the same place each time, so slow creeping fails as well as trembling.
        EXPECT_LT((cloth->GetNodePositions()[2].XYZ() - rests).Length(), 0.5f);
    }
}

// Bones that point up are like this.
TEST_F(PhysicsWorldTest, PinsTurnWhatStandsAtARightAngleToThem) {
    AddGround();
    const IPhysicsBody* other = AddBox({300, 0, 10}, {40, 40, 40});
    IPhysicsBody* anchor = Place({0, 0, 200});
    anchor->SetMotion(PhysicsMotion::Keyframed);
    IPhysicsBody* box = AddBox({}, {40, 40, 40});
    // Rolled by 90 degrees against the anchor. The pin leaves rotation bound, unlike the one that
    // sets isRotationFree, so it has to turn the box upright.
    box->SetTransform({{0, 0, 200}, 1, AngleQuaternion({0, 0, 90})});
    PhysicsJointDesc_t desc;
    desc.bodies[0] = anchor;
    desc.bodies[1] = box;
    world->CreateJoint(desc);
    Run(5);
    // A point 1 above the origin of the box is at 200 while it lies on its side and at 201 when it
    // stands, so at most about 26 degrees of tilt remain.
    EXPECT_GT(box->GetTransform().TransformPoint({0, 0, 1}).z, 200.9f);
    EXPECT_NEAR(other->GetTransform().position.z, 0, 0.5f);
    anchor->SetTransform({{50, 0, 200}, 1, Quaternion()});
    Run(2);
    EXPECT_NEAR(box->GetTransform().position.x, 50, 0.5f);
}

TEST_F(PhysicsWorldTest, PlacesThatAreNoNumbersChangeNothing) {
    const float none = std::nanf("");
    AddGround();
    IPhysicsBody* box = AddBox({0, 0, 10}, {40, 40, 40});
    // One bad number is enough for null, and the box keeps only the hull it had.
    EXPECT_FALSE(box->AddSphere({0, none, 0}, 5));
    EXPECT_FALSE(box->AddCapsule({}, {0, 0, 10}, INFINITY));
    EXPECT_FALSE(box->AddHull(hulls[0], none));
    EXPECT_FALSE(box->AddMesh(meshes[0], {1, none, 1}));
    // The whole transform is ignored, so the box falls from 10 as if nothing had been said.
    box->SetTransform({.position = {none, 0, 0}, .orientation = {}});
    Run(1);
    EXPECT_NEAR(box->GetTransform().position.z, 0, 0.5f);
}

TEST_F(PhysicsWorldTest, ManyBodiesFallTheSameWayEachTime) {
    std::vector<Vector> places[2];
    for (std::vector<Vector>& found : places) {
        // The old world goes here, while its hulls and meshes stay in the fixture until the test
        // ends.
        world = g_pPhysics->CreateWorld();
        AddGround({5, 0, 0});
        std::vector<IPhysicsBody*> boxes;
        for (int i = 0; i < 200; ++i)
            boxes.push_back(AddBox(Vector(float(i % 5), float(i / 5 % 5), float(i / 25) + 3) * 45, {40, 40, 40}));
        Run(3);
        for (const IPhysicsBody* box : boxes) found.push_back(box->GetTransform().position);
    }
    // Exact, down to the last bit of each float, so the result may not depend on anything that
    // differs between two runs, such as addresses.
    EXPECT_EQ(places[0], places[1]);
}

} // namespace
