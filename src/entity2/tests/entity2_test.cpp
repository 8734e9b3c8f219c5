/*
 * Tests variants, saved games, key stores, live entities and the installed schema. Saving is
 * tested as a round trip through SavedGame: save, Load, then restore into another object. Tests
 * that need a running game put a local CEntitySystem into g_pEntitySystem and have to clear it
 * again, as it is shared by the whole process. LogCapture gathers the warnings that are part of
 * the expected behaviour.
 */
#include "entity2/entity.h"
#include "entity2/keyvalues.h"
#include "iface/globals.h"
#include "mathlib/color.h"
#include "morv0/logging.h"
#include "morv0_perproject/schemainstall.h"
#include "schemalib/classinfo.h"
#include "schemalib/serialize.h"
#include "standin/savedgame.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>
#include <thread>

extern const ClassList g_EntityClasses;

namespace {

struct LogCapture : ILoggingListener {
    LogCapture() {
        // The push comes first, so that the listener belongs to the state which the destructor
        // pops again.
        LoggingSystem_PushLoggingState();
        LoggingSystem_RegisterLoggingListener(this);
    }
    ~LogCapture() override { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t&, const char* message) override { text += message; }
    std::string text;
};

// --- Variants -------------------------------------------------------------------------------------------

TEST(Variant, HasATextForMostTypes) {
    // Serves several cases: two numbers for the 2D vector, three for the vector, four for the
    // quaternion.
    const float floats[] = {1, 0.5f, -2, 4};
    const int32_t integer = -7;
    const bool yes = true;
    const Color color{255, 128, 0, 255};
    // One above the largest signed 64-bit number, so printing it as signed would show a minus.
    const uint64_t large = 1ull << 63;
    // `value` points to the value, except for C strings, where it is the text itself and may be
    // null.
    const struct {
        FieldType_t type;
        const void* value;
        const char* text;
    } cases[] = {
        {FIELDTYPE_FLOAT, &floats[1], "0.5"},
        {FIELDTYPE_VECTOR, floats, "1 0.5 -2"},
        {FIELDTYPE_QUATERNION, floats, "1 0.5 -2 4"},
        {FIELDTYPE_VECTOR2D, floats, "1 0.5"},
        {FIELDTYPE_INTEGER, &integer, "-7"},
        {FIELDTYPE_BOOLEAN, &yes, "true"},
        {FIELDTYPE_CHARACTER, "x", "x"},
        {FIELDTYPE_COLOR, &color, "255 128 0 255"},
        {FIELDTYPE_UINT64, &large, "9223372036854775808"},
        {FIELDTYPE_CSTRING, "gate", "gate"},
        {FIELDTYPE_CSTRING, nullptr, "(null)"},
    };
    for (const auto& c : cases) {
        CBufferString text;
        EXPECT_TRUE(CVariant(c.type, c.value).ToString(text)) << c.text;
        EXPECT_EQ(text, c.text);
    }
    // Starts after the loop, so it holds messages of the failing conversions only. An empty
    // variant fails silently, a script handle with a message, and the old text is gone in the end.
    LogCapture log;
    CBufferString text("old");
    EXPECT_FALSE(CVariant().ToString(text));
    EXPECT_EQ(log.text, "");
    EXPECT_FALSE(CVariant(FIELDTYPE_HSCRIPT, &large).ToString(text));
    EXPECT_EQ(log.text, "No conversion from hscript to string at the moment!\n");
    EXPECT_EQ(text, "");
}

TEST(Variant, CopiesOwnWhatTheyPointTo) {
    for (FieldType_t type : {FIELDTYPE_VECTOR, FIELDTYPE_QANGLE, FIELDTYPE_POSITION_VECTOR}) {
        // The array is a temporary and dies with this statement, so the variant needs its own copy
        // of the numbers.
        auto source = std::make_unique<CVariant>(type, std::array{1.f, 2.f, 3.f}.data());
        CVariant copy;
        copy.CopyFrom(*source);
        // Once the source is gone, a copy that merely shared its memory would point to freed
        // numbers.
        source.reset();
        Vector vector;
        copy.ToVector(vector);
        EXPECT_EQ(vector, Vector(1, 2, 3)) << int(type);
        EXPECT_TRUE(copy.OwnsMemory());
    }
    // A null text leaves nothing to own. A FIELDTYPE_STRING is a shared text, and copies keep the
    // same pointer.
    const CVariant null(FIELDTYPE_CSTRING, nullptr), shared(FIELDTYPE_STRING, "gate");
    EXPECT_FALSE(CVariant(null).OwnsMemory());
    EXPECT_EQ(CVariant(shared).GetValue(), shared.GetValue());

    // The nines show what is written: a text with two numbers sets the third to 0 instead of
    // leaving it.
    Vector vector{9, 9, 9};
    CVariant(FIELDTYPE_CSTRING, "4 5").ToVector(vector);
    EXPECT_EQ(vector, Vector(4, 5, 0));
    LogCapture log;
    // A float has no form as a vector: the target keeps its numbers, and a message is logged.
    CVariant(FIELDTYPE_FLOAT, &vector).ToVector(vector);
    EXPECT_EQ(vector, Vector(4, 5, 0));
    EXPECT_NE(log.text, "");
}

// --- Saved games ----------------------------------------------------------------------------------------

TEST(SavedGames, KeepVariants) {
    const float floats[] = {1, 2, 3};
    const uint64_t large = 1ull << 40;
    ISaveRestoreOps& ops = GetVariantSaveOps();
    for (const CVariant& variant : {CVariant(),
                                    CVariant(FIELDTYPE_POSITION_VECTOR, floats),
                                    CVariant(FIELDTYPE_VECTOR, floats),
                                    CVariant(FIELDTYPE_UINT64, &large),
                                    CVariant(FIELDTYPE_CSTRING, "gate")}) {
        SavedGame game;
        // `restored` starts out as a vector, so restoring has to replace an old value, even with
        // an empty one.
        CVariant saved = variant, restored(FIELDTYPE_VECTOR, floats);
        ops.Save({"value", &saved, 1}, game);
        game.Load();
        ops.Restore({"value", &restored, 1}, game);
        // A C string comes back as a FIELDTYPE_STRING; the other types stay what they were.
        const bool isText = variant.GetType() == FIELDTYPE_CSTRING;
        EXPECT_EQ(restored.GetType(), isText ? FIELDTYPE_STRING : variant.GetType());
        CBufferString text, restoredText;
        variant.ToString(text);
        CVariant(restored).ToString(restoredText);
        EXPECT_EQ(restoredText, text);
        EXPECT_EQ(ops.IsEmpty({"value", &restored, 1}), variant.GetType() == FIELDTYPE_VOID);
    }

    // Neither can be saved nor, from a damaged file, be restored.
    LogCapture log;
    SavedGame game;
    // The type is refused when it is saved, and the message gives its number.
    CVariant script(FIELDTYPE_HSCRIPT, &large);
    ops.Save({"value", &script, 1}, game);
    EXPECT_EQ(log.text, "Bad type 31 in saved CVariant\n");
    // A type number out of range whose low byte alone would pass for a vector.
    game.WriteInt(0x100 + FIELDTYPE_VECTOR);
    game.Load();
    // The first round reads what the refused save left, the second the damaged number. Both have
    // to end with an empty variant.
    for (int i = 0; i < 2; ++i) {
        ops.Restore({"value", &script, 1}, game);
        EXPECT_EQ(script.GetType(), FIELDTYPE_VOID);
    }
}

TEST(SavedGames, KeepAttributes) {
    SavedGame game;
    // Lies in the range of IsTextKey, so its value is saved as a text. Its low 27 bits are 5,
    // which doesn't clash with key 7.
    const uint32_t textKey = 0x10000005;
    auto dictionary = std::make_unique<CAttributeDict>();
    dictionary->Insert(textKey, game.AddString("gate"));
    dictionary->Insert(7, 70);
    // One of the two keys that Insert drops; that is why two pairs are expected below, not three.
    dictionary->Insert(0xFFFFFFFF, 1);
    // Left null, so Restore has to make the dictionary itself.
    std::unique_ptr<CAttributeDict> restored;
    ISaveRestoreOps& ops = GetAttributeDictSaveOps();
    EXPECT_TRUE(ops.IsEmpty({"", &restored, 1}));
    ops.Save({"", &dictionary, 1}, game);
    game.Load();
    ops.Restore({"", &restored, 1}, game);
    uint32_t value = 0;
    EXPECT_TRUE(restored->Find(7, &value));
    EXPECT_EQ(value, 70u);
    EXPECT_TRUE(restored->Find(textKey, &value));
    // The number of the text may have changed on the way, so the text is compared.
    EXPECT_STREQ(game.GetString(value), "gate");
    EXPECT_EQ(restored->GetPairs().size(), 2u);
    ops.MakeEmpty({"", &restored, 1});
    EXPECT_FALSE(restored);
}

TEST(AttributeDict, IsFilledFromSeveralThreads) {
    CAttributeDict dictionary;
    std::vector<std::thread> threads;
    // The threads' keys interleave without meeting: thread 1 has 1, 5, 9 and so on up to 3997. All
    // are below 4000, far from the 27 bits where keys would fall together. `t` is captured by
    // value because the loop goes on changing it.
    for (uint32_t t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            for (uint32_t key = 0; key < 1000; ++key) dictionary.Insert(key * 4 + t, key);
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(dictionary.GetPairs().size(), 4000u);
}

TEST(EntityKeyValues, KeepKeysAndAttributesApart) {
    EntityKeyValueStore store;
    store.FindOrCreateKey("origin")->SetInt(1);
    store.FindOrCreateKey("weight", "weight")->SetInt(2);
    LogCapture log;
    EXPECT_EQ(store.FindOrCreateKey("weight"), nullptr);
    EXPECT_EQ(log.text, "Attempted to set attribute weight as if it was a non-attribute key!\n");
    // The refusal works in this direction too, and the next line shows that the plain key kept its
    // value.
    EXPECT_EQ(store.FindOrCreateKey("origin", "origin"), nullptr);
    EXPECT_EQ(store.FindOrCreateKey("origin")->GetInt(), 1);
    store.Lock();
    // A lock refuses keys that exist as well, not just new ones.
    EXPECT_EQ(store.FindOrCreateKey("origin"), nullptr);
    store.Unlock();
    // Only "weight" is there, so the refused calls left no empty attribute behind.
    EXPECT_EQ(store.GetAttributes().GetMemberCount(), 1);
}

// --- Entities -------------------------------------------------------------------------------------------

struct Entities : testing::Test, IEntityNameStringTable {
    Entities() {
        // The place in the list and the index in the handle have to match, or DecodeEntityHandle
        // ignores the identity.
        m_System.identities = {nullptr, &m_Gate};
        m_System.sendsNames = true;
        m_System.nameStrings = this;
        m_Gate.m_Handle = CEntityHandle(1, 0x1234);
        g_pEntitySystem = &m_System;
    }
    // The system is a member of this fixture, so the global pointer must not outlast it.
    ~Entities() override { g_pEntitySystem = nullptr; }
    // Adds a row for each call, even for a text it already has, so the number of strings counts
    // the calls.
    int32_t AddString(const char* text) override { return m_Strings.push_back(text), int32_t(m_Strings.size() - 1); }
    const char* GetString(int32_t index) override {
        // A negative index turns into a huge size_t and fails the same comparison.
        return size_t(index) < m_Strings.size() ? m_Strings[index].c_str() : nullptr;
    }

    CEntitySystem m_System;
    CEntityIdentity m_Gate;
    std::vector<std::string> m_Strings;
};

TEST_F(Entities, HaveHandlesThatTravel) {
    EXPECT_EQ(EncodeEntityHandle({}), NULL_NETWORK_HANDLE);
    // Index 20000 fits into a handle but not into the 14 bits of the network form.
    EXPECT_EQ(EncodeEntityHandle({20000, 1}), NULL_NETWORK_HANDLE);
    const uint32_t sent = EncodeEntityHandle(m_Gate.m_Handle);
    EXPECT_EQ(DecodeEntityHandle(sent), m_Gate.m_Handle) << "the whole serial number is known here";
    EXPECT_EQ(EntityHandleToString(sent), "1 (s/n 4660)");
    // Another entity has taken the place: its low bits are 0x235 and not the 0x234 that was sent,
    // so the short serial number is returned as it came.
    m_Gate.m_Handle = CEntityHandle(1, 0x1235);
    EXPECT_EQ(DecodeEntityHandle(sent), CEntityHandle(1, 0x234));
    EXPECT_FALSE(DecodeEntityHandle(NULL_NETWORK_HANDLE).IsValid());
    EXPECT_EQ(EntityHandleToString(NULL_NETWORK_HANDLE), "NULL");
}

TEST_F(Entities, AreFoundByName) {
    const CUtlSymbolLarge gate = InternEntityText("Gate"), door = InternEntityText("door");
    EXPECT_EQ(InternEntityText("GATE"), gate);
    m_Gate.SetEntityName(gate);
    // The repeated name does nothing, which leaves one handle in the list and one string in the
    // table.
    m_Gate.SetEntityName(gate);
    EXPECT_EQ(m_System.handlesByName[gate.m_pText], std::vector{m_Gate.m_Handle});
    EXPECT_EQ(m_Strings.size(), 1u);
    // Forced, the same name goes to the table again and gets index 1; the first call got 0.
    m_Gate.SetEntityName(gate, true);
    EXPECT_EQ(m_Gate.m_nameStringableIndex, 1);

    m_Gate.SetEntityName(door);
    // The entry for "Gate" went away with its last handle.
    EXPECT_EQ(m_System.handlesByName.size(), 1u);
    // One of the two bits that stop the lookup from being updated, so the entry for "door"
    // outlives the change of name.
    m_Gate.m_flags = 0x800;
    m_Gate.SetEntityName(gate);
    EXPECT_TRUE(m_System.handlesByName.contains(door.m_pText)) << "such names are not looked up";
    m_Gate.m_flags = 0;

    // Index 2 is "door", the third string added. Its old entry is still in the map and is used
    // again.
    OnEntityIdentityNameChanged(m_Gate, 2);
    EXPECT_EQ(m_Gate.m_name, door);
    // No string has this index, so the name is cleared and the index set to -1.
    OnEntityIdentityNameChanged(m_Gate, -1);
    EXPECT_FALSE(m_Gate.m_name.IsValid());
    EXPECT_EQ(m_Gate.m_nameStringableIndex, -1);

    // The missing table matters only for a real name; clearing one would log nothing.
    m_System.nameStrings = nullptr;
    LogCapture log;
    m_Gate.SetEntityName(gate);
    EXPECT_NE(log.text.find("no entity name string table"), std::string::npos);
}

TEST(ScriptComponent, GivesItsScriptsBackOnce) {
    struct : IEntityScripts {
        void ReleaseScope(void* scope) override {
            released += "scope" + std::to_string(*static_cast<int*>(scope)) + ' ';
        }
        void ReleaseHandle(void* handle) override { released += std::to_string(*static_cast<int*>(handle)) + ' '; }
        std::string released;
    } scripts;
    CEntitySystem game;
    game.scripts = &scripts;
    g_pEntitySystem = &game;
    int objects[] = {0, 1, 2};
    auto component = std::make_unique<CScriptComponent>();
    component->m_ScriptScope = HoldScript(&objects[0], ScriptObject::Scope);
    component->m_ScriptHandles = {HoldScript(&objects[1], ScriptObject::Handle)};
    const int32_t value = 7;
    // Not a declared field, so it reaches the clone only if the class's own copy function is used.
    component->m_Variables.push_back({5, CVariant(FIELDTYPE_INTEGER, &value)});
    const ClassInfo& info = component->GetClassInfo();
    auto* copy = static_cast<CScriptComponent*>(CloneObject(info, component.get()));
    component.reset();
    // The clone shares the scope and the handle, so the end of the first component releases
    // neither.
    EXPECT_EQ(scripts.released, "");
    ASSERT_EQ(copy->m_Variables.size(), 1u);
    EXPECT_EQ(copy->m_Variables[0].value.GetType(), FIELDTYPE_INTEGER);
    DeleteObject(info, copy);
    // Members are destroyed in reverse order of declaration, so the handles go before the scope.
    EXPECT_EQ(scripts.released, "1 scope0 ");
    auto late = HoldScript(&objects[2], ScriptObject::Handle);
    // With the game gone, the last release has nobody to call and does nothing. It also clears the
    // pointer to the local `game` before the test ends.
    g_pEntitySystem = nullptr;
    late.reset();
    EXPECT_EQ(scripts.released, "1 scope0 ");
}

TEST(EntitySchema, IsInstalled) {
    TestWorkspace workspace({});
    const SchemaLibrary library[] = {{"entity2", &g_EntityClasses}};
    RegisterAllSchemaData(*g_pSchemaSystem, library);
    for (const ClassListRow& row : g_EntityClasses.classes) EXPECT_TRUE(row.Get()) << row.name;
    ISchemaSystemTypeScope& scope = *g_pSchemaSystem->GetTypeScope("shiftwell.dll");
    const CSchemaClassInfo* identity = scope.FindClass("CEntityIdentity");
    ASSERT_TRUE(identity);
    // Counts the FIELD lines of CEntityIdentity. The indexes used below follow their order, so a
    // field added in between moves them.
    ASSERT_EQ(identity->m_Fields.size(), 11u);
    EXPECT_EQ(identity->m_Fields[1].m_pType->name, "CUtlSymbolLarge");
    EXPECT_TRUE(HasSchemaMetadata(identity->m_Fields[0].m_Metadata, "MNetworkEnable"));
    EXPECT_EQ(scope.FindClass("CEntityIOOutput")->m_Fields[0].m_pType->name,
              "CVariantBase< CVariantDefaultAllocator >");
    EXPECT_EQ(scope.FindEnum("EntityIOTargetType_t")->m_Enumerators.size(), 4u);

    // A host follows pointers from one class to the next.
    const CSchemaClassInfo* instance = scope.FindClass("CEntityInstance");
    // Field 1 of the instance is m_pEntity. Field 8 of the identity is m_pNext, which leads back
    // to its own class.
    EXPECT_EQ(instance->m_Fields[1].m_pType->inner->classInfo, identity);
    EXPECT_EQ(identity->m_Fields[8].m_pType->inner->classInfo, identity);
    // The constructor is protected, so the schema can't make one and returns null.
    EXPECT_EQ(instance->m_pOperate(*instance, SchemaClassOperation::Allocate, nullptr, nullptr), nullptr);
    const SchemaStaticField_t& component = scope.FindClass("CScriptComponent")->m_StaticFields[0];
    EXPECT_EQ(component.m_pType->classInfo, scope.FindClass("EntComponentInfo_t"));
    EXPECT_STREQ(static_cast<const EntComponentInfo_t*>(component.m_pValue)->m_pName, "ScriptComponent");
    // The component is a temporary, but the helper is a static object and stays valid after it.
    const CEntityComponentHelper& helper = CScriptComponent().GetComponentHelper();
    // The same object and not an equal one: helper and schema both point to s_EntComponentInfo.
    EXPECT_EQ(helper.m_pInfo, component.m_pValue);
    EXPECT_EQ(&helper.GetComponentClass(), &CScriptComponent::s_classInfo);
    EXPECT_FALSE(helper.m_pNext);
}

TEST(EntitySchema, CopiesOfIdentitiesSendTheirNames) {
    struct : CEntityInstance {
        void NetworkStateChanged(uint32_t, uint16_t) override { ++changes; }
        int changes = 0;
    } instance;
    CEntityIdentity source, target;
    source.m_nameStringableIndex = 3;
    // Only the target has an instance, so the count shows changes of the target.
    target.m_pInstance = &instance;
    const CSchemaClassInfo& info = GetSchemaClassInfo(CEntityIdentity::s_classInfo);
    // The first copy changes the index from -1 to 3 and reports it. The second finds 3 already
    // there, so the count stays at 1.
    for (int i = 0; i < 2; ++i) info.m_pOperate(info, SchemaClassOperation::Copy, &target, &source);
    EXPECT_EQ(target.m_nameStringableIndex, 3);
    EXPECT_EQ(instance.changes, 1);
}

} // namespace
