#pragma once
// For documents that lose nothing of a file: its objects remember what the file said about them, and a save brings back
// what their classes don't declare.
//
//     class CTag : public Reflection::Object, public RemembersStoredForm { … };
//     CLASS(CTag, Reflection::Object, KEEPS_STORED_FORM(CTag))
//
//     StoredForms forms{file};
//     context.AddInterface(StoredForms::kID, &forms); // loads objects that remember …
//
//     StoredForms forms;
//     context.AddInterface(StoredForms::kID, &forms); // … and saves them
//     SaveObjectValue(document, true, root, context);
//     forms.Restore(reader);

#include "schemalib/decl.h"
#include "schemalib/transfer.h"

#include <memory>

// Copies remember the same.
struct RemembersStoredForm {
    std::shared_ptr<const KeyValues3> m_pStored; // keeps the whole file alive; null for new objects
};

struct StoredForms {
    static constexpr uint32_t kID = TransferInterfaceID("FORM");

    std::shared_ptr<CKeyValues3Context> m_pFile{}; // while loading

    struct Saved {
        int depth;
        KeyValues3* table;
        const KeyValues3* stored;
        const ClassInfo* info;
    };
    std::vector<Saved> m_Saved{}; // while saving

    // For all that was saved with this service. The reader has the services that the document was loaded with.
    void Restore(CKV3TransferLoadContext& reader);
};

// For the first class of a family.
#define KEEPS_STORED_FORM(Class) .save = &KeepStoredForm<Class>, .load = &RememberStoredForm<Class>

// `written` holds the members of an object of the class, and `stored` what the file had for it. Comes back: members
// that nobody knows, marks of references, comments, and the way in which unchanged values were written. A value is
// unchanged when what the file had for it, read again, gives what was written; so even a word that this version can't
// read stays until the value is changed. Left alone are the `known` members, and what pointers own where it has
// changed. `notSavedFlags` are the flags of declared members that documents don't hold. Without a `reader`, values that
// need services are never unchanged.
void KeepStoredMembers(KeyValues3& written, const KeyValues3& stored, const ClassInfo& info,
                       std::span<const CKV3MemberName> known, uint32_t notSavedFlags = 0,
                       CKV3TransferLoadContext* reader = nullptr);

// --- How it works ---------------------------------------------------------------------------------------

template <class Class> void RememberStoredForm(void* object, CKV3TransferLoadContext& context) {
    auto* forms = static_cast<StoredForms*>(context.FindInterface(StoredForms::kID));
    static_cast<Class*>(object)->m_pStored =
        forms ? std::shared_ptr<const KeyValues3>(forms->m_pFile, context.CurrentObject()) : nullptr;
}
template <class Class> void KeepStoredForm(const void* object, CKV3TransferSaveContext& context) {
    auto& self = *static_cast<const Class*>(object);
    auto* forms = static_cast<StoredForms*>(context.FindInterface(StoredForms::kID));
    if (forms && self.m_pStored)
        forms->m_Saved.push_back(
            {context.ObjectDepth(), context.CurrentObject(), self.m_pStored.get(), &self.GetClassInfo()});
}
