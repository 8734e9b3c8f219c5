/*
 * Loads a model by name and gives the caller an instance tied to its node, or null if that fails.
 * A node whose model can't be loaded is noted with ShowWhenWritten, and its helpers are rebuilt
 * when the model appears.
 */
#include "mapdoc/rendering/modelinstance/modelfactory.h"

#include "iface/globals.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/missingresources.h"
#include "mapdoc/rendering/modelinstance/mapmodel.h"
#include "modeldata/resourcedata.h"
#include "morv0/logging.h"

// Some models are made after the nodes that show them.
static void ShowWrittenModel(CMapNode& node) {
    node.RebuildHelpers();
    node.RequestProceduralUpdate(); // what it generates may show the model
}

CMapModelFactory::CMapModelFactory() { g_pMapModelFactory = this; }

CMapModelFactory::~CMapModelFactory() { g_pMapModelFactory = nullptr; }

std::unique_ptr<IMapModelInstance> CMapModelFactory::CreateModel(const char* name, CMapNode& owner, uint32_t flags,
                                                                 const char* defaultAnimation) {
    if (!g_pResourceSystem) return nullptr;
    const CStrongHandle<InfoForResourceTypeCModel> model = g_pResourceSystem->FindOrLoadResource(name, "Map");
    if (!GetResourceData(model)) {
        // An empty name returns null without a warning or a note.
        if (*name && ShowWhenWritten(name, owner, &ShowWrittenModel)) Warning("Can't load the model \"%s\"\n", name);
        return nullptr;
    }
    auto instance = std::make_unique<CTolmerModelInstance>(owner);
    // Comes before SetModel, so that the flags are known when the model arrives.
    instance->Init(flags, defaultAnimation);
    instance->SetModel(model);
    return instance;
}
