/*
 * Checks how nodes combine their transforms with those of their parents, how scale is stored, how
 * changes spread, and in which order operators run. World transforms are worked out by going up
 * through parents, or through override parents for position or rotation alone. Several tests build
 * circles or paths that meet again, where the main point is that the call returns at all. The
 * operators gathered for a node must be run in the order of the list, which puts writers before
 * readers.
 */
#include "movieobjects/dag.h"

#include "movieobjects/attributereference.h"
#include "movieobjects_test.h"

class DagTest : public MovieObjectsTest {
protected:
    CDmeDag* AddNode(const Vector& position, const Quaternion& orientation = {}, CDmeDag* parent = nullptr) {
        auto* node = Create<CDmeDag>();
        node->m_Transform->m_Position = position;
        node->m_Transform->m_Orientation = orientation;
        if (parent) parent->m_Children.AddToTail(node->GetHandle());
        return node;
    }
    // Turns the x axis onto the y axis, so a child's offset of (5, 0, 0) below such a parent
    // becomes (0, 5, 0).
    const Quaternion m_QuarterTurn = AxisAngleQuaternion(90, {0, 0, 1});
};

TEST_F(DagTest, WorldComesFromTheParents) {
    CDmeDag* root = AddNode({10, 0, 0}, m_QuarterTurn);
    CDmeDag* child = AddNode({5, 0, 0}, {}, root);
    EXPECT_EQ(child->GetParent(), root);
    ExpectNear(child->GetAbsPosition(), {10, 5, 0});
    ExpectSameRotation(child->GetAbsOrientation(), m_QuarterTurn);

    // Places given in the world are converted to the parent's space before they are stored, and
    // setting the position must not disturb the rotation, nor the other way round.
    child->SetAbsPosition({0, 0, 7});
    ExpectNear(child->GetAbsPosition(), {0, 0, 7});
    ExpectSameRotation(child->GetAbsOrientation(), m_QuarterTurn);
    child->SetAbsOrientation({});
    ExpectNear(child->GetAbsPosition(), {0, 0, 7});
    // To face as the world does, the child has to undo the quarter turn of its parent.
    ExpectSameRotation(child->m_Transform->m_Orientation.Get(), AxisAngleQuaternion(-90, {0, 0, 1}));
}

// A parent that is longer in one direction must not throw its children somewhere else.
TEST_F(DagTest, PlacesCanBeSetBelowAnyScale) {
    CDmeDag* root = AddNode({1, 2, 3}, m_QuarterTurn);
    root->m_Transform->SetValue("vscale", Vector(1, 2, 4));
    CDmeDag* child = AddNode({}, {}, root);
    // Going back through the parent here means dividing by its scale on each axis; undoing only
    // its rotation and position would land elsewhere.
    child->SetAbsPosition({30, 20, 10});
    ExpectNear(child->GetAbsPosition(), {30, 20, 10});
}

TEST_F(DagTest, PositionAndRotationMayHaveOtherParents) {
    CDmeDag* root = AddNode({10, 0, 0}, m_QuarterTurn);
    CDmeDag* other = AddNode({0, 0, 100});
    CDmeDag* child = AddNode({5, 0, 0}, {}, root);
    child->SetValue("overrideParent", other->GetHandle());
    child->SetValue("overridePos", true);
    // The position is taken below the other node, (0, 0, 100) + (5, 0, 0), while the rotation
    // still comes from the real parent.
    ExpectNear(child->GetAbsPosition(), {5, 0, 100});
    ExpectSameRotation(child->GetAbsOrientation(), m_QuarterTurn);
    // The way back has to use the same mix of parents, or the local position would not come out
    // again.
    ExpectNear(Vector(child->WorldToLocal(child->GetAbsTransform()).Position()), {5, 0, 0});

    child->SetValue("overridePos", false);
    child->SetValue("overrideRot", true);
    ExpectNear(child->GetAbsPosition(), {10, 5, 0});
    ExpectSameRotation(child->GetAbsOrientation(), {});

    // The flag wins over the override attributes, which stay set.
    child->m_bDisableOverride = true;
    ExpectSameRotation(child->GetAbsOrientation(), m_QuarterTurn);
}

