/*
 * Declares two enumerations and a small class tree, then checks what reflection makes of those
 * declarations. CTestNode and CTestGroup come with reflect functions that add what the macros
 * can't say, and the tests read the result back through GetTypeInfo. The first group of tests
 * covers names, bases and attributes, the next covers values behind CValueRef and CArrayRef, and
 * the last cover cloning and making objects by name. The expected numbers and strings depend on
 * the declarations at the top, so a change there usually means a change in several tests.
 */
#include "morv0/refcount.h"
#include "reflection/attributes.h"
#include "reflection/factory.h"
#include "schemalib/classinfo.h"

#include <gtest/gtest.h>

using namespace Reflection;

// A row gives name, value, label, help and whether it is suppressed. Count is suppressed, so
// reflection sees two constants, and 2 is left free as a value that no constant has.
#define MODES(ROW)                                                                                                     \
    ROW(Server, 0, "Server Authoritative", "The server decides.")                                                      \
    ROW(Client, 3, "Client Simulate")                                                                                  \
    ROW(Count, 4, nullptr, nullptr, true)
ENUM(Mode_t, int16_t, MODES)
ENUM_ROWS(Mode_t, MODES)

#define ENDS(ROW) ROW(End_Loop, 0, "Loop") ROW(End_Stop, 1, "Stop")
ENUM(End_t, int32_t, ENDS)
static constexpr EnumRow kPublishedEnds[] = {{0, "loop", "Begin Again"}, {1, "stop"}};
// The published rows take the place of ENDS for reflection: FillEnum reads the plain rows only
// while it has no constants. So the first constant is "loop", not "Loop".
ENUM_ROWS(End_t, ENDS, .published = kPublishedEnds)

// Publishes nothing and has another base part than Object.
struct ITagged {
    virtual ~ITagged() = default;
    FIELDS(ITagged)
    END_ROOT
    int m_nTags = 7;
};
CLASS(ITagged, void)

struct CTestNode : Object, CRefMT {
    // m_nId has no .published and gets no CField, which leaves three fields. The .max of m_flCycle
    // makes its range non-empty, and that is what turns its editor into a slider.
    FIELDS(CTestNode)
    FIELD(CUtlString, m_sName, "Unnamed", .label = "Name", .published = "sName",
          .metadata = {{"MPropertySortPriority", 100}})
    FIELD(Mode_t, m_Mode, {}, .label = "Mode", .published = "mode")
    FIELD(float, m_flCycle, 0, .max = 1, .published = "cycle")
    FIELD(int, m_nId, -1)
    END_FIELDS
    CUtlString GetTitle() const { return "<" + m_sName + ">"; }
    void SetTitle(const CUtlString& title) { m_sName = title; }
    int m_nOwner = 0; // not declared, and copied all the same
};
// Runs while the record is being filled, when the fields exist but the declared attributes don't.
// The EditEnum added here therefore keeps the declaration from adding a plain Edit to "mode".
static void ReflectNode(CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName({&CTestNode::GetTitle, &CTestNode::SetTitle}));
    type.FindField("mode")->AddAttribute(Attribute::UI::EditEnum());
}
REFLECTED_CLASS(CTestNode, Object, .label = "Node", .metadata = {{"Color", 0x0a141eff}}, .reflect = ReflectNode)

struct CTestGroup : CTestNode, ITagged {
    // Declares nodes, count and isEmpty in that order, with "count" as the published name of
    // "nodeCount". FindField and ShowFirst want the published name.
    FIELDS(CTestGroup)
    FIELD(CUtlVector<CSmartPtr<CTestNode>>, m_Nodes, {}, .published = "nodes")
    PROP(int, "nodeCount", GetNodeCount, SetNodeCount, .notStored = true, .published = "count")
    READ_ONLY_PROP(bool, "isEmpty", IsEmpty, .published = "isEmpty")
    END_FIELDS
    bool IsEmpty() const { return m_Nodes.empty(); }
    int GetNodeCount() const { return int(m_Nodes.size()); }
    void SetNodeCount(int count) { m_Nodes.resize(count); }
};
static void ReflectGroup(CTypeInfo& type) {
    // Stands against .label = "Group" below: the first attribute of a class stays, and this one is
    // added before the label is looked at.
    type.AddAttribute(Attribute::FriendlyName("Group of Nodes"));
    type.AddAttribute(Attribute::Deprecated());
    type.ShowFirst({"isEmpty", "count"});
}
// BASES replaces the single base of the declaration, so it has to name CTestNode again beside
// ITagged. Without it ITagged would be no base in the record, and casts to it would give null.
REFLECTED_CLASS(CTestGroup, CTestNode, .label = "Group", .bases = BASES(CTestGroup, CTestNode, ITagged),
                .reflect = ReflectGroup)

