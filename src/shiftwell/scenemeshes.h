#pragma once
// Brings the meshes of element files (dmx) into model documents, as they lie in the file. Other scenes need the host's
// importer, and can't be opened.

#include "modeldoc/compile.h"

class SceneMeshes final : public IModelDocCompileContext {
public:
    int OpenSource(const char* path, int loadMode, CModelDocErrorList* errors) override;
    const CModelDoc* GetDocument(int source) override { return m_Sources[source].get(); }
    void ReleaseSource(int source) override { m_Sources[source].reset(); }

private:
    std::vector<std::unique_ptr<CModelDoc>> m_Sources;
};
