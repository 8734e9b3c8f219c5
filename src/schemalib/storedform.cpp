/*
 * Merges a newly written table with the form that a file had for it. Covers and HasAllMembersOf
 * compare the two, and Restorer walks both trees in step: each value takes its stored form back
 * whole, is taken apart and merged piece by piece, or stays as written. Declared members are
 * judged by their types, with the shared reader used to read stored values again; members without
 * a declaration are judged by their contents alone. Restore does this for the objects queued
 * during a save, once that save is over.
 */
#include "schemalib/storedform.h"

#include "morv0/kv3text.h"
#include "schemalib/class_state.h"
#include "schemalib/values.h"

#include <algorithm>

namespace {

// The three kinds of numbers that Covers compares with each other, so that a stored 2 can stand
// for a written 2.0.
bool IsNumber(const KeyValues3& value) {
    return value.GetType() == KV3BasicType::Int || value.GetType() == KV3BasicType::UInt ||
           value.GetType() == KV3BasicType::Double;
}

// Whether `stored` says all that `written` does, in whatever form.
bool Covers(const KeyValues3& stored, const KeyValues3& written) {
    if (IsNumber(written) && IsNumber(stored)) {
        // Two integers are compared as integers, since a double can't tell large neighbours apart,
        // such as 2^53 and 2^53 + 1.
        if (written.GetType() != KV3BasicType::Double && stored.GetType() != KV3BasicType::Double)
            return written.GetInt64() == stored.GetInt64();
        // A written float is compared at float precision. A file's 0.1 is read as a double, which
        // differs from 0.1f widened to a double, but both give the same float.
        if (written.GetSpecificType() == KV3SpecificType::Float32) return written.GetFloat() == stored.GetFloat();
        return written.GetDouble() == stored.GetDouble();
    }
    if (written.GetType() != stored.GetType()) return false;
    if (written.IsString()) return std::string_view(written.GetString()) == stored.GetString();
    if (written.IsArray()) {
        const int count = written.GetArrayElementCount();
        if (count != stored.GetArrayElementCount()) return false;
        KeyValues3 a, b;
        for (int i = 0; i < count; ++i)
            if (!Covers(stored.ReadArrayElement(i, a), written.ReadArrayElement(i, b))) return false;
        return true;
    }
    if (written.IsTable()) {
        // Only what was written is looked up, so the stored table may hold more: {a = 1, b = 2}
        // covers {a = 1}, but not the other way round.
        for (int i = 0; i < written.GetMemberCount(); ++i) {
            const KeyValues3* member = stored.FindMember(written.GetMemberNameWithHash(i));
            if (!member || !Covers(*member, *written.GetMember(i))) return false;
        }
        return true;
    }
    return written.IsEqual(stored);
}

// In a table that isn't a declared class, a missing member was removed.
bool HasAllMembersOf(const KeyValues3& written, const KeyValues3& stored) {
    // Call this only after Covers(stored, written) was true: every written member then exists in
    // `stored` and arrays have equal lengths, so the results of FindMember are used without a
    // test. Equal counts then mean that the stored table has nothing extra.
    if (written.IsTable() && written.GetMemberCount() != stored.GetMemberCount()) return false;
    for (int i = 0; i < written.GetMemberCount(); ++i)
        if (!HasAllMembersOf(*written.GetMember(i), *stored.FindMember(written.GetMemberNameWithHash(i)))) return false;
    KeyValues3 a, b;
    for (int i = 0; i < written.GetArrayElementCount(); ++i)
        if (!HasAllMembersOf(written.ReadArrayElement(i, a), stored.ReadArrayElement(i, b))) return false;
    return true;
}

// Looks through nested containers to the innermost element, so a vector of vectors of a class
// counts. The keys of maps aren't looked at.
bool HoldsObjects(const TypeInfo& type) {
    return type.element ? HoldsObjects(*type.element) : type.kind == TypeKind::Class || type.kind == TypeKind::Pointer;
}

void KeepComments(KeyValues3& written, const KeyValues3& stored) {
    if (const KV3Annotation* comments = stored.GetAnnotation())
        if (KV3Annotation* own = written.GetAnnotationForWrite()) *own = *comments;
}

class Restorer {
public:
    Restorer(CKV3TransferLoadContext& reader, uint32_t notSavedFlags)
        : m_Reader(reader), m_nNotSavedFlags(notSavedFlags) {}

