#pragma once
// Brings the meshes of element files (dmx) into model documents, as they lie in the file. Other scenes need the host's
// importer, and can't be opened.

#include "modeldoc/compile.h"

class SceneMeshes final : public IModelDocMeshFileLoader {
public:
    int Load(const char* path, uint32_t loadMode, IModelDocErrorHandler* errors, int) override;
    const CModelDoc* GetDocument(int source) override { return m_Sources[source].get(); }
    void Release(int source) override { m_Sources[source].reset(); }

private:
    std::vector<std::unique_ptr<CModelDoc>> m_Sources;
};
