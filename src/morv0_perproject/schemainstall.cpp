#include "morv0_perproject/schemainstall.h"

#include "iface/globals.h"
#include "morv0/fatal.h"
#include "morv0_perproject/interfaces.h"
#include "morv0_perproject/libraries.h"
#include "schemalib/classinfo.h"

#include <cstring>
#include <limits>

bool SchemaLibrary::Register(ISchemaSystem& system, int pass, CBufferString* error) const {
    if (!classes) return true;
    std::vector<CSchemaClassInfo*> classInfos;
    for (const ClassListRow& row : classes->classes)
        if (row.Get()) classInfos.push_back(&GetSchemaClassInfo(*row.Get()));

    const char* module = GetModuleFileNameText();
    switch (pass) {
    case 0: {
        RegisterClasses(*classes);
        ISchemaSystemTypeScope& scope = *system.GetTypeScope(module);
        for (CSchemaClassInfo* info : classInfos) ResolveFieldTypes(*info, scope);
        break;
    }
    case 1: {
        std::vector<CSchemaEnumInfo*> enumInfos;
        for (const EnumListRow& row : classes->enums)
            if (row.info) enumInfos.push_back(&GetSchemaEnumInfo(*row.info));
        system.InstallEnums(module, name, enumInfos);
        break;
    }
    case 2: return system.InstallClasses(module, name, classInfos, error);
    case 3: system.FinishClasses(classInfos); break;
    }
    return true;
}

void RegisterAllSchemaData(ISchemaSystem& system, std::span<const SchemaLibrary> libraries) {
    constexpr int attempts = 999; // every one gets each library a step further, so this many are never needed
    CBufferString error;
    for (int pass = 0; pass < 4; ++pass) {
        bool complete = false;
        for (int attempt = 1; !complete; ++attempt) {
            if (attempt > attempts)
                Plat_FatalErrorFunc("FATAL ERROR: unable to register all schema data: %s\n",
                                    error.IsEmpty() ? "<no failure reason set>" : error.Get());
            complete = true;
            for (const SchemaLibrary& library : libraries)
                complete &= library.Register(system, pass, attempt == attempts ? &error : nullptr);
        }
    }
    system.OnModuleInstalled(GetModuleFileNameText());
}

static bool s_Installed = false;

bool InstallSchemaBindings(const char* interfaceName, ISchemaSystem* system) {
    if (!interfaceName || std::strcmp(interfaceName, ISchemaSystem::VERSION)) return false;
    if (s_Installed) return true;
    if (!system) return false;
    g_pSchemaSystem = system;
    RegisterAllSchemaData(*system, GetSchemaLibraries());
    s_Installed = true;
    return true;
}

namespace {

// For hosts that don't call InstallSchemaBindings.
struct CSchemaInstallCallback final : CPostConnectCallback {
    CSchemaInstallCallback() : CPostConnectCallback(std::numeric_limits<int>::max()) {}
    int OnPostConnect() override {
        if (!g_pSchemaSystem || !g_pSchemaSystem->IsReady()) return 1;
        InstallSchemaBindings(ISchemaSystem::VERSION, g_pSchemaSystem);
        return 0;
    }
} s_InstallCallback;

} // namespace
