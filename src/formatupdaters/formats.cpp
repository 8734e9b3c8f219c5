/*
 * Registers with the data model the document formats, the old film tool formats and a serializer
 * for each importer of older text files. InstallDocumentFormats does the work and can be called
 * directly. Hosts that drive app systems use the CDmSerializers object instead: its Connect checks
 * for the file system, and its Init makes the same call. Both ways can be used in one process,
 * because installing again changes nothing.
 */
#include "formatupdaters/formats.h"

#include "datamodel/datamodel.h"
#include "formatupdaters/filmtool_steps.h"
#include "formatupdaters/importers/importer.h"
#include "formatupdaters/steps.h"
#include "iface/filesystem.h"
#include "morv0/logging.h"

// An empty last entry means that documents of the format have no update steps. Several formats
// share the movie steps, so a change to those affects all of them.
static const DmFormat_t FORMATS[] = {
    {"dmx", "Generic DMX", "dmx", "binary", g_MovieSteps},
    {"movieobjects", "Generic MovieObjects", "dmx", "binary", g_MovieSteps},
    {"tqm", "Generic TQM", "dmx", "binary", g_MovieSteps},
    {"tqm_settings", "TQM Settings", "dmx", "keyvalues2", g_MovieSteps},
    {"tqm_session", "TQM Session", "dmx", "binary", g_SessionSteps},
    {"tqm_trackgroup", "TQM TrackGroup", "dmx", "binary", g_MovieSteps},
    {"pcf", "Particle Configuration File", "pcf", "binary", g_ParticleSteps},
    {"gui", "Compiled GUI file", "gui", "keyvalues2", {}},
    {"schema", "Schema description file", "sch", "keyvalues2", {}},
    {"preset", "Preset File", "dmx", "keyvalues2", g_PresetSteps},
    {"facial_animation", "Facial Animation File", "dmx", "binary", g_MovieSteps},
    {"model", "DMX Model", "dmx", "binary", g_ModelSteps},
    {"ked", "Kgui editor file", "ked", "keyvalues2", {}},
    {"kmks", "Make sheet file", "kmks", "keyvalues2", {}},
    {"mp_preprocess", "DMX Model Pipeline Preprocess File", "mpp", "keyvalues2", {}},
    {"mp_root", "DMX Model Pipeline Root Script File", "root", "keyvalues2", {}},
    {"mp_model", "DMX Model Pipeline Model Script File", "model", "keyvalues2", {}},
    {"mp_anim", "DMX Model Pipeline Animation Script File", "anim", "keyvalues2", {}},
    {"mp_physics", "DMX Model Pipeline Physics Script File", "physics", "keyvalues2", {}},
    {"mp_hitbox", "DMX Model Pipeline Hitbox Script File", "hitbox", "keyvalues2", {}},
    {"mp_materialgroup", "DMX Model Pipeline Material Group Script File", "materialgroup", "keyvalues2", {}},
    {"mp_keyvalues", "DMX Model Pipeline KeyValues Script File", "keyvalues", "keyvalues2", {}},
    {"mp_eyes", "DMX Model Pipeline Eyes Script File", "eyes", "keyvalues2", {}},
    {"mp_bonemask", "DMX Model Pipeline Bone Mask Script File", "bonemask", "keyvalues2", {}},
    {"ktex", "Texture Configuration File", "ktex", "keyvalues2", {}},
    {"world", "World Files", "kwrld", "binary", {}},
    {"worldnode", "World Node Files", "kwnod", "binary", {}},
    {"virtualvolumetexture", "Virual volume texture file", "kvtx", "binary", {}},
    {"kmap", "Brask Map File", "kmap", "binary", g_MapSteps},
    {"kanim", "Animation Configuration File", "kanim", "keyvalues2", {}},
    {"animflags", "Animation Bone Flags", "animflags", "keyvalues2_noids", {}},
};

void InstallDocumentFormats() {
    // Formats in the data model count as a sign that this has run. Formats added earlier by other
    // code would therefore keep everything below from being added as well.
    if (!g_pDataModel->GetFormats().empty()) return;
    for (const Importer& importer : GetImporters()) g_pDataModel->AddSerializer(MakeImporterSerializer(importer));
    g_pDataModel->AddLegacyFormats(GetFilmToolFormats());
    g_pDataModel->AddFormats(FORMATS);
}

// --- App system -----------------------------------------------------------------------------------------

static CDmSerializers s_Serializers;
// A const variable at namespace scope is local to its file by default; the extern declaration in
// the header makes this one visible elsewhere.
CDmSerializers* const g_pDmSerializers = &s_Serializers;

bool CDmSerializers::Connect(CreateInterfaceFn factory) {
    // Only tests that the file system can be had; the pointer isn't kept.
    if (factory(IFileSystem::VERSION, nullptr)) return true;
    Warning("DmSerializers needs the file system to function\n");
    return false;
}

// Compares the characters, not the pointers, so a copy of the version string matches too. The name
// must not be null.
void* CDmSerializers::QueryInterface(const char* name) { return std::string_view(name) == VERSION ? this : nullptr; }
