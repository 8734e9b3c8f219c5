#include "animgraphdoclib/graphfile.h"

#include "classes.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldata/resourcehandle.h"
#include "morv0/buffer.h"
#include "morv0/kv3text.h"
#include "schemalib/serialize.h"
#include "schemalib/unknownclass.h"
#include "storedforms.h"

extern const ClassList g_AnimGraphDocClasses, g_AnimGraphClasses;

std::unique_ptr<CAnimGraphDoc_Graph> CreateAnimGraphDoc() { return std::make_unique<CAnimGraphDoc_Graph>(); }

template <class... Arguments> static bool Fail(CUtlString* error, const char* format, Arguments... arguments) {
    if (error) *error = CUtlString::CreateFormatted(format, arguments...);
    return false;
}

// --- Loading --------------------------------------------------------------------------------------------

namespace {

// Documents refer to resources, but don't need them: they are not loaded.
class ResourceFinder final : public IKV3TransferInterface_ResourceLoad {
public:
    bool LoadResource(CKV3TransferLoadContext&, const KeyValues3* value, uint64_t, void* handle) override {
        auto& target = *static_cast<CResourceHandle*>(handle);
        const char* name = value ? value->GetString() : "";
        target =
            *name && g_pResourceSystem ? CResourceHandle(g_pResourceSystem->FindResource(name)) : CResourceHandle();
        return !*name || target;
    }
};

class UnknownClasses final : public IKV3TransferInterface_UnknownClass {
public:
    const ClassInfo* FindSubstitute(const ClassInfo& declaredClass) override {
        for (const ClassListRow& row : g_AnimGraphDocUnknownClasses.classes)
            if (row.Get() && row.Get()->DerivesFrom(declaredClass)) return row.Get();
        return nullptr;
    }
};

void RegisterDocumentClasses() {
    [[maybe_unused]] static const bool done =
        (RegisterClasses(g_AnimGraphDocClasses), RegisterClasses(g_AnimGraphClasses), true);
}

} // namespace

std::unique_ptr<CAnimGraphDoc_SubGraph> LoadAnimGraphFromKV3(std::string_view text, bool resolveSubGraphs,
                                                             CUtlVector<CUtlString>& errors) {
    RegisterDocumentClasses();
    AnimGraphDocStoredForms forms{.m_pFile = std::make_shared<CKeyValues3Context>()};
    forms.m_pFile->EnableAnnotations();
    CUtlString error;
    if (!LoadKV3(forms.m_pFile.get(), &error, text, g_KV3Format_AnimGraph)) {
        errors.push_back(error);
        return nullptr;
    }
    ResourceFinder resources;
    UnknownClasses unknownClasses;
    CKV3TransferLoadContext context;
    context.AddInterface(AnimGraphDocStoredForms::kID, &forms);
    context.AddInterface(TransferInterfaceID("RESL"), static_cast<IKV3TransferInterface_ResourceLoad*>(&resources));
    context.AddInterface(IKV3TransferInterface_UnknownClass::kID,
                         static_cast<IKV3TransferInterface_UnknownClass*>(&unknownClasses));
    auto document = LoadNewObject<CAnimGraphDoc_SubGraph>(*forms.m_pFile->Root(), context);
    if (!context.m_bSuccess) errors.push_back(CUtlString(std::string_view(context.m_ErrorText)));
    if (!document) return nullptr;
    forms.Remember(*document);
    if (resolveSubGraphs) document->ResolveSubGraphs(errors);
    return document;
}

std::unique_ptr<CAnimGraphDoc_SubGraph> LoadAnimGraphByName(const CUtlString& fileName, bool resolveSubGraphs,
                                                            CUtlVector<CUtlString>& errors) {
    CUtlBuffer buffer;
    if (g_pFullFileSystem->ReadFile(fileName.Get(), nullptr, buffer))
        return LoadAnimGraphFromKV3(buffer.View(), resolveSubGraphs, errors);
    errors.push_back(CUtlString::CreateFormatted("Missing file '%s'", fileName.Get()));
    return nullptr;
}

// --- Saving ---------------------------------------------------------------------------------------------

bool SaveAnimGraphToKV3(const CAnimGraphDoc_SubGraph& document, KeyValues3& root, CUtlString* error) {
    AnimGraphDocStoredForms forms;
    CKV3TransferSaveContext context;
    context.AddInterface(AnimGraphDocStoredForms::kID, &forms);
    SaveObjectValue(document, true, root, context);
    if (!context.m_bSuccess) {
        root.SetToNull();
        return Fail(error, "KV3 save transfer failed: %s", context.m_ErrorText.Get());
    }
    forms.Restore(document, root);
    return true;
}

bool SaveAnimGraphFile(const CAnimGraphDoc_SubGraph* document, const CUtlString& fileName, CUtlString* error) {
    if (!document) return Fail(error, "Graph Object is null");
    CKeyValues3Context file;
    file.EnableAnnotations();
    CUtlBuffer buffer;
    CUtlString reason;
    if (!SaveAnimGraphToKV3(*document, *file.Root(), error)) return false;
    if (!SaveKV3(g_KV3Encoding_Text, g_KV3Format_AnimGraph, *file.Root(), &reason, &buffer))
        return Fail(error, "%s", reason.Get());
    if (!g_pFullFileSystem->WriteFile(fileName.Get(), nullptr, buffer))
        return Fail(error, "Unable to write file '%s'", fileName.Get());
    return true;
}
