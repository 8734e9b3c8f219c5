/*
 * Tests how the framework resolves changes, tells listeners of them and runs operators. Changes
 * pile up until ResolveChanges() or Operate() is called; then the classes here write down what
 * they heard or did, and the tests compare that text or count. What changes while others are being
 * resolved waits for the next call.
 */
#include "testelements.h"

// Adds its inputs up.
class CTestAdder : public CDmElement, public IDmeOperator {
public:
    FIELDS(CTestAdder)
    END_FIELDS
    bool IsDirty() override { return m_bDirty; }
    void ClearDirty() override { m_bDirty = false; }
    void Operate() override {
        *m_pLog += GetName();
        // The 1 makes the result count the operators passed on the way: with z at 0, a gives 1, b
        // gives 1 + 1 + 0 = 2 and c gives 1 + 2 = 3.
        int sum = 1;
        for (const CDmAttribute* input : m_Inputs) sum += input->GetValue<int32_t>();
        m_pOutput->SetValue(sum);
    }
    void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override { attributes = m_Inputs; }
    void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) override { attributes.push_back(m_pOutput); }
    void SetSortKey(int) override {}

    bool m_bDirty = false;
    std::vector<CDmAttribute*> m_Inputs;
    CDmAttribute* m_pOutput = nullptr;
    std::string* m_pLog = nullptr;
};
CLASS(CTestAdder, CDmElement, .name = "TestAdder")

TEST_F(DataModelTest, OperatorsRunAfterThoseWhoseResultsTheyRead) {
    const CDisableUndo disableUndo;
    g_pDataModel->AddElementClass("TestAdder", CTestAdder::s_classInfo);
    const auto add = [&](const char* name) { return m_pRoot->CreateAttribute(name, DmAttributeType_t::Int); };
    CDmAttribute *x = add("x"), *y = add("y"), *z = add("z"), *result = add("result");
    std::string log;
    const auto make = [&](const char* name, std::vector<CDmAttribute*> inputs, CDmAttribute* output) {
        auto* adder = Create<CTestAdder>(name);
        adder->m_Inputs = std::move(inputs);
        adder->m_pOutput = output;
        adder->m_pLog = &log;
        return adder;
    };
    CTestAdder *a = make("a", {}, x), *b = make("b", {x, z}, y), *c = make("c", {y}, result);
    // Listed backwards, so that "abc" can only come from the attributes: b reads the x of a, and c
    // reads the y of b.
    g_pDmElementFramework->SetOperators(std::vector<IDmeOperator*>{c, b, a});

    const auto run = [&] {
        log.clear();
        g_pDmElementFramework->Operate();
        const std::string ran = log;
        z->SetValue(7); // refused: this is the output phase
        g_pDmElementFramework->BeginEdit();
        return ran;
    };
    EXPECT_EQ(run(), "") << "nothing changed";
    a->m_bDirty = true;
    EXPECT_EQ(run(), "abc");
    EXPECT_EQ(result->GetValue<int32_t>(), 3);
    EXPECT_EQ(run(), "");
    x->SetValue(5);
    EXPECT_EQ(run(), "") << "x is a result, and its operator has no reason to run";
    // No operator writes z, so its change is a reason to run: for b, which reads it, and then for
    // c, which reads the y of b.
    z->SetValue(4);
    EXPECT_EQ(run(), "bc");
    // The framework's list still has b, and also a, whose output x goes as well. Of the three just
    // c can run, and only since it is marked dirty below.
    g_pDataModel->DestroyElement(b->GetHandle());
    m_pRoot->RemoveAttribute("x");
    z->SetValue(5);
    c->m_bDirty = true;
    EXPECT_EQ(run(), "c") << "what is gone is left out";

    x = add("x");
    CTestAdder *one = make("1", {x}, y), *two = make("2", {y}, x);
    g_pDmElementFramework->SetOperators(std::vector<IDmeOperator*>{one, two});
    one->m_bDirty = true;
    EXPECT_EQ(run(), "12") << "a circle is reported, and each runs once";
    // The log ends with this function and the elements with the fixture, so the framework must let
    // go of these operators here.
    g_pDmElementFramework->SetOperators({});
}

TEST_F(DataModelTest, ElementsThatBecomeDirtyWhileOthersAreResolvedComeNext) {
    const CDisableUndo disableUndo;
    CTestNode* other = Create();
    ResolveChanges();
    other->TakeHeard();
    // The root's Resolve() marks other dirty in the middle of a pass. As that waits for the next
    // one, elements that mark each other can't keep a single call going for ever.
    m_pRoot->m_pResolvesToo = other;
    m_pRoot->m_flSize = 3;
    ResolveChanges();
    EXPECT_EQ(other->TakeHeard(), "");
    ResolveChanges();
    EXPECT_EQ(other->TakeHeard(), "resolve ");
}

