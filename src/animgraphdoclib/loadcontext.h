#pragma once
// Reads documents and parts of them: from files, and from the clipboard.
//
//     AnimGraphDocReader reader(file);
//     auto states = LoadNewObject<CAnimGraphDoc_StateList>(*file->Root(), reader.m_Context);

#include "animgraph/ids.h"
#include "morv0/kv3text.h"
#include "schemalib/serialize.h"
#include "schemalib/storedform.h"
#include "schemalib/unknownclass.h"

// What a file has twice under one id, or under none, are different things all the same: the later ones get new ids, and
// the context a message with the name. The new ids are the same each time that the file is loaded, since other files
// may have them by then.
void GiveOwnIDs(std::span<const std::pair<AnimID*, CUtlString>> ids, CKV3TransferLoadContext& context);

// A load context with all that documents need: stand-ins for unknown classes, names of resources, and the file, which
// objects remember. Without a file they remember nothing.
class AnimGraphDocReader {
public:
    explicit AnimGraphDocReader(std::shared_ptr<CKeyValues3Context> file = nullptr);
    AnimGraphDocReader(const AnimGraphDocReader&) = delete;

    CKV3TransferLoadContext m_Context;

private:
    // Documents refer to resources, but don't need them: they are not loaded.
    struct ResourceNames final : IKV3TransferInterface_ResourceLoad {
        bool LoadResource(CKV3TransferLoadContext& context, const KeyValues3* value, uint64_t type,
                          void* handle) override;
    } m_Resources;
    struct UnknownClasses final : IKV3TransferInterface_UnknownClass {
        const ClassInfo* FindSubstitute(const ClassInfo& declaredClass) override;
    } m_UnknownClasses;
    StoredForms m_Forms;
};
