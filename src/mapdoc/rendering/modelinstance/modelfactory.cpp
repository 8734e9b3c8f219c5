#include "mapdoc/rendering/modelinstance/modelfactory.h"

#include "iface/globals.h"
#include "mapdoc/rendering/modelinstance/mapmodel.h"
#include "modeldata/resourcedata.h"
#include "morv0/logging.h"

std::unique_ptr<IMapModelInstance> CMapModelFactory::CreateModel(const char* name, CMapNode& owner, uint32_t flags,
                                                                 const char* defaultAnimation) {
    if (!g_pResourceSystem) return nullptr;
    const CStrongHandle<InfoForResourceTypeCModel> model = g_pResourceSystem->FindOrLoadResource(name, "Map");
    if (!GetResourceData(model)) {
        if (*name && m_Missing.insert(name).second) Warning("Can't load the model \"%s\"\n", name);
        return nullptr;
    }
    auto instance = std::make_unique<CTolmerModelInstance>(owner);
    instance->Init(flags, defaultAnimation);
    instance->SetModel(model);
    return instance;
}
