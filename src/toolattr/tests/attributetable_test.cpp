/*
 * Checks the attributes made from declared classes on a lamp with a vector, an enumeration, an
 * array of bulbs and one bulb by itself. The fixture is the root of its own path and logs what it
 * is told, so a test sees both the new value and who heard of it. Attributes hold no object, so
 * each call passes a path, and one set of attributes serves several lamps. A plain test of
 * WriteMember covers the correction of values without any path. The later tests go on to
 * snapshots, elements, commands, saving and the walk through nested members.
 */
#include "mathlib/decl_types.h"
#include "schemalib/serialize.h"
#include "toolattr/attributetable.h"
#include "toolattr/walk.h"
#include "toolattr/writemember.h"

#include <gtest/gtest.h>

// Secret is declared but isn't among the choices that OfferTheNamesOfEnumerations expects.
#define GLOW_KINDS(ROW) ROW(Steady, 0) ROW(Flicker, 1, "Flickering") ROW(Secret, 5, nullptr, nullptr, true)
ENUM(GlowKind_t, int32_t, GLOW_KINDS)
ENUM_ROWS(GlowKind_t, GLOW_KINDS)

struct CLampBulb {
    // An inserted or newly resized bulb starts with these defaults, so tests expect 60 watts
    // without setting them.
    FIELDS(CLampBulb)
    FIELD(float, m_flWatts, 60, .key = "watts", .label = "Watts")
    FIELD(CUtlString, m_Maker, {}, .key = "maker", .label = "Maker")
    END_FIELDS
};
CLASS(CLampBulb, void)

struct CDimmedBulb : CLampBulb {
    FIELDS(CDimmedBulb)
    FIELD(float, m_flDimming, 0, .key = "dimming", .label = "Dimming")
    END_FIELDS
};
CLASS(CDimmedBulb, CLampBulb)

struct CTestItem {
    virtual ~CTestItem() = default;
    // m_nSerial has no label and therefore gets no attribute. Tests set it directly, as the source
    // of the level's default.
    FIELDS(CTestItem)
    FIELD(CUtlString, m_Name, {}, .key = "name", .label = "Name", .flags = TOOLATTR_NOT_COPIED | TOOLATTR_NOT_SAVED)
    FIELD(int, m_nSerial)
    END_ROOT
};
CLASS(CTestItem, void)

struct IWired {
    // Data and a virtual function make this base take up room in front of CTestItem. A lamp and
    // its CTestItem part then have different addresses, and a path with the wrong one of the two
    // would fail.
    virtual ~IWired() = default;
    int m_nWires = 0;
};

struct CTestLamp : IWired, CTestItem {
    // The count tells a change made through this function from one written straight into the
    // member.
    void SetHeight(const Vector& height) { m_vOffset = height, ++m_nSets; }
    int CountBulbs() const { return m_Bulbs.Count(); }
    bool Smash() { return m_Bulbs.clear(), true; }
    static const ToolAttrHooks kBulbHooks, kSerialHooks;

    // While the lamp is off, as it is at first, glow is hidden and level is read-only. The count
    // has no storage: it is computed from m_Bulbs. m_nSets stands outside the fields, so no
    // attribute shows it.
    FIELDS(CTestLamp)
    FIELD(Vector, m_vOffset, Vector(1, 0.5f, -2), .key = "offset", .label = "Offset", .set = SETTER(SetHeight),
          .metadata = {{"allow_linking"}, {"sort_priority", 100}})
    FIELD(bool, m_bOn, false, .key = "on", .label = "On")
    FIELD(GlowKind_t, m_Glow, {}, .key = "glow", .label = "Glow", .state = STATE(self.m_bOn ? Editable : Hidden))
    FIELD(int, m_nLevel, 3, .key = "level", .label = "Level", .min = 0, .max = 10, .accept = LIMITED(0, 10),
          .state = STATE(self.m_bOn ? Editable : ReadOnly), .hooks = &kSerialHooks)
    FIELD(CUtlVector<CLampBulb>, m_Bulbs, {}, .key = "bulbs", .label = "Bulbs", .hooks = &kBulbHooks)
    FIELD(CLampBulb, m_Spare, {}, .key = "spare", .label = "Spare")
    READ_ONLY_PROP(int, "count", CountBulbs, .label = "Number of bulbs")
    END_FIELDS
    int m_nSets = 0;
};
CLASS(CTestLamp, CTestItem)