TEST_F(DataModelTest, ListenersMayChangeElementsAndEndOthers) {
    struct Listener : IDmElementListener {
        void OnElementChanged(CDmElement* element, uint32_t) override {
            ++calls;
            if (other) element->RemoveListener(std::exchange(other, nullptr));
            if (next) std::exchange(next, nullptr)->m_flSize = 7;
        }
        int calls = 0;
        IDmElementListener* other = nullptr;
        CTestNode* next = nullptr;
    } first, second, third;
    const CDisableUndo disableUndo;
    CTestNode* node = Create();
    ResolveChanges();
    node->AddListener(&first, DMEVENT_VALUE);
    m_pRoot->AddListener(&second, DMEVENT_VALUE);
    m_pRoot->AddListener(&third, DMEVENT_VALUE);
    // second was added before third and hears first, so it removes a listener whose turn is still
    // to come.
    second.other = &third;
    second.next = node;
    node->m_flSize = 3;
    m_pRoot->m_flSize = 3;
    ResolveChanges();
    EXPECT_EQ(first.calls, 1);
    EXPECT_EQ(third.calls, 0) << "it may be gone";
    ResolveChanges();
    EXPECT_EQ(first.calls, 2) << "it knew only of the first change";
    EXPECT_EQ(second.calls, 1);
    // Both end before the fixture's destructor, which resolves changes again.
    node->RemoveListener(&first);
    m_pRoot->RemoveListener(&second);
}

TEST_F(DataModelTest, ReferrersHearOfChangesOfStructureOnly) {
    struct Listener : IDmElementListener {
        void OnElementChanged(CDmElement* element, uint32_t kinds) override {
            heard += element->GetName() + std::to_string(kinds) + " ";
        }
        void OnAttributeChanged(CDmElement*, CDmAttribute* attribute) override { heard += attribute->GetName(); }
        std::string heard;
    } listener;
    const CDisableUndo disableUndo;
    CTestNode* child = Create("child");
    m_pRoot->m_Children.AddToTail(child->GetHandle());
    child->m_Children.AddToTail(m_pRoot->GetHandle()); // a circle
    ResolveChanges();
    m_pRoot->AddListener(&listener, DMEVENT_STRUCTURE);
    child->AddListener(&listener, DMEVENT_VALUE);
    child->AddListener(&listener, DMEVENT_ATTRIBUTE_CHANGED, child->GetAttribute("size"));

    child->m_flSize = 3;
    child->m_flSize = 4;
    ResolveChanges();
    // The digits are the kinds added up, 2 for a value and 1 for structure. Two changes of size
    // make one notice, and the root hears nothing, as no reference changed.
    EXPECT_EQ(listener.heard, "child2 size");
    listener.heard.clear();
    // Counts as both, 1 + 2 = 3, for the child; the root, as its referrer, hears of the structure
    // alone.
    child->m_Part = DmElementHandle_t();
    ResolveChanges();
    EXPECT_EQ(listener.heard, "child3 root1 ");

    listener.heard.clear();
    CTestNode* another = Create("new"); // has changed already when somebody begins to listen
    another->AddListener(&listener, DMEVENT_VALUE);
    another->m_flSize = 3;
    ResolveChanges();
    EXPECT_EQ(listener.heard, "new3 ");
}

TEST_F(DataModelTest, NobodyHearsOfAnAttributeThatIsGone) {
    struct Listener : IDmElementListener {
        void OnAttributeChanged(CDmElement*, CDmAttribute* attribute) override { heard += attribute->GetName(); }
        std::string heard;
    } listener;
    const CDisableUndo disableUndo;
    m_pRoot->SetValue("number", 1);
    m_pRoot->AddListener(&listener, DMEVENT_ATTRIBUTE_CHANGED, m_pRoot->GetAttribute("number"));
    m_pRoot->SetValue("number", 2);
    // A notice for "number" is waiting. It has to go with the attribute, or the next one, at the
    // same address, would be taken for it.
    m_pRoot->RemoveAttribute("number");
    m_pRoot->SetValue("another", 3); // in the same memory
    ResolveChanges();
    EXPECT_EQ(listener.heard, "");
    m_pRoot->RemoveListener(&listener);
}
