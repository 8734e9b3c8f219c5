/*
 * Checks the attributes through which an editor reads and changes KV3 data that FGD classes
 * describe. The fixture is at once the resolver that supplies class and root table and the root
 * that is told of changes, so m_Path points to it twice. A test declares keys on m_Cart, gets an
 * attribute from the cache, changes values through it and compares the printed m_Root. Attributes
 * hold no values: they find them by the path at each call, so they outlive the data that they
 * stand for.
 */
#include "fgdlib/kv3attribute.h"

#include "fgdlib/attributehost.h"
#include "morv0/kv3text.h"
#include "toolattr/walk.h"

#include <gtest/gtest.h>

namespace {

// Turns each run of whitespace into one space, so that the expected texts fit on a line and don't
// depend on how the writer indents.
std::string Print(const KeyValues3& value) {
    std::string text;
    CUtlString error;
    EXPECT_TRUE(SaveKV3Text_NoHeader(value, &error, &text)) << error;
    std::string line;
    for (char c : text)
        if (!IsWhitespaceChar(c))
            line += c;
        else if (!line.empty() && line.back() != ' ')
            line += ' ';
    return TrimText(line);
}

struct KV3Attributes : testing::Test, IKV3FGDTargetResolver, IToolAttrNotifyRoot {
    KV3Attributes() {
        // Declare returns the variable itself, so a default can still be set after the key has
        // joined its class.
        Declare(m_Wheel, "radius", "float").m_DefaultText = "0.5";
        Declare(m_Wheel, "name", "string");
        // Names the member whose value serves as the name of an element; ArraysOfStructures relies
        // on it.
        m_Wheel.m_Metadata.SetMemberString("element_name_key", "name");
    }
    // Marks the default as present even while its text is empty. Declaring a name again replaces
    // the key in the class, which the tests with tables of cases use for "k".
    CFGDVariable& Declare(CFGDClass& fgdClass, const char* name, const char* type) {
        CFGDVariable& field = m_Data.CreateVariable();
        field.m_Name = name;
        field.m_LongName = "The " + std::string(name);
        EXPECT_TRUE(field.m_Type.Parse(type));
        field.m_bHasDefaultText = true;
        fgdClass.AddVariable(field);
        return field;
    }
    // The key must have been declared on m_Cart, as the result of FindVariable is dereferenced
    // unchecked.
    CKV3FGDToolAttr& Get(const char* name) { return *m_Cache.GetDeclared(m_Cart, *m_Cart.FindVariable(name), *this); }
    std::string Text(IBaseToolAttr* attribute) {
        CUtlString text;
        attribute->AsValue()->GetValueAsString(m_Path, &text);
        return text;
    }

    const CFGDGameData* GetGameData() override { return &m_Data; }
    const CFGDClass* GetClass(const ToolAttrPath&) override { return &m_Cart; }
    KeyValues3* FindOrCreateRootTable(const ToolAttrPath&) override { return &m_Root; }
    // Nothing is ever written to m_Inherited, so a missing value falls back to the default of its
    // declaration.
    const KeyValues3* FindRootTable(const ToolAttrPath&, KV3RootQuery* query) override {
        if (query) query->declaringClass = &m_Cart;
        return query && query->inherited ? &m_Inherited : &m_Root;
    }
    // The log shows order as well as names: "<speed>speed" is one notice before the change and one
    // after it.
    void OnPreChange(const ToolAttrPath&, IBaseToolAttr* a) override { m_Log += std::string("<") + a->GetName(); }
    void OnChanged(const ToolAttrPath&, IBaseToolAttr* a) override { m_Log += std::string(">") + a->GetName(); }