static bool SmashLamp(void* lamp) { return static_cast<CTestLamp*>(lamp)->Smash(); }
static constexpr ToolAttrCommand kBulbCommands[] = {{"Smash", "Removes all bulbs", "smash.png", SmashLamp}};
const ToolAttrHooks CTestLamp::kBulbHooks{.commands = kBulbCommands};
// The level's default depends on the object: it is the serial number, not the declared 3. The
// pointer is cast straight to CTestLamp, so it must be the address of the whole lamp and not of
// its CTestItem part.
const ToolAttrHooks CTestLamp::kSerialHooks{.defaultValue = [](const void* lamp, void* value) {
    *static_cast<int*>(value) = static_cast<const CTestLamp*>(lamp)->m_nSerial;
    return true;
}};

namespace {

// Outside the fixture because the family's `changing` captures nothing. It keeps counting from
// test to test, so whoever checks it sets it to 0 first.
uint32_t s_nChanges = 0;
// Since the root is CTestItem, paths used with this family must point to the CTestItem part,
// whatever class the object has.
constexpr ToolAttrFamily kFamily{.root = &CTestItem::s_classInfo,
                                 .tokenSet = "lamps",
                                 .keyPrefix = "lampattr",
                                 .savesAttributes = true,
                                 .changing = [](void*, const FieldInfo&) { ++s_nChanges; }};

class ToolAttributes : public testing::Test, public IToolAttrNotifyRoot {
protected:
    void OnPreChange(const ToolAttrPath&, IBaseToolAttr* attribute) override {
        m_Log += std::string("before ") + attribute->GetName() + "; ";
    }
    void OnChanged(const ToolAttrPath&, IBaseToolAttr* attribute) override {
        m_Log += std::string("after ") + attribute->GetName() + "; ";
    }
    // Empties the log as well, so that the next check sees later changes only.
    std::string TakeLog() { return std::exchange(m_Log, ""); }

    // The name must exist, in this spelling: the result is dereferenced unchecked.
    IBaseToolAttr& Find(const char* name) const { return *FindToolAttribute(m_Attributes, name, false); }
    std::string Text(const char* name) const {
        CUtlString text;
        Find(name).AsValue()->GetValueAsString(m_Path, &text);
        return text;
    }

