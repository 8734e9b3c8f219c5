/*
 * Hands out smart prop definitions from one shared library and replaces that library when a file
 * with the extension "ksmart" changes. The static pointer is weak, so the library lives as long as
 * somebody holds a definition from it. A change resets the pointer first and then asks the
 * affected nodes to reload, so that a lookup made on reload meets a fresh library.
 */
#include "mapdoc/smartprops/definitions.h"

#include "datamodel/element.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "smartprops/definition.h"

static std::weak_ptr<CSmartPropLibrary> s_pLibrary; // of those who hold definitions

static bool Uses(const ISmartPropUser& user, const CResourceName& file) {
    CResourceName own;
    own.Set(user.GetSmartPropName());
    const CSmartPropDefinition* definition = user.GetCurrentDefinition();
    // The name counts even without a definition, so a node whose file was not found reloads once
    // that file turns up.
    return own == file || (definition && definition->ReferencesSmartProp(file));
}

namespace {
class Listener final : public IAssetFileListener {
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override {
        std::vector<CResourceName> files;
        for (const AssetFileChange_t& change : changes)
            if (K_stricmp_fast(GetFileExtension(change.asset->GetName()), "ksmart") == 0)
                files.emplace_back().Set(change.asset->GetName());
        if (files.empty()) return;
        s_pLibrary.reset();
        g_pDataModel->ForEachElement([&](CDmElement& element) {
            auto* user = dynamic_cast<ISmartPropUser*>(&element);
            if (user && std::ranges::any_of(files, [&](const CResourceName& file) { return Uses(*user, file); }))
                user->ReloadDefinition();
        });
    }
};
} // namespace

std::shared_ptr<const CSmartPropDefinition> FindSmartPropDefinition(TextView name) {
    static auto& listener = *new Listener;
    if (g_pAssetSystem) { // which may be another one than the last time
        // Removed before it is added, so repeated lookups don't register the listener twice.
        g_pAssetSystem->RemoveAssetFileListener(&listener);
        g_pAssetSystem->AddAssetFileListener(&listener);
    }
    std::shared_ptr<CSmartPropLibrary> library = s_pLibrary.lock();
    if (!library) s_pLibrary = library = std::make_shared<CSmartPropLibrary>();
    CUtlString errors;
    const CSmartPropDefinition* definition = name.empty() ? nullptr : library->Load(name, &errors);
    if (!errors.IsEmpty()) Warning("%s: %s\n", std::string(name).c_str(), errors.Get());
    // Shares ownership of the whole library while pointing at one definition; for an empty name
    // the pointer is null.
    return {library, definition};
}
