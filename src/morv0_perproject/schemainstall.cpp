/*
 * Installs the schema data of all libraries in four passes, where each pass is complete for all of
 * them before the next begins. Within a pass the libraries are asked again and again until none
 * reports something missing. A flag for the process lets the installation through the named
 * interface happen once.
 */
#include "morv0_perproject/schemainstall.h"

#include "iface/globals.h"
#include "morv0/fatal.h"
#include "morv0_perproject/interfaces.h"
#include "schemalib/classinfo.h"

#include <cstring>

// The list of class infos is gathered anew in each pass, without the rows whose Get gives null.
// Only pass 2 can return false; the others are complete at the first attempt.
bool SchemaLibrary::Register(ISchemaSystem& system, int pass, CBufferString* error) const {
    std::vector<CSchemaClassInfo*> classInfos;
    for (const ClassListRow& row : classes->classes)
        if (row.Get()) classInfos.push_back(&GetSchemaClassInfo(*row.Get()));

    const char* module = GetModuleFileNameText();
    switch (pass) {
    case 0: {
        RegisterClasses(*classes);
        ISchemaSystemTypeScope& scope = *system.GetTypeScope(module);
        for (CSchemaClassInfo* info : classInfos) ResolveFieldTypes(*info, scope);
        DescribeStaticMembers(classes->statics, scope);
        break;
    }
    case 1: {
        if (!classes->atomicTypes.empty()) system.InstallAtomicTypes(module, name, classes->atomicTypes);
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
        // The libraries get the error buffer only in attempt 999, so that reasons from earlier
        // attempts don't pile up in it. Attempt 1000 ends the program before it asks them again.
        for (int attempt = 1; !complete; ++attempt) {
            if (attempt > attempts)
                Plat_FatalErrorFunc("FATAL ERROR: unable to register all schema data: %s\n",
                                    error.IsEmpty() ? "<no failure reason set>" : error.Get());
            // The &= below doesn't stop at the first failure. All libraries get their turn in each
            // attempt, so one that waits for a later library can succeed the next time.
            complete = true;
            for (const SchemaLibrary& library : libraries)
                complete &= library.Register(system, pass, attempt == attempts ? &error : nullptr);
        }
    }
    system.OnModuleInstalled(GetModuleFileNameText());
}

static bool s_Installed = false;

bool InstallSchemaLibraries(const char* interfaceName, ISchemaSystem* system,
                            std::span<const SchemaLibrary> libraries) {
    // The name is checked before the flag, so a wrong or null name gives false even after the
    // installation. After it, the right name gives true whatever the system is, null included.
    if (!interfaceName || std::strcmp(interfaceName, ISchemaSystem::VERSION)) return false;
    if (s_Installed) return true;
    if (!system) return false;
    // Set first, so that the global is already valid for code that runs during the passes.
    g_pSchemaSystem = system;
    RegisterAllSchemaData(*system, libraries);
    s_Installed = true;
    return true;
}