    CTestLamp m_Lamp;
    // The cast has to come before the conversion to void*. Without it the path would hold the
    // address of the IWired part under the name of CTestItem.
    const ToolAttrPath m_Path{this, "CTestItem", static_cast<CTestItem*>(&m_Lamp)};
    const std::span<IBaseToolAttr* const> m_Attributes = GetToolAttributes(CTestLamp::s_classInfo, kFamily);
    std::string m_Log;
};

TEST_F(ToolAttributes, DescribeMembersWithALabelBaseFirst) {
    std::string names;
    for (IBaseToolAttr* attribute : m_Attributes) names += attribute->GetName() + std::string(" ");
    EXPECT_EQ(names, "name offset on glow level bulbs spare count ");
    // An inherited member of the root class is the very same attribute in both lists, not a copy.
    EXPECT_EQ(m_Attributes[0], GetToolAttributes(CTestItem::s_classInfo, kFamily)[0]);
    // The last argument says whether case is ignored.
    EXPECT_EQ(FindToolAttribute(m_Attributes, "OFFSET", true), m_Attributes[1]);
    EXPECT_EQ(FindToolAttribute(m_Attributes, "OFFSET", false), nullptr);

    IBaseToolAttr& offset = Find("offset");
    EXPECT_EQ(offset.GetType(), TOOLATTR_VECTOR);
    EXPECT_STREQ(offset.GetLocKey(), "lampattr.CTestLamp.offset");
    EXPECT_EQ(offset.GetSortPriority(), 100);
    EXPECT_TRUE(offset.GetMetadata()->GetMemberBool("allow_linking"));
    EXPECT_STREQ(offset.GetDisplayName(m_Path), "Offset");
    EXPECT_EQ(Find("level").GetEditKind(), EDIT_RANGE);
    EXPECT_EQ(Find("level").AsValue()->GetIntRange()->maximum, 10);
}

TEST_F(ToolAttributes, ReachInheritedMembersOfStructures) {
    CDimmedBulb bulb;
    // With no root in the family, paths name the class itself, here CDimmedBulb, and inherited
    // watts must accept that too. findDefaults has no object to offer, yet the declared 60 and 0
    // are expected back.
    static constexpr ToolAttrFamily kWithDefaults{.findDefaults = [](const void*) -> void* { return nullptr; }};
    const std::span<IBaseToolAttr* const> attributes = GetToolAttributes(CDimmedBulb::s_classInfo, kWithDefaults);
    const ToolAttrPath path{this, "CDimmedBulb", &bulb};
    for (const char* name : {"watts", "dimming"})
        EXPECT_TRUE(FindToolAttribute(attributes, name, false)->AsValue()->SetValueFromString(path, "40")) << name;
    EXPECT_EQ(bulb.m_flWatts, 40);
    EXPECT_EQ(bulb.m_flDimming, 40);
    for (IBaseToolAttr* attribute : attributes) EXPECT_TRUE(attribute->RestoreSnapshot(path)) << attribute->GetName();
    EXPECT_EQ(bulb.m_flWatts, 60);
    EXPECT_EQ(bulb.m_flDimming, 0);
}

TEST_F(ToolAttributes, TellTheRootBeforeAndAfterAChange) {
    s_nChanges = 0;
    EXPECT_EQ(Text("offset"), "1 0.5 -2");
    EXPECT_TRUE(Find("offset").AsValue()->SetValueFromString(m_Path, "3 4 5"));
    EXPECT_EQ(m_Lamp.m_vOffset, Vector(3, 4, 5));
    EXPECT_EQ(m_Lamp.m_nSets, 1) << "through the class's own function, once";
    EXPECT_EQ(TakeLog(), "before offset; after offset; ");
    EXPECT_EQ(s_nChanges, 1u);

    // The text gives the value that is already there, so neither the setter nor the root is called
    // again.
    EXPECT_TRUE(Find("offset").AsValue()->SetValueFromString(m_Path, "3 4 5"));
    EXPECT_EQ(m_Lamp.m_nSets, 1);
    EXPECT_EQ(TakeLog(), "") << "it has that value";

    // An object of another class is as good as none.
    for (const ToolAttrPath& other :
         {ToolAttrPath(this, "CLampBulb", &m_Lamp), ToolAttrPath(this, "CTestItem", nullptr)}) {
        // Setting succeeds as far as the caller can tell, though there is no object to change.
        // Reading gives zeros and not the lamp's 3 4 5.
        EXPECT_TRUE(Find("offset").AsValue()->SetValueFromString(other, "1 1 1"));
        EXPECT_EQ(TakeLog(), "");
        CUtlString text;
        Find("offset").AsValue()->GetValueAsString(other, &text);
        EXPECT_EQ(text, "0 0 0");
    }
    // The class name fits the family's root, but this object is no lamp and has no `on`. Taking it
    // for one would write outside `item`.
    CTestItem item;
    Find("on").AsValue()->SetValueFromString({nullptr, "CTestItem", &item}, "1");
    EXPECT_EQ(m_Lamp.m_vOffset, Vector(3, 4, 5));
}

TEST(WrittenMembers, AreCorrectedAndLeftAloneWhenNothingChanges) {
    CTestLamp lamp;
    const FieldInfo& level =
        *std::ranges::find(CTestLamp::s_classInfo.fields, std::string_view("level"), &FieldInfo::Key);
    const struct {
        // The cases share one lamp and build on each other. The level starts at 3; 99 is cut to 10
        // and counts as a change; 12 is then cut to 10 as well, which is already there, so nobody
        // is told; -3 becomes 0.
        int wanted, expected;
        bool changes;
    } cases[] = {{3, 3, false}, {7, 7, true}, {99, 10, true}, {12, 10, false}, {-3, 0, true}};
    for (auto [wanted, expected, changes] : cases) {
        int told = 0;
        EXPECT_EQ(WriteMember(level, &lamp, &wanted, MemberChange::Plain, [&] { ++told; }), changes) << expected;
        EXPECT_EQ(lamp.m_nLevel, expected);
        EXPECT_EQ(told, int(changes)) << expected;
    }
    // The class's own fields stand here in the order of declaration, so the first is the offset
    // and not the inherited name.
    const FieldInfo& offset = CTestLamp::s_classInfo.fields[0];
    Vector height(0, 0, 4);
    // A plain change writes the member without SetHeight, which is why m_nSets stays 0.
    EXPECT_TRUE(WriteMember(offset, &lamp, &height, MemberChange::Plain, [] {}));
    EXPECT_EQ(lamp.m_nSets, 0) << "only edits change other members, too";
}

TEST_F(ToolAttributes, FollowTheStateOfTheObject) {
    EXPECT_TRUE(Find("glow").IsHidden(m_Path));
    EXPECT_FALSE(Find("level").IsWritable(m_Path));
    Find("on").AsValue()->SetValueFromString(m_Path, "1");
    EXPECT_FALSE(Find("glow").IsHidden(m_Path));
    EXPECT_TRUE(Find("level").IsWritable(m_Path));
    EXPECT_FALSE(Find("count").IsWritable(m_Path));
    // Writing to a read-only member is ignored: the text is still the number of bulbs, 0.
    Find("count").AsValue()->SetValueFromString(m_Path, "5");
    EXPECT_EQ(Text("count"), "0");
}

TEST_F(ToolAttributes, OfferTheNamesOfEnumerations) {
    CUtlVector<ToolAttrStringChoice_t> choices;
    // Choices are appended, so the caller's entry stays first and Flicker, the second name, lands
    // at index 2.
    choices.push_back({"own", "The caller's own", "", 0});
    EXPECT_TRUE(Find("glow").AsValue()->GetStringChoices(nullptr, m_Path, choices));
    ASSERT_EQ(choices.size(), 3u);
    EXPECT_EQ(choices[0].value, "own");
    EXPECT_EQ(choices[2].value, "Flicker");
    EXPECT_EQ(choices[2].text, "Flickering");
    Find("glow").AsValue()->SetValueFromString(m_Path, "FLICKER");
    EXPECT_EQ(m_Lamp.m_Glow, GlowKind_t::Flicker);
    EXPECT_EQ(Text("glow"), "Flicker");
    // An unknown name doesn't keep the old Flicker: the value falls back to Steady, which is 0.
    Find("glow").AsValue()->SetValueFromString(m_Path, "sparkle");
    EXPECT_EQ(m_Lamp.m_Glow, GlowKind_t::Steady);
    EXPECT_FALSE(Find("on").AsValue()->GetStringChoices(nullptr, m_Path, choices));
}

TEST_F(ToolAttributes, CompareWithTheirSnapshot) {
    bool valid = false;
    CTestLamp fresh;
    const ToolAttrPath path(nullptr, "CTestItem", static_cast<CTestItem*>(&fresh));
    // The snapshot is taken from one lamp and compared with another, since it belongs to the
    // attribute and not to an object.
    for (IBaseToolAttr* attribute : m_Attributes) EXPECT_TRUE(attribute->CaptureSnapshot(path));
    EXPECT_TRUE(Find("offset").MatchesSnapshot(m_Path, &valid));
    EXPECT_TRUE(valid);
    // A difference this small must still count, so the comparison can't use a generous tolerance.
    m_Lamp.m_vOffset.z = -2.0001f;
    EXPECT_FALSE(Find("offset").MatchesSnapshot(m_Path, nullptr));
    EXPECT_TRUE(Find("offset").RestoreSnapshot(m_Path));
    EXPECT_EQ(m_Lamp.m_vOffset.z, -2);

    // The level's default is the lamp's serial number.
    m_Lamp.m_nSerial = 8;
    // The level is still 3 and equals the captured value, but the hook's 8 takes precedence over
    // the snapshot.
    EXPECT_FALSE(Find("level").MatchesSnapshot(m_Path, nullptr));
    Find("level").RestoreSnapshot(m_Path);
    EXPECT_EQ(m_Lamp.m_nLevel, 8);

    fresh.m_Name = "fresh";
    fresh.m_bOn = true;
    // Copying reports success even for the name, whose flag TOOLATTR_NOT_COPIED leaves the
    // target's text empty.
    for (IBaseToolAttr* attribute : m_Attributes) EXPECT_TRUE(attribute->CopyValue(path, m_Path));
    EXPECT_EQ(m_Lamp.m_Name, "");
    EXPECT_TRUE(m_Lamp.m_bOn);
}

TEST_F(ToolAttributes, ReachElementsAndTheirMembers) {
    IToolAttr_Array& bulbs = *Find("bulbs").AsArray();
    EXPECT_EQ(Find("bulbs").GetType(), TOOLATTR_ARRAY);
    // Asked for while the array is still empty. Attributes belong to an index and not to an
    // element, so this pointer must stay the same after the insertion.
    IBaseToolAttr* fourth = bulbs.GetElement(m_Path, 3);
    IBaseToolAttr* first = bulbs.InsertElement(m_Path, 0);
    EXPECT_EQ(bulbs.GetElement(m_Path, 0), first);
    EXPECT_EQ(bulbs.GetElement(m_Path, 3), fourth);
    EXPECT_EQ(bulbs.GetCount(m_Path), 1);
    EXPECT_EQ(m_Lamp.m_Bulbs[0].m_flWatts, 60);
    TakeLog();

    ToolAttrPath memberPath;
    // The member path points to the bulb itself but keeps the root, which is why the log below
    // names watts and not bulbs.
    first->AsTable()->GetMemberPath(m_Path, &memberPath);
    EXPECT_STREQ(memberPath.m_pClassName, "CLampBulb");
    CUtlVector<IBaseToolAttr*> members;
    first->AsTable()->GetAttributes(memberPath, members);
    ASSERT_EQ(members.size(), 2u);
    members[0]->AsValue()->SetValueFromString(memberPath, "25");
    EXPECT_EQ(m_Lamp.m_Bulbs[0].m_flWatts, 25);
    EXPECT_EQ(TakeLog(), "before watts; after watts; ");

    CTestLamp other;
    other.m_Bulbs.resize(1);
    // The paths are those of whole lamps; the element's attribute finds its own bulb at index 0 in
    // each. Elements have an empty name, hence the gaps in the log.
    first->CopyValue({nullptr, "CTestItem", static_cast<CTestItem*>(&other)}, m_Path);
    EXPECT_EQ(m_Lamp.m_Bulbs[0].m_flWatts, 60);
    EXPECT_EQ(TakeLog(), "before ; after ; ");
    first->CopyValue(m_Path, m_Path);
    EXPECT_EQ(TakeLog(), "");
    // With one bulb, index 5 is past the end and removes nothing. The 9 in the next call is cut to
    // what is there.
    bulbs.RemoveElements(m_Path, 5, 1);
    bulbs.RemoveElements(m_Path, 0, 9);
    EXPECT_TRUE(m_Lamp.m_Bulbs.empty());
}

TEST_F(ToolAttributes, RunCommands) {
    CUtlVector<ToolAttrCommandInfo_t> commands;
    Find("bulbs").GetCustomCommands(commands);
    ASSERT_EQ(commands.size(), 1u);
    m_Lamp.m_Bulbs.resize(2);
    // Each of these must be refused: no number, a number past the single command, a negative one,
    // and the label. Only the id that GetCustomCommands handed out runs the command.
    for (const char* id : {"_CustomCommand", "_CustomCommand1", "_CustomCommand-1", "Smash"})
        EXPECT_FALSE(Find("bulbs").RunCustomCommand(m_Path, id)) << id;
    EXPECT_EQ(m_Lamp.m_Bulbs.size(), 2u);
    EXPECT_TRUE(Find("bulbs").RunCustomCommand(m_Path, commands[0].id.c_str()));
    EXPECT_TRUE(m_Lamp.m_Bulbs.empty());
}

TEST_F(ToolAttributes, SaveAndLoadThemselves) {
    m_Lamp.m_Glow = GlowKind_t::Flicker;
    m_Lamp.m_Bulbs.resize(1);
    KeyValues3 table(KV3BasicType::Table);
    CKV3TransferSaveContext save;
    save.PushObject(&table);
    for (IBaseToolAttr* attribute : m_Attributes)
        if (attribute->AsSaveLoad()->IsSaveEnabled()) attribute->AsSaveLoad()->Save(m_Path, save);
    EXPECT_EQ(table.FindMember("name"), nullptr);
    EXPECT_STREQ(table.GetMemberString("glow"), "Flicker");

    CTestLamp loaded;
    loaded.m_bOn = true;
    const ToolAttrPath path(nullptr, "CTestItem", static_cast<CTestItem*>(&loaded));
    // Loading has to turn `on` off again, although `loaded` has it on, because the table no longer
    // says anything about it.
    table.RemoveMember("on");
    CKV3TransferLoadContext load;
    load.PushObject(&table);
    for (IBaseToolAttr* attribute : m_Attributes) attribute->AsSaveLoad()->Load(path, load);
    EXPECT_EQ(loaded.m_Glow, GlowKind_t::Flicker);
    EXPECT_EQ(loaded.m_Bulbs.size(), 1u);
    EXPECT_FALSE(loaded.m_bOn) << "a missing member gives the default";

    // The context still writes to the same table. The first save succeeds since `on` was removed
    // above; the second finds it there and reports an error.
    Find("on").AsSaveLoad()->Save(m_Path, save);
    EXPECT_TRUE(save.m_bSuccess);
    Find("on").AsSaveLoad()->Save(m_Path, save);
    EXPECT_NE(save.m_ErrorText.find("Double-save to Member 'on'"), std::string::npos);
}

TEST_F(ToolAttributes, AreWalkedDepthFirst) {
    m_Lamp.m_Bulbs.resize(2);
    CToolAttrTable table(kFamily);
    // The iterator is taken by value, so `floats` keeps its filter and isn't moved by the walk.
    auto walk = [&](CToolAttrIterator it) {
        std::string names;
        for (it.Start(table, m_Path); it.IsValid(); it.Advance())
            names += it.GetCurrent()->GetName() + std::string(" ");
        return names;
    };
    // Structures are replaced by their members: two bulbs and the spare give watts and maker three
    // times, and neither bulbs nor spare appears by name.
    EXPECT_EQ(walk(CToolAttrIterator()), "name offset on glow level watts maker watts maker watts maker count ");
    // This mode doesn't go into structures, and leaves out bulbs and spare altogether.
    EXPECT_EQ(walk(CToolAttrIterator(CToolAttrIterator::Mode::MembersOnly)), "name offset on glow level count ");
    CToolAttrIterator floats;
    floats.SetFilter(TOOLATTR_FLOAT, CToolAttrIterator::ANY);
    EXPECT_EQ(walk(floats), "watts watts watts ");
    // Starting again puts the iterator on the first match, the watts of bulb 0, so only that bulb
    // is set to 40.
    floats.Start(table, m_Path);
    floats.SetValueFromText("40");
    EXPECT_EQ(m_Lamp.m_Bulbs[0].m_flWatts, 40);

    // Capturing can't make the level a default, as its hook asks for the serial number. The two
    // must be equal for the table to match.
    m_Lamp.m_nSerial = m_Lamp.m_nLevel;
    EXPECT_TRUE(CaptureTableMemberDefaults(m_Path, table));
    EXPECT_TRUE(AreTableMembersDefault(m_Path, table));
    // A change inside a nested structure must be noticed and reset too.
    m_Lamp.m_Spare.m_flWatts = 1;
    EXPECT_FALSE(AreTableMembersDefault(m_Path, table));
    EXPECT_TRUE(ResetTableMembersToDefault(m_Path, table));
    EXPECT_TRUE(AreTableMembersDefault(m_Path, table));
}

} // namespace