    // Declared members go first, because that pass also collects their hashes. The loop after it
    // takes what is left in `stored`: a member that `written` has too is merged without a type,
    // and others are copied over.
    void KeepMembers(KeyValues3& written, const KeyValues3& stored, const ClassInfo& info,
                     std::span<const CKV3MemberName> known = {}) {
        std::vector<uint32_t> knownHashes;
        for (const CKV3MemberName& name : known) knownHashes.push_back(name.GetHash());
        KeepDeclaredMembers(written, stored, info, knownHashes);
        for (int i = 0; i < stored.GetMemberCount(); ++i) {
            const CKV3MemberName name = stored.GetMemberNameWithHash(i);
            if (std::ranges::find(knownHashes, name.GetHash()) != knownHashes.end()) continue;
            if (KeyValues3* own = written.FindMember(name)) // written by hand
                KeepValue(*own, *stored.GetMember(i), nullptr);
            else
                written.AddMember(name)->CopyFrom(*stored.GetMember(i));
        }
        KeepComments(written, stored);
    }

private:
    void KeepDeclaredMembers(KeyValues3& written, const KeyValues3& stored, const ClassInfo& info,
                             std::vector<uint32_t>& declared) {
        if (info.base) KeepDeclaredMembers(written, stored, *info.base, declared);
        const ClassState& state = GetClassState(info);
        for (size_t i = 0; i < info.fields.size(); ++i) {
            const FieldOptions& options = info.fields[i].options;
            // Skipped before its name is noted, so if the file has such a member it is treated
            // like an undeclared one and comes back.
            if (options.notStored || options.flags & m_nNotSavedFlags) continue;
            const auto& [name, type] = state.fields[i];
            // Noted even when the member wasn't written, or the loop in KeepMembers would add the
            // stored one again.
            declared.push_back(name.GetHash());
            KeyValues3* own = written.FindMember(name);
            const KeyValues3* former = stored.FindMember(name);
            if (own && former) KeepValue(*own, *former, &type);
        }
    }

    // Reads the stored value into a new one, saves that and compares the result with what was
    // written. Whether the reading succeeded isn't asked. The save has a context of its own
    // without services, so objects in the trial value don't queue themselves in StoredForms.
    bool ReadsAs(const KeyValues3& stored, const TypeInfo& type, const KeyValues3& written) {
        const std::shared_ptr<void> value = MakeValue(type);
        LoadValue(type, value.get(), stored, m_Reader);
        KeyValues3 again;
        CKV3TransferSaveContext context;
        SaveValue(type, value.get(), again, context);
        return again.IsEqual(written);
    }

    // The type is null for what no class declares.
    void KeepValue(KeyValues3& written, const KeyValues3& stored, const TypeInfo* type) {
        // The order of these tests matters. An untouched value takes back everything at once; a
        // table that only covers the written one goes on, as its extra members may be removed map
        // entries or unknown members of a class.
        if (Covers(stored, written) && HasAllMembersOf(written, stored)) return written.CopyFrom(stored);
        if (type && type->kind == TypeKind::Pointer) return; // objects bring back their own
        if (type && type->kind == TypeKind::Class && written.IsTable() && stored.IsTable())
            return KeepMembers(written, stored, *type->classInfo);
        // Values without objects can be read as one, and so can a class that the file gives as a
        // plain string. Tables and arrays with objects in them are matched part by part instead.
        const bool isWhole = type && (!HoldsObjects(*type) || !(stored.IsTable() || stored.IsArray()));
        if (isWhole && ReadsAs(stored, *type, written)) return written.CopyFrom(stored);
        if (type && type->kind == TypeKind::Map) return KeepEntries(written, stored, *type->element);
        // A changed plain value ends here untouched: with 5 stored and 6 written, no test above
        // holds, KeepElements returns at once and 6 stays.
        KeepElements(written, stored, type ? type->element : nullptr);
    }