namespace {

// CFuture is a name without a class, for which the factory has to return null instead of an
// object.
constexpr ClassListRow kNodes[] = {
    {"CTestGroup", &classInfo_CTestGroup}, {"CFuture", nullptr}, {"CTestNode", &classInfo_CTestNode}};
constexpr ClassList kNodeList{kNodes, {}};
constexpr CTypeFactory<CTestNode> kFactory{kNodeList};

TEST(TypeInfo, NamesTypesAsEditorsDo) {
    EXPECT_EQ(GetTypeID<Object>(), TypeID("Reflection::Object"));
    EXPECT_EQ(GetTypeID<Attribute::UI::EditSlider>(), TypeID("Attribute::UI::EditSlider"));
    EXPECT_STREQ(GetTypeInfo<int>().GetName(), "int");
    EXPECT_STREQ(GetTypeInfo<Mode_t>().GetName(), "enum Mode_t");
    EXPECT_STREQ(GetTypeInfo<CUtlVector<CUtlString>>().GetName(),
                 "CUtlVector<class CUtlString,int,class CUtlMemory<class CUtlString,int> >");
    // A pointer inside a container is spelled as the smart pointer that holds it, and the word
    // "class" is repeated at each level.
    EXPECT_STREQ(GetTypeInfo<CUtlVector<CSmartPtr<CTestNode>>>().GetName(),
                 "CUtlVector<class CSmartPtr<class CTestNode,class CRefCountAccessor>,int,class CUtlMemory<class "
                 "CSmartPtr<class CTestNode,class CRefCountAccessor>,int> >");
    // 0x88 is TYPEFLAG_CLASS (0x08) with TYPEFLAG_REFLECTED_OBJECT (0x80). The vector below has
    // 0x18, TYPEFLAG_CLASS with TYPEFLAG_CONTAINER (0x10).
    EXPECT_EQ(GetTypeInfo<CTestNode>().GetFlags(), 0x88u);
    EXPECT_EQ(GetTypeInfo<CUtlVector<CUtlString>>().GetFlags(), 0x18u);
    EXPECT_EQ(TypeID(""), TypeID());
}

TEST(TypeInfo, KnowsTheBasesAndWhereTheyAre) {
    CTestGroup group;
    const CTypeInfo& type = GetTypeInfo<CTestGroup>();
    EXPECT_EQ(&group.GetTypeInfo(), &type);
    EXPECT_TRUE(group.IsA(GetTypeID<Object>()));
    EXPECT_FALSE(group.IsA(GetTypeID<CAttribute>()));
    // The ITagged part is a second base with an address of its own, so CastTo must shift the
    // pointer as static_cast does, not just confirm the type.
    EXPECT_EQ(group.CastTo(GetTypeID<ITagged>()), static_cast<ITagged*>(&group));
    EXPECT_EQ(group.CastTo(GetTypeID<CTestGroup>()), &group);
    EXPECT_EQ(group.CastTo(GetTypeID<CAttribute>()), nullptr);
    EXPECT_EQ(type.CastTo(nullptr, GetTypeID<CTestGroup>()), nullptr);
    EXPECT_STREQ(group.GetSchemaClassBinding()->m_pName, "CTestGroup");
}

TEST(TypeInfo, PublishesMembersWithTheirAttributes) {
    const CTypeInfo& type = GetTypeInfo<CTestNode>();
    ASSERT_EQ(type.GetFields().size(), 3u);
    const CField& name = *type.GetFields()[0];
    EXPECT_STREQ(name.m_pName, "sName");
    EXPECT_STREQ(name.FindAttribute<Attribute::FriendlyName>()->m_Value, "Name");
    EXPECT_EQ(name.FindAttribute<Attribute::UI::SortPriority>()->m_Value, 100);
    EXPECT_TRUE(name.HasAttribute<Attribute::UI::Edit>());
    // Asking for Edit finds the EditSlider, since an attribute of a derived class answers when
    // there is none of exactly the class asked for.
    EXPECT_EQ(&type.FindField("cycle")->FindAttribute<Attribute::UI::Edit>()->GetTypeInfo(),
              &GetTypeInfo<Attribute::UI::EditSlider>());
    std::vector<const CAttribute*> edits;
    type.FindField("mode")->CollectAttributes(edits, GetTypeID<Attribute::UI::Edit>());
    // One editor only: the EditEnum from ReflectNode, without a declared Edit next to it.
    EXPECT_EQ(edits.size(), 1u);

    const auto constants = GetTypeInfo<Mode_t>().GetConstants();
    ASSERT_EQ(constants.size(), 2u);
    // For plain rows the label becomes the constant's name, so "Server" itself doesn't show up.
    EXPECT_STREQ(constants[0]->m_pName, "Server Authoritative");
    EXPECT_STREQ(constants[0]->FindAttribute<Attribute::Description>()->m_Value, "The server decides.");
    EXPECT_EQ(*constants[1]->GetValue().Read<Mode_t>(), Mode_t::Client);
    const CConstant& loop = *GetTypeInfo<End_t>().GetConstants()[0];
    EXPECT_STREQ(loop.m_pName, "loop");
    EXPECT_STREQ(loop.FindAttribute<Attribute::FriendlyName>()->m_Value, "Begin Again");

    std::vector<std::string> order;
    for (const auto& field : GetTypeInfo<CTestGroup>().GetFields()) order.push_back(field->m_pName);
    // Only the group's own fields are listed. Those of CTestNode stay in the record of CTestNode.
    EXPECT_EQ(order, (std::vector<std::string>{"isEmpty", "count", "nodes"}));
}

TEST(TypeInfo, FindsAttributesOfTheTypeBeforeThoseOfItsBases) {
    CTestGroup group;
    // Made from a CTestNode&, yet the reference has the type CTestGroup, because To asks the
    // object what it is.
    const CValueRef value = CValueRef::To(static_cast<CTestNode&>(group));
    EXPECT_STREQ(GetFriendlyName(value), "Group of Nodes");
    // Without a FriendlyName on the type or a base, the type's own name is the answer.
    EXPECT_STREQ(GetTypeInfo<ITagged>().GetFriendlyName(), "ITagged");
    // The colour comes from the metadata of the base CTestNode: 0x0a141eff is 0x0a, 0x14, 0x1e,
    // 0xff, or 10, 20, 30, 255. GetObjectColor doesn't take it and gives back the colour passed
    // in.
    EXPECT_EQ(GetColorAttribute(value, {}), (Color{10, 20, 30, 255}));
    EXPECT_EQ(GetObjectColor(value, {1, 2, 3, 4}), (Color{1, 2, 3, 4}));
    EXPECT_STREQ(GetIconAttribute(value, "none"), "none");
    EXPECT_EQ(GetObjectIcon(value), nullptr);

    auto* name = group.GetTypeInfo().FindAttribute<Attribute::ObjectName>();
    // The attribute was added to CTestNode with that class's getter, and it still works on a
    // reference to a CTestGroup.
    EXPECT_EQ(name->m_Value.get.Get(value), "<Unnamed>");
    EXPECT_TRUE(name->m_Value.set(value, "Gate"));
    EXPECT_EQ(group.m_sName, "Gate");
    EXPECT_FALSE(name->m_Value.set(CValueRef::To(std::as_const(group)), "Wall"));
}

TEST(Values, AreReadAndWrittenThroughReferences) {
    CTestNode node, other;
    const CTypeInfo& type = node.GetTypeInfo();
    const CValueRef value = CValueRef::To(node), constant = CValueRef::To(std::as_const(node));
    CUtlString gate = "Gate";
    EXPECT_TRUE(type.FindField("sName")->Set(value, CValueRef::To(gate)));
    EXPECT_EQ(*type.FindField("sName")->Get(value).Read<CUtlString>(), "Gate");
    // Three ways to fail: a read-only owner, a value of another type, and reading a field through
    // a read-only owner, which gives an empty reference.
    EXPECT_FALSE(type.FindField("sName")->Set(constant, CValueRef::To(gate)));
    EXPECT_FALSE(type.FindField("mode")->Set(value, CValueRef::To(gate)));
    EXPECT_FALSE(type.FindField("sName")->Get(constant).IsValid());

    node.m_nOwner = 5;
    EXPECT_TRUE(type.Assign(CValueRef::To(other), value));
    // m_nOwner is no declared field. It arrives because a REFLECTED_CLASS is copied with =, not
    // field by field.
    EXPECT_EQ(other.m_nOwner, 5);
    EXPECT_FALSE(type.Assign(constant, value));
    EXPECT_FALSE(type.Assign(CValueRef(), value));
    EXPECT_EQ(CValueRef().GetTypeID(), TypeID());

    const CTypeInfo& modes = GetTypeInfo<Mode_t>();
    EXPECT_EQ(*modes.FromText("3").Read<Mode_t>(), Mode_t::Client);
    // A number has to belong to a constant to be accepted as text, and 2 belongs to none. A
    // variable can still hold 2, and then its text is "Unknown".
    EXPECT_FALSE(modes.FromText("2").IsValid());
    EXPECT_EQ(modes.FromText("3").ToText(), "3");
    const Mode_t unknown{2};
    EXPECT_EQ(CValueRef::To(unknown).ToText(), "Unknown");
    // The text must be a number. Were the label read as 0, it would silently turn into
    // Mode_t::Server.
    EXPECT_FALSE(modes.FromText("Client Simulate").IsValid()) << "not 0";
    EXPECT_EQ(*GetTypeInfo<int>().FromText("-12").Read<int>(), -12);
    EXPECT_EQ(GetTypeInfo<float>().FromText("0.5").ToText(), "0.500000");
    EXPECT_EQ(GetTypeInfo<bool>().FromText("true").ToText(), "True");
    EXPECT_FALSE(GetTypeInfo<bool>().FromText("1").IsValid());
    EXPECT_FALSE(type.FromText("x").IsValid());

    // FromText returns a reference that owns its value. The temporary copy below gets the 6 and
    // copy gets the 7, each in storage of its own, so five keeps its 5.
    const CValueRef five = GetTypeInfo<int>().FromText("5");
    *CValueRef(five).Write<int>() = 6;
    CValueRef copy;
    copy = five;
    *copy.Write<int>() = 7;
    EXPECT_EQ(*five.Read<int>(), 5) << "copies have their own value";
    EXPECT_EQ(*copy.Read<int>(), 7);
}

TEST(Values, OfArraysAreReferredToAsWhatTheyAre) {
    CTestGroup group;
    const CValueRef value = CValueRef::To(group);
    // Get refers to the vector inside group, so what nodes changes shows up in group.m_Nodes and
    // in "count".
    const CArrayRef nodes(group.GetTypeInfo().FindField("nodes")->Get(value));
    EXPECT_EQ(nodes.AddElement(), 0);
    EXPECT_FALSE(nodes.GetElement(0).IsValid()) << "null";
    CTestGroup other;
    other.m_nOwner = 3;
    // The element becomes a copy of other as a whole CTestGroup, although the vector is declared
    // to hold CTestNode.
    EXPECT_TRUE(nodes.SetElement(0, CValueRef::To(other)));
    EXPECT_EQ(nodes.GetElement(0).Read<CTestGroup>()->m_nOwner, 3);
    EXPECT_FALSE(nodes.SetElement(0, GetTypeInfo<int>().FromText("5")));
    // There is one element, so index 1 is out of range. SetElement refuses it and doesn't grow the
    // array.
    EXPECT_FALSE(nodes.SetElement(1, CValueRef::To(other)));
    group.m_Nodes.push_back(new CTestGroup);
    EXPECT_EQ(nodes.GetElement(1).GetTypeInfo(), &GetTypeInfo<CTestGroup>());
    EXPECT_EQ(*group.GetTypeInfo().FindField("count")->Get(value).Read<int>(), 2);
    const CField& isEmpty = *group.GetTypeInfo().FindField("isEmpty");
    EXPECT_EQ(isEmpty.Get(value).ToText(), "False");
    EXPECT_FALSE(isEmpty.Set(value, isEmpty.Get(value))) << "nobody sets it";
    EXPECT_TRUE(nodes.RemoveElement(0));
    // After the first removal one of the two elements is left, at index 0, so nothing is at 1.
    EXPECT_FALSE(nodes.RemoveElement(1));
    EXPECT_EQ(nodes.GetCount(), 1);
    // The group contains a vector but is none itself.
    EXPECT_FALSE(CArrayRef(value).IsValid());
}

TEST(Objects, AreCopiedWhole) {
    CTestGroup group;
    group.m_nOwner = 3;
    group.m_nTags = 4;
    // Clone returns a void* to the part that was asked for. It must be cast to exactly ITagged*; a
    // cast to CTestGroup* would be off by the offset of that base.
    auto* copy = static_cast<ITagged*>(group.Clone(GetTypeID<ITagged>()));
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->m_nTags, 4);
    EXPECT_EQ(dynamic_cast<CTestGroup*>(copy)->m_nOwner, 3);
    // Deletes the whole CTestGroup through its second base, which takes the virtual destructor of
    // ITagged.
    delete copy;
    EXPECT_EQ(group.Clone(GetTypeID<CAttribute>()), nullptr);

