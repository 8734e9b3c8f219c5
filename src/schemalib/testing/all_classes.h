#pragma once
// One test for all classes of a module.
//
//     TEST(ModelLib, AllClasses) { TestAllClasses(g_ModelLibClasses, "classes.kv3"); }
//
// The file holds what a new object of each class is saved as, a class a line, written by hand from what the class
// is meant to be:
//
//     {
//         CBreakPiece = { m_Name = "", m_flFadeTime = 2.5, shape = "Box", m_Commands = [] }
//     }
//
// An abstract class may have one as well: it stands for those members in the lines of the classes below it.
//
// Every class must have its line. Each is then changed in every member, saved, loaded, compared, copied, and loaded
// from an empty table. Only what is special about a class needs a test of its own.

#include "morv0/kv3text.h"
#include "schemalib/testing/change_object.h"

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <set>
#include <string>

namespace all_classes {

struct Object : ObjectRef {
    explicit Object(const ClassInfo& info) : ObjectRef(info.operate(ClassOperation::Allocate, nullptr), info) {}
    ~Object() { info->operate(ClassOperation::Delete, object); }
    Object(const Object&) = delete;
};

inline std::string Text(const KeyValues3& value) {
    std::string text;
    CUtlString error;
    return SaveKV3Text_NoHeader(value, &error, &text) ? text : "can't be written: " + error;
}

inline std::string SavedText(ObjectRef object) {
    KeyValues3 value;
    CUtlString error;
    return SaveObject(object, value, &error) ? Text(value) : "can't be saved: " + error;
}

// The members that differ, a line each.
inline std::string Differences(const KeyValues3& saved, const KeyValues3& wanted) {
    std::string lines;
    for (int i = 0; i < saved.GetMemberCount(); ++i) {
        const KeyValues3* other = wanted.FindMember(saved.GetMemberNameWithHash(i));
        if (!other || !saved.GetMember(i)->IsEqual(*other))
            lines += std::string(saved.GetMemberName(i)) + " is saved as " + Text(*saved.GetMember(i)) +
                     (other ? ", not as " + Text(*other) : ", but not in the file") + "\n";
    }
    for (int i = 0; i < wanted.GetMemberCount(); ++i)
        if (!saved.FindMember(wanted.GetMemberNameWithHash(i)))
            lines += std::string(wanted.GetMemberName(i)) + " is not saved\n";
    return lines;
}

inline void ExpectDefaults(const ClassInfo& info, const KeyValues3& expected, const std::set<std::string>& random) {
    KeyValues3 saved;
    CUtlString error;
    EXPECT_TRUE(SaveObject(Object(info), saved, &error)) << error;
    const KeyValues3* line = expected.FindMember(info.Name());
    ASSERT_TRUE(line) << "no line for this class, which is saved as " << Text(saved);
    KeyValues3 wanted = *line;
    for (const ClassInfo* base = info.base; base; base = base->base)
        if (const KeyValues3* inherited = base->isAbstract ? expected.FindMember(base->Name()) : nullptr)
            for (int i = 0; i < inherited->GetMemberCount(); ++i)
                if (!wanted.FindMember(inherited->GetMemberNameWithHash(i)))
                    *wanted.AddMember(inherited->GetMemberName(i)) = *inherited->GetMember(i);
    for (const std::string& key : random) saved.RemoveMember(key), wanted.RemoveMember(key);
    EXPECT_EQ(Differences(saved, wanted), "");
}

inline void ExpectRoundTrip(const ClassInfo& info, const ClassList& list) {
    Object changed(info), loaded(info);
    ObjectChanger(list).ChangeObject(changed.object, info);
    std::string text = SavedText(changed);

    KeyValues3 value;
    CUtlString error;
    EXPECT_TRUE(LoadKV3Text_NoHeader(&value, &error, text)) << error;
    EXPECT_TRUE(LoadObject(loaded, value, &error));
    EXPECT_EQ(error, "");
    EXPECT_TRUE(ObjectsAreEqual(changed, loaded)) << "saved as " << text << "and loaded as " << SavedText(loaded);
    EXPECT_EQ(SavedText(loaded), text);

    Object copy(info);
    CopyClass(copy.object, changed.object, info);
    EXPECT_TRUE(ObjectsAreEqual(changed, copy)) << "copied as " << SavedText(copy);

    if (info.options.missingMembersAreNull) return;
    value.SetToEmptyTable();
    EXPECT_TRUE(LoadObject(loaded, value, &error)) << error;
    CKV3TransferSaveContext context;
    const KeyValues3& defaults = *GetClassDefaults(info);
    SaveObjectValue(loaded, defaults.FindMember("_class"), value, context);
    EXPECT_EQ(Text(value), Text(defaults)) << "loaded from an empty table";
}

} // namespace all_classes

// `random` are the keys of members whose default differs from object to object. The `mended` classes put in order what
// they load, and so never keep what the test makes up: only their defaults are tested.
inline void TestAllClasses(const ClassList& list, const char* file, const std::set<std::string>& random = {},
                           const std::set<std::string>& mended = {}) {
    RegisterClasses(list);
    std::ifstream stream(file);
    ASSERT_TRUE(stream) << "can't read " << file;
    std::string text{std::istreambuf_iterator<char>(stream), {}};
    KeyValues3 expected;
    CUtlString error;
    ASSERT_TRUE(LoadKV3Text_NoHeader(&expected, &error, text, file)) << error;

    for (const ClassListRow& row : list.classes) {
        SCOPED_TRACE(row.name);
        if (!row.Get())
            printf("%s isn't built yet\n", row.name);
        else if (!row.Get()->isAbstract) {
            all_classes::ExpectDefaults(*row.Get(), expected, random);
            if (!mended.contains(row.name)) all_classes::ExpectRoundTrip(*row.Get(), list);
        }
    }
}