    void KeepEntries(KeyValues3& written, const KeyValues3& stored, const TypeInfo& type) {
        for (int i = 0; i < written.GetMemberCount(); ++i)
            if (const KeyValues3* former = stored.FindMember(written.GetMemberNameWithHash(i)))
                KeepValue(*written.GetMember(i), *former, &type);
        // The other form of maps. Both are sorted by their keys.
        const int count = stored.GetArrayElementCount();
        // As both sides are sorted, each search starts behind the last match. With stored keys 1,
        // 2, 4 and written keys 1, 3, 4, key 3 finds nothing and leaves `next` at 1, and 4 is then
        // found at index 2.
        for (int i = 0, next = 0; i < written.GetArrayElementCount(); ++i) {
            KeyValues3& own = *written.GetArrayElement(i);
            auto hasKey = [&](int j) {
                const KeyValues3* key = stored.GetArrayElement(j)->FindMember("key");
                return key && Covers(*key, *own.FindMember("key"));
            };
            int found = next;
            while (found < count && !hasKey(found)) ++found;
            if (found == count) continue;
            const KeyValues3& former = *stored.GetArrayElement(found);
            if (const KeyValues3* value = former.FindMember("value"))
                KeepValue(*own.FindMember("value"), *value, &type);
            KeepComments(own, former);
            next = found + 1;
        }
    }

    // Elements may have moved. One that has changed is still at its place when none came or went.
    void KeepElements(KeyValues3& written, const KeyValues3& stored, const TypeInfo* type) {
        const int count = stored.GetArrayElementCount();
        // Only arrays of tables are matched by element; lists of plain values stay as written.
        if (!written.IsArray() || count == 0 || !stored.GetArrayElement(0)->IsTable()) return;
        int expected = 0;
        std::vector<bool> isTaken(count);
        for (int i = 0; i < written.GetArrayElementCount(); ++i) {
            KeyValues3& own = *written.GetArrayElement(i);
            auto isSame = [&](int j) {
                const KeyValues3& former = *stored.GetArrayElement(j);
                // Taken elements may match again here, so a duplicated element gets the same
                // stored form as its twin.
                if (Covers(former, own)) return true;
                // Texts that can't be read all give the same value, but each is there once.
                const bool isReadable =
                    type && (type->kind == TypeKind::Class || (type->kind == TypeKind::Custom && !isTaken[j]));
                return isReadable && ReadsAs(former, *type, own);
            };
            // Searches in a circle from the place after the last match. For stored A B C and
            // written C A B, C is found at 2, then A at (3 + 0) % 3 = 0, and B at 1.
            int found = 0;
            while (found < count && !isSame((expected + found) % count)) ++found;
            // With equal lengths an element without a match is paired with the stored one at its
            // own index. Otherwise its place says nothing, and it stays as written.
            if (found == count && written.GetArrayElementCount() != count) continue;
            const int index = found < count ? (expected + found) % count : i;
            isTaken[index] = true;
            KeepValue(own, *stored.GetArrayElement(index), type);
            expected = index + 1;
        }
    }

    CKV3TransferLoadContext& m_Reader;
    const uint32_t m_nNotSavedFlags;
};

} // namespace

void KeepStoredMembers(KeyValues3& written, const KeyValues3& stored, const ClassInfo& info,
                       std::span<const CKV3MemberName> known, uint32_t notSavedFlags, CKV3TransferLoadContext* reader) {
    CKV3TransferLoadContext withoutServices;
    Restorer(reader ? *reader : withoutServices, notSavedFlags).KeepMembers(written, stored, info, known);
}

void StoredForms::Restore(CKV3TransferLoadContext& reader) {
    // Being known, a stored "_class" isn't copied into a table that was written without one.
    static constexpr CKV3MemberName known[] = {"_class"};
    // Inner objects first: where nothing has changed, an outer one takes all of its stored form back.
    std::ranges::stable_sort(m_Saved, std::greater(), &Saved::depth);
    // The queue holds plain pointers, so the written tables must still be in place and the saved
    // objects alive. Outer tables come last also because copying into one replaces the inner
    // tables that other entries point to.
    for (const Saved& saved : m_Saved) KeepStoredMembers(*saved.table, *saved.stored, *saved.info, known, 0, &reader);
}