    const Attribute::UI::EditSlider slider({2, 5});
    std::unique_ptr<Attribute::UI::EditSlider> other(
        static_cast<Attribute::UI::EditSlider*>(slider.Clone(slider.GetTypeInfo().GetTypeID())));
    EXPECT_EQ(other->m_Value.maximum, 5);
    EXPECT_EQ(Attribute::ArrayOperator().Clone(GetTypeID<Attribute::ArrayOperator>()), nullptr);

    // Takes the target by value, so each call has a writable object of its own to assign to.
    // Cloning and assigning are separate abilities, and some attributes refuse to be assigned.
    const auto isAssigned = [](const auto& from, auto to) {
        return from.GetTypeInfo().Assign(CValueRef::To(to), CValueRef::To(from));
    };
    EXPECT_TRUE(isAssigned(slider, Attribute::UI::EditSlider()));
    EXPECT_FALSE(isAssigned(Attribute::Color(), Attribute::Color()));
    EXPECT_FALSE(isAssigned(Attribute::UI::EditTextBox(), Attribute::UI::EditTextBox()));
}

TEST(TypeFactory, MakesObjectsByTheNameOfTheirClass) {
    std::unique_ptr<CTestNode> group(kFactory.Create("CTestGroup"));
    ASSERT_TRUE(group);
    EXPECT_TRUE(dynamic_cast<CTestGroup*>(group.get()));
    EXPECT_EQ(kFactory.Create("CFuture"), nullptr);
    // Names match without regard to case unless the factory's second member is true, as in the
    // next check.
    EXPECT_TRUE(std::unique_ptr<CTestNode>(kFactory.Create("ctestgroup")));
    EXPECT_EQ((CTypeFactory<CTestNode>{kNodeList, true}).Create("ctestgroup"), nullptr);
    // CFuture has no class and is in neither list. CTestGroup, which ReflectGroup marks as
    // Deprecated, is only in the one asked for with true.
    EXPECT_EQ(kFactory.GetRegisteredTypes(true).size(), 2u);
    EXPECT_EQ(kFactory.GetRegisteredTypes(false), std::vector{&GetTypeInfo<CTestNode>()});
}

} // namespace