// Each node asks its parent and its grandparent, who ask theirs.
TEST_F(DagTest, WaysUpThatMeetAgainAreGoneOnce) {
    std::vector<CDmeDag*> chain{AddNode({1, 0, 0}), AddNode({1, 0, 0})};
    chain[0]->m_Children.AddToTail(chain[1]->GetHandle());
    // Node k takes its rotation from node k - 1 and its position from node k - 2. Without
    // remembering visited nodes, the number of ways up would grow like the Fibonacci numbers, far
    // too many for 90 nodes.
    while (chain.size() < 90) {
        chain.push_back(AddNode({1, 0, 0}, {}, chain.back()));
        chain.back()->SetValue("overrideParent", chain[chain.size() - 3]->GetHandle());
        chain.back()->SetValue("overridePos", true);
    }
    // Node 1 is at x = 2. Node 89 reaches it in 44 steps of two nodes, each adding 1, so x = 2 +
    // 44 = 46.
    ExpectNear(chain.back()->GetAbsPosition(), {46, 0, 0});
    CUtlVector<CDmeOperator*> operators;
    chain.back()->GatherOperators(operators);
    EXPECT_TRUE(operators.empty());
}

TEST_F(DagTest, ScaleIsKeptWhereItBelongs) {
    struct Case {
        Vector scale;
        const char *set, *absent;
    };
    // Nearly equal axes are stored as one "scale" and different ones as "vscale". A scale as close
    // to 1 as 1.0005 must not create "scale"; the null in the table means that no attribute is
    // demanded.
    for (const Case& c : {Case{{2, 2, 2.00005f}, "scale", "vscale"},
                          Case{{1, 2, 3}, "vscale", "scale"},
                          Case{{1.0005f, 1.0005f, 1.0005f}, nullptr, "scale"}}) {
        auto* transform = Create<CDmeTransform>();
        const matrix3x4_t matrix = QuaternionMatrixScale(m_QuarterTurn, {1, 2, 3}, c.scale);
        transform->SetTransform(matrix);
        EXPECT_TRUE(!c.set || transform->HasAttribute(c.set));
        EXPECT_FALSE(transform->HasAttribute(c.absent));
        // The tolerance leaves room for small differences between the axes, or from 1, that were
        // dropped when the scale was stored.
        ExpectNear(transform->GetTransform().TransformVector({1, 1, 1}), matrix.TransformVector({1, 1, 1}), 0.01f);
    }
    // One scale for all must not be hidden by those of the axes.
    auto* transform = Create<CDmeTransform>();
    transform->SetValue("vscale", Vector(1, 2, 3));
    // "vscale" is left over from before. If it still counted, the result would not be 5 on each
    // axis.
    transform->SetTransform(QuaternionMatrixUniformScale({}, {}, 5));
    ExpectNear(transform->GetTransform().TransformVector({1, 1, 1}), {5, 5, 5});
}

TEST_F(DagTest, TransformsInACirclePassChangesOnOnce) {
    auto* first = Create<CDmeTransform>();
    CDmeTransform* last = first;
    // The chain is long enough to exhaust the stack if passing on a change meant one nested call
    // for each link. The two references after the loop close the circle and add the shortest one,
    // an element that refers to itself.
    for (int i = 0; i < 100000; ++i) {
        auto* next = Create<CDmeTransform>();
        next->SetValue("partner", last->GetHandle());
        last = next;
    }
    first->SetValue("partner", last->GetHandle());
    last->SetValue("itself", last->GetHandle());
    first->m_Position = Vector(1, 2, 3);
    EXPECT_EQ(first->m_Position, Vector(1, 2, 3));
}

