#include "modeldoc/errorlist.h"
#include "modelload/loadedmodel.h"

std::shared_ptr<const LoadedModel_t> LoadModel(const CModelDoc&, const char* path, IModelDocMeshFileLoader&,
                                               CModelDocErrorList& errors) {
    errors.ReportError(nullptr, "%s: models can't be loaded yet", path);
    return nullptr;
}

std::shared_ptr<const LoadedModel_t> FindLoadedModel(const CStrongHandle<InfoForResourceTypeCModel>&) {
    return nullptr;
}
