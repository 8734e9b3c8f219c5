#pragma once
// References from the game's code. Nobody can rewrite these, so the user is told where they stand.

#include "schemalib/decl.h"
#include "shiftwell/runs/report.h"

// What a module of the game declares to need: the lines of code and the resources that each names.
struct ModuleManifest_t {
    FIELDS(ModuleManifest_t)
    FIELD(CUtlString, m_Name)
    FIELD(CUtlString, m_Group)
    FIELD(CUtlString, m_Mod)
    FIELD(CUtlString, m_SourceFile)
    FIELD(int32_t, m_nSourceLine)
    FIELD(CUtlVector<CUtlString>, m_Resources)
    END_FIELDS
};
struct CModuleManifests {
    FIELDS(CModuleManifests)
    FIELD(CUtlVector<ModuleManifest_t>, m_Manifests)
    END_FIELDS
};

// Asks the tool `tallowin` beside the program again, which takes a while.
void LoadModuleManifests();
// Loads them the first time. Empty when the tool is missing.
const CModuleManifests& GetModuleManifests();
void ForgetModuleManifests();

// The places that name the asset, as "file:line". Finds none before the manifests are loaded.
CUtlVector<CUtlString> FindCodeReferences(TextView assetName);

// Warns of these places, as in "WARNING: Renaming …", which `action` begins. `needsFix` is "will" or "may". Answers how
// many there are.
int ReportCodeReferences(CBufferString& report, const char* action, TextView assetName, const char* needsFix = "will");

// False when nobody could be asked for them.
bool AreCodeReferencesKnown();
// Warns of that, and answers whether it is so.
bool ReportMissingTools(CBufferString& report);