    CFGDGameData m_Data;
    // Both classes are created in m_Data, which therefore has to be declared before them.
    CFGDClass &m_Wheel = m_Data.CreateClass("Wheel"), &m_Cart = m_Data.CreateClass("prop_cart");
    KeyValues3 m_Root, m_Inherited;
    KV3AttributeCache m_Cache;
    std::string m_Log;
    const ToolAttrPath m_Path{this, "CMapNode", this};
};

TEST_F(KV3Attributes, MissingMembersReadAsTheirDefault) {
    Declare(m_Cart, "speed", "float").m_DefaultText = "2.5";
    CKV3FGDToolAttr& speed = Get("speed");
    EXPECT_EQ(Text(&speed), "2.5");
    EXPECT_TRUE(speed.MatchesSnapshot(m_Path, nullptr));
    // The state is 2 while the default stands in and 1 once a value is stored. ArraysOfStructures
    // shows 0, for a member whose element is gone.
    EXPECT_EQ(speed.GetValueState(m_Path), 2);
    speed.SetValueFromString(m_Path, "4");
    EXPECT_EQ(Print(m_Root), "{ speed = 4.0 }");
    EXPECT_EQ(m_Log, "<speed>speed");
    EXPECT_EQ(speed.GetValueState(m_Path), 1);
    EXPECT_FALSE(speed.MatchesSnapshot(m_Path, nullptr));
    EXPECT_TRUE(speed.RemoveValue(m_Path));
    // The second removal finds nothing and says so. The root table itself stays, empty.
    EXPECT_FALSE(speed.RemoveValue(m_Path));
    EXPECT_EQ(Print(m_Root), "{ }");
}

// Text with too few parts is filled up: the vector "1 2" gets a 0 and a colour without alpha gets
// 255. For "kv3" the text decides, so numbers become an array and anything else a string.
TEST_F(KV3Attributes, TheTypeSaysHowAValueIsStoredAndShown) {
    const struct {
        const char *type, *text, *stored, *shown;
        ToolAttrType_t valueType;
        int editKind;
    } cases[] = {
        {"boolean", "1", "{ k = true }", "true", TOOLATTR_BOOL, EDIT_PLAIN},
        {"int", "12", "{ k = 12 }", "12", TOOLATTR_INT, EDIT_PLAIN},
        {"vector", "1 2", "{ k = [ 1.0, 2.0, 0.0 ] }", "1 2 0", TOOLATTR_VECTOR, EDIT_PLAIN},
        {"color255alpha", "10 20 30", "{ k = [ 10, 20, 30, 255 ] }", "10 20 30 255", TOOLATTR_COLOR_ALPHA, EDIT_PLAIN},
        {"resource:kmdl", "a.kmdl", "{ k = resource:\"a.kmdl\" }", "a.kmdl", TOOLATTR_STRING, EDIT_RESOURCE},
        {"sound", "Bell", "{ k = soundevent:\"Bell\" }", "Bell", TOOLATTR_STRING, EDIT_SOUND},
        {"kv3:Curve", "1 0.5 3", "{ k = [ 1.0, 0.5, 3.0 ] }", "1 0.5 3", TOOLATTR_KV3, EDIT_PLAIN},
        {"kv3:Curve", "flat", "{ k = \"flat\" }", "flat", TOOLATTR_KV3, EDIT_PLAIN},
        {"model_bone", "hip", "{ k = \"hip\" }", "hip", TOOLATTR_STRING, 12},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        // All rows use the key "k", so each starts with its own cache and an empty root. Otherwise
        // the attribute or value of the row before could show through.
        KV3AttributeCache cache;
        m_Root.SetToNull();
        CKV3FGDToolAttr& attribute = *cache.GetDeclared(m_Cart, Declare(m_Cart, "k", c.type), *this);
        attribute.SetValueFromString(m_Path, c.text);
        EXPECT_EQ(Print(m_Root), c.stored);
        EXPECT_EQ(Text(&attribute), c.shown);
        EXPECT_EQ(attribute.GetType(), c.valueType);
        EXPECT_EQ(attribute.GetEditKind(), c.editKind);
    }
    // Three channels are an opaque colour.
    CUtlString text;
    const int32_t channels[] = {10, 20, 30};
    KeyValues3 color;
    color.SetInt32Array(channels);
    FGDValueToText(color, FGD_COLOR255ALPHA, &text);
    EXPECT_EQ(text, "10 20 30 255");
}

// 0.123456789 is shown as 0.123457. Entering just that counts as no change and keeps the stored
// digits, while 0.12345678 differs from what is shown and is stored. A vector is compared part by
// part, so only its middle changes. The text "seven" is replaced even by 0, as it isn't a number.
TEST_F(KV3Attributes, NumbersKeepTheDigitsThatArentShown) {
    const struct {
        const char *type, *stored, *entered, *result;
    } rows[] = {
        {"float", "0.123456789", "0.123457", "0.123456789"},
        {"float", "0.123456789", "0.12345678", "0.12345678"},
        {"vector", "[ 0.123456789, 2.0, 0.123456789 ]", "0.123457 3 0.123457", "[ 0.123456789, 3.0, 0.123456789 ]"},
        {"int", "\"seven\"", "0", "0"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.entered);
        KV3AttributeCache cache;
        CUtlString error;
        // Writes the value past the attribute, as setting it there would already apply the rule
        // under test.
        EXPECT_TRUE(LoadKV3Text_NoHeader(m_Root.FindOrCreateMember("k"), &error, row.stored)) << error;
        cache.GetDeclared(m_Cart, Declare(m_Cart, "k", row.type), *this)->SetValueFromString(m_Path, row.entered);
        EXPECT_EQ(Print(*m_Root.FindMember("k")), row.result);
    }
}

TEST_F(KV3Attributes, ArraysOfStructures) {
    Declare(m_Cart, "wheels", "array:struct:Wheel");
    IToolAttr_Array& wheels = *Get("wheels").AsArray();
    // An attribute stands for a place in the array and not for an element, so it can be had before
    // the element exists and is the same one afterwards.
    IBaseToolAttr* fourth = wheels.GetElement(m_Path, 3);
    IBaseToolAttr* first = wheels.InsertElement(m_Path, 0);
    EXPECT_EQ(wheels.GetElement(m_Path, 3), fourth);
    // The new element is an empty table. Its members are read from their defaults and not written
    // out.
    EXPECT_EQ(Print(m_Root), "{ wheels = [ { }, ] }");

    // Put straight into the data, so that the element has a member that m_Wheel doesn't declare.
    // It comes after the declared two and takes its type from the value.
    m_Root.FindMember("wheels")->GetArrayElement(0)->SetMemberInt("spokes", 8);
    CUtlVector<IBaseToolAttr*> members, again;
    first->AsTable()->GetAttributes(m_Path, members);
    first->AsTable()->GetAttributes(m_Path, again);
    EXPECT_EQ(members, again);
    ASSERT_EQ(members.size(), 3u);
    EXPECT_EQ(Text(members[0]), "0.5");
    EXPECT_EQ(members[2]->GetType(), TOOLATTR_INT) << "nothing declares it";
    m_Log.clear();
    members[1]->AsValue()->SetValueFromString(m_Path, "front");
    // A change deep inside is announced once, under the name of the key on the object and not of
    // the member.
    EXPECT_EQ(m_Log, "<wheels>wheels");
    CUtlString name;
    EXPECT_TRUE(first->AsTable()->GetElementName(m_Path, &name));
    EXPECT_EQ(name, "front");
    EXPECT_FALSE(first->MatchesSnapshot(m_Path, nullptr));

    wheels.SwapElements(m_Path, 0, 1);
    // Asks for five elements where there is one; the removal takes what it finds.
    wheels.RemoveElements(m_Path, 0, 5);
    EXPECT_EQ(wheels.GetCount(m_Path), 0);
    // These attributes are still valid objects although their element is gone. Writing through one
    // must not bring the element back.
    EXPECT_EQ(members[1]->GetValueState(m_Path), 0);
    members[1]->AsValue()->SetValueFromString(m_Path, "lost"); // the element is gone
    EXPECT_EQ(Print(m_Root), "{ wheels = [ ] }");
}

// Keys of an "intmap" are brought to one form first: "007" becomes "7", so "7" is then taken, and
// "09" becomes "9". A new entry starts with the default of the key, here 1.5, and renaming keeps
// the value.
TEST_F(KV3Attributes, MapsHaveKeysThatComeAndGo) {
    Declare(m_Cart, "prices", "intmap:float").m_DefaultText = "1.5";
    IToolAttr_Map& prices = *Get("prices").AsMap();
    EXPECT_TRUE(prices.AddKey(m_Path, "007"));
    EXPECT_FALSE(prices.AddKey(m_Path, "7"));
    EXPECT_EQ(Print(m_Root), "{ prices = { \"7\" = 1.5 } }");
    EXPECT_EQ(prices.GetElement(m_Path, "8", false), nullptr);
    prices.GetElement(m_Path, "7", false)->AsValue()->SetValueFromString(m_Path, "3");
    EXPECT_TRUE(prices.RenameKey(m_Path, "7", "09"));
    EXPECT_EQ(Print(m_Root), "{ prices = { \"9\" = 3.0 } }");
    EXPECT_TRUE(prices.RemoveKey(m_Path, "9"));
    EXPECT_FALSE(prices.RemoveKey(m_Path, "9"));
    EXPECT_TRUE(AreMapEntriesDefault(m_Path, prices));
}

TEST_F(KV3Attributes, AChangedPartOfADefaultLeavesTheOthersAlone) {
    CFGDVariable& stops = Declare(m_Cart, "stops", "array:integer");
    // Switched off so that the default comes from m_KV3Default, the form that can hold an array.
    stops.m_bHasDefaultText = false;
    stops.m_KV3Default.SetInt32Array(std::array<int32_t, 3>{3, 4, 5});
    IToolAttr_Array& array = *Get("stops").AsArray();
    EXPECT_EQ(Text(array.GetElement(m_Path, 1)), "4");
    // The object has no list yet. The whole default is copied into it before the one element
    // changes, or 3 and 5 would be lost.
    array.GetElement(m_Path, 1)->AsValue()->SetValueFromString(m_Path, "9");
    EXPECT_EQ(Print(m_Root), "{ stops = [ 3, 9, 5 ] }");
    m_Root.SetToNull();
    // Removal starts from the default in the same way: of 3, 4 and 5 the first goes and the other
    // two are written.
    array.RemoveElements(m_Path, 0, 1);
    EXPECT_EQ(Print(m_Root), "{ stops = [ 4, 5 ] }");
    EXPECT_STREQ(array.GetElement(m_Path, 0)->GetDisplayName(m_Path), "The stops");
}

// With no declaration, the stored elements decide what new text becomes: "7" turns into a number,
// a string or a resource.
TEST_F(KV3Attributes, ElementsThatNothingDeclaresAreWhatTheyAre) {
    const struct {
        const char *stored, *first, *changed, *withNew;
    } rows[] = {{"[ 1, 2 ]", "1", "[ 7, 2 ]", "[ 8, 7, 2 ]"},
                {"[ \"red\", \"green\" ]", "red", "[ \"7\", \"green\", ]", "[ \"8\", \"7\", \"green\", ]"},
                {"[ resource:\"a\" ]", "a", "[ resource:\"7\", ]", "[ resource:\"8\", resource:\"7\", ]"}};
    for (const auto& row : rows) { // another object has other ones
        CUtlString error;
        EXPECT_TRUE(LoadKV3Text_NoHeader(m_Root.FindOrCreateMember("list"), &error, row.stored)) << error;
        // The cache is shared by all rows, so the kind of the elements has to come from the
        // present data and not from the row before.
        CKV3FGDToolAttr& list = *m_Cache.GetUndeclared(m_Data, "list", KV3BasicType::Array, *this);
        EXPECT_EQ(Text(list.GetElement(m_Path, 0)), row.first);
        list.GetElement(m_Path, 0)->AsValue()->SetValueFromString(m_Path, "7");
        EXPECT_EQ(Print(*m_Root.FindMember("list")), row.changed);
        // The inserted element has no value of its own to go by and takes its kind from the others
        // in the list.
        list.InsertElement(m_Path, 0)->AsValue()->SetValueFromString(m_Path, "8");
        EXPECT_EQ(Print(*m_Root.FindMember("list")), row.withNew);
    }
}

TEST_F(KV3Attributes, MembersOfAChosenClassFollowTheirChoice) {
    CFGDClass& engine = m_Data.CreateClass("Engine");
    Declare(engine, "kind", "polymorphic_class:Part").m_DefaultText = "Wheel";
    Declare(engine, "fuel", "string");
    Declare(m_Cart, "engine", "struct:Engine");
    KeyValues3& value = *m_Root.FindOrCreateMember("engine");
    // The choice brings in the members of Wheel, directly after "kind" and before the other keys
    // of Engine. What nothing declares comes last.
    value.SetMemberString("kind", "Wheel");
    // Too large for a signed 64-bit number, so only the unsigned type fits.
    value.FindOrCreateMember("serial")->SetUInt(UINT64_MAX);
    CUtlVector<IBaseToolAttr*> members;
    Get("engine").AsTable()->GetAttributes(m_Path, members);
    std::string names;
    for (IBaseToolAttr* member : members) names += member->GetName() + std::string(" ");
    EXPECT_EQ(names, "kind radius name fuel serial ");
    EXPECT_EQ(members.back()->GetType(), TOOLATTR_UINT64) << "nothing declares it";
}

// The type contains itself and nothing is stored, so only a limit on depth ends the walk. Each
// level has a single float, "radius", so the count is the number of levels reached.
TEST_F(KV3Attributes, AStructureMayHoldOneOfItsKind) {
    Declare(m_Wheel, "spare", "struct:Wheel");
    Declare(m_Cart, "wheel", "struct:Wheel");
    CToolAttrIterator it;
    it.SetFilter(TOOLATTR_FLOAT, CToolAttrIterator::ANY);
    int found = 0;
    for (it.Start(*Get("wheel").AsTable(), m_Path); it.IsValid(); it.Advance()) ++found;
    EXPECT_EQ(found, 64) << "as deep as documents go";
}

TEST_F(KV3Attributes, AskNamedFunctions) {
    CFGDVariable& field = Declare(m_Cart, "cargo", "string");
    field.m_Metadata.SetMemberString("invisible_func", "cart_is_empty");
    field.m_Metadata.SetMemberString("writable_func", "cart_is_open");
    field.m_Metadata.SetMemberString("choice_name", "goods");
    CKV3FGDToolAttr& cargo = Get("cargo");
    CUtlVector<ToolAttrStringChoice_t> choices;
    // The functions are named but not registered yet. The key is then shown, can't be written and
    // has no choices.
    EXPECT_FALSE(cargo.IsHidden(m_Path));
    EXPECT_FALSE(cargo.IsWritable(m_Path));
    EXPECT_FALSE(cargo.GetStringChoices(nullptr, m_Path, choices));

    CToolAttrHost& host = CToolAttrHost::Get();
    // Registered after the attribute was made, which shows that it looks the names up at each
    // question.
    host.m_Predicates["cart_is_empty"] = host.m_Predicates["cart_is_open"] = [](auto&&...) { return true; };
    host.m_ChoiceProviders["goods"] = [](auto&&, auto&&, auto& list) { list.push_back({"hay", "Hay", "", 0}); };
    EXPECT_TRUE(cargo.IsHidden(m_Path));
    EXPECT_TRUE(cargo.IsWritable(m_Path));
    EXPECT_TRUE(cargo.GetStringChoices(nullptr, m_Path, choices));
    EXPECT_EQ(choices.size(), 1u);
    // The key is a plain string without elements, so there are no choices for them.
    EXPECT_FALSE(cargo.GetElementStringChoices(nullptr, m_Path, choices));
    // The host is shared by the whole process. What was registered here would otherwise reach the
    // tests that run later.
    host = {};
}

// "untouched" still equals its default in A and goes. "edited" was changed from 0.1 to 2 and stays
// although B doesn't declare it, as does "own", which neither class knows. "added" then comes in
// with the default of B.
TEST_F(KV3Attributes, ASwitchOfClassKeepsWhatWasEdited) {
    CFGDClass &a = m_Data.CreateClass("A"), &b = m_Data.CreateClass("B");
    for (const char* name : {"untouched", "edited"}) Declare(a, name, "float").m_DefaultText = "0.1";
    Declare(b, "added", "int").m_DefaultText = "5";
    KeyValues3 table;
    // Writes the defaults into the table, so both keys are stored as 0.1 and only a comparison
    // with A can tell which was edited.
    ApplyClassDefaults(table, a);
    table.SetMemberInt("own", 1);
    table.FindMember("edited")->SetDouble(2);
    SwitchPolymorphicClass(table, a, b);
    EXPECT_EQ(Print(table), "{ edited = 2.0 own = 1 added = 5 }");
}

} // namespace