// Listens to a transform and may answer a change with another: a position outside its limits is
// set back from within the notification. What it heard is noted before it answers, so a follower
// that missed the last change keeps an old value.
class CTestFollower : public CDmElement {
public:
    FIELDS(CTestFollower)
    FIELD(CDmMemberElement<CDmeTransform>, m_Transform, {}, .key = "transform")
    END_FIELDS
    void OnAttributeChanged(CDmAttribute*) override {
        m_flHeard = m_Transform->m_Position.Get().x;
        if (m_flHeard > m_flMost) m_Transform->m_Position = Vector(m_flMost, 0, 0);
        if (m_flHeard < m_flLeast) m_Transform->m_Position = Vector(m_flLeast, 0, 0);
    }
    float m_flHeard = 0, m_flLeast = -1000, m_flMost = 1000;
};
CLASS(CTestFollower, CDmElement, .name = "TestFollower")

TEST_F(DagTest, AllHearOfTheLastChange) {
    g_pDataModel->AddElementClass("TestFollower", CTestFollower::s_classInfo);
    auto* transform = Create<CDmeTransform>();
    std::vector<CTestFollower*> followers;
    for (int i = 0; i < 3; ++i) {
        followers.push_back(Create<CTestFollower>());
        followers.back()->m_Transform = transform;
    }
    // The first follower hears 20 before the second sets the position to 10, so the first has to
    // be told again. All three must end with 10.
    followers[1]->m_flMost = 10;
    transform->m_Position = Vector(20, 0, 0);
    for (const CTestFollower* follower : followers) EXPECT_EQ(follower->m_flHeard, 10);
    // Now one follower demands at least 15 and another at most 10, so each answer provokes the
    // next. Only an end to the repeated notifications lets the assignment return.
    followers[0]->m_flLeast = 15;
    transform->m_Position = Vector(20, 0, 0); // ends, though no position suits both
}

TEST_F(DagTest, NodesInACircleAreNoTrap) {
    CDmeDag* a = AddNode({1, 0, 0});
    CDmeDag* b = AddNode({1, 0, 0}, {}, a);
    // Each node is now the parent of the other. The world position has no true value then, so it
    // only has to be finite, and the list of ancestors stops after two nodes.
    b->m_Children.AddToTail(a->GetHandle());
    EXPECT_TRUE(std::isfinite(a->GetAbsPosition().x));
    EXPECT_EQ(a->GetAncestors().Count(), 2);
    CUtlVector<CDmeOperator*> operators;
    a->GatherOperators(operators);
    EXPECT_TRUE(operators.IsEmpty());
}

TEST_F(DagTest, WritersComeBeforeWhatReadsThem) {
    CDmeDag* node = AddNode({});
    // Makes an operator that copies one attribute to another. The operator is not attached to the
    // nodes, so gathering has to find it by what it writes.
    const auto connect = [&](CDmElement* from, const char* fromAttribute, CDmElement* to, const char* toAttribute) {
        auto* op = Create<CDmeConnectionOperator>();
        op->m_Input->m_Element = from;
        op->m_Input->m_Attribute.Set(fromAttribute);
        auto* output = Create<CDmeAttributeReference>();
        output->m_Element = to;
        output->m_Attribute.Set(toAttribute);
        op->m_Outputs.AddToTail(output->GetHandle());
        return op;
    };
    auto* source = Create<CDmElement>();
    auto* between = Create<CDmElement>();
    source->SetValue("value", Vector(1, 2, 3));
    between->SetValue("value", Vector());
    // The later step is created first, so the order of creation would give the wrong list.
    CDmeOperator* last = connect(between, "value", node->m_Transform, "position");
    CDmeOperator* first = connect(source, "value", between, "value");
    connect(source, "value", source, "other"); // concerns nobody
    CUtlVector<CDmeOperator*> operators;
    node->GatherOperators(operators);
    EXPECT_EQ(operators, (CUtlVector<CDmeOperator*>{first, last}));

    // In this order (1, 2, 3) passes through the element in between within a single run. The other
    // way round, the position would get the empty vector.
    for (CDmeOperator* op : operators) op->Operate();
    ExpectNear(node->GetAbsPosition(), {1, 2, 3});

    // Two that need each other: each comes once.
    connect(node->m_Transform, "position", source, "value");
    operators.clear();
    node->GatherOperators(operators);
    EXPECT_EQ(operators.Count(), 3);
}
