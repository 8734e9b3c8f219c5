/*
 * Sets up the context that documents are loaded with, and repairs ids that are missing or
 * repeated. The reader registers the document classes, then hands its own members to the context
 * as interfaces for resource names, unknown classes and, with a file, stored forms. The context
 * thus depends on the reader, which has to live as long as loading goes on.
 */
#include "loadcontext.h"

#include "classes.h"
#include "common/resourcehandle.h"
#include "common/resourcename.h"
#include "iface/globals.h"
#include "morv0/random.h"

#include <set>

void GiveOwnIDs(std::span<const std::pair<AnimID*, CUtlString>> ids, CKV3TransferLoadContext& context) {
    // `taken` holds all ids from the start, so a new one can't meet an id that comes later in the
    // list. `seen` tells the first owner, which keeps its id, from the later ones.
    std::set<AnimID> taken, seen;
    for (const auto& [id, name] : ids) taken.insert(*id);
    for (const auto& [id, name] : ids) {
        if (id->IsValid() && seen.insert(*id).second) continue;
        // The seed comes from name and old id alone. Two later objects that agree in both draw the
        // same number first; the second finds it taken and draws again.
        CUniformRandomStreamImpl random(int(HashString(name) ^ HashKey(*id)));
        do *id = AnimID(uint32_t(random.RandomInt(0, 0x7fffffff)));
        while (!taken.insert(*id).second);
        K_StringParseError(&context, "'%s' has no id of its own, and gets a new one", name.Get());
    }
}

extern const ClassList g_AnimGraphDocClasses, g_AnimGraphClasses;

AnimGraphDocReader::AnimGraphDocReader(std::shared_ptr<CKeyValues3Context> file) : m_Forms{std::move(file)} {
    // A static is initialized once, so further readers don't register the classes again.
    [[maybe_unused]] static const bool isRegistered =
        (RegisterClasses(g_AnimGraphDocClasses), RegisterClasses(g_AnimGraphClasses), true);
    m_Context.AddInterface(TransferInterfaceID("RESL"), static_cast<IKV3TransferInterface_ResourceLoad*>(&m_Resources));
    m_Context.AddInterface(IKV3TransferInterface_UnknownClass::kID,
                           static_cast<IKV3TransferInterface_UnknownClass*>(&m_UnknownClasses));
    if (m_Forms.m_pFile) m_Context.AddInterface(StoredForms::kID, &m_Forms);
}

bool AnimGraphDocReader::ResourceNames::LoadResource(CKV3TransferLoadContext&, const KeyValues3* value, uint64_t type,
                                                     void* handle) {
    CResourceName name;
    // A missing value counts as an empty name. The handle is written in either case, and the
    // result only says whether the name was valid.
    const bool isValid = name.SetWithExtension(value ? value->GetString() : "", type);
    *static_cast<CResourceHandle*>(handle) =
        name.IsEmpty() || !g_pResourceSystem ? nullptr : g_pResourceSystem->GetResourceBinding(name.Get());
    return isValid;
}

const ClassInfo* AnimGraphDocReader::UnknownClasses::FindSubstitute(const ClassInfo& declaredClass) {
    // The first class that fits is taken, so the order of the list decides when several do.
    for (const ClassListRow& row : g_AnimGraphDocUnknownClasses.classes)
        if (row.Get() && row.Get()->DerivesFrom(declaredClass)) return row.Get();
    return nullptr;
}
