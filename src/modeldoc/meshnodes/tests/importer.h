/*
 * Lets tests load mesh files from documents kept in memory, and gives them helpers to make a mesh
 * node and to read messages as text. A test fills the document that AddFile returns, the code
 * under test gets it through Load and GetDocument, and m_nOpen is back at 0 when each successful
 * Load had its Release.
 */
#pragma once
// Stands in for the host's import of files with meshes.

#include "meshprocessing/tests/gridmesh.h"
#include "modeldoc/compile.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/tests/testdocument.h"

#include <map>

class TestImporter final : public IModelDocMeshFileLoader {
public:
    // Adding a path again replaces its document, and references to the old one are then invalid.
    CModelDoc& AddFile(const char* path) { return *(m_Files[path] = std::make_unique<CModelDoc>(MODELDOC_NO_UNDO)); }

    int Load(const char* path, uint32_t loadMode, IModelDocErrorHandler*, int) override {
        // The handle is the place in the sorted map, so files must be added before any is open:
        // with "crate.fbx" at 0, a later "a.fbx" would move it to 1. An unknown path gives -1 and
        // doesn't count as open.
        const auto found = m_Files.find(path);
        if (found == m_Files.end()) return -1;
        m_nLastMode = int(loadMode);
        ++m_nOpen;
        return int(std::distance(m_Files.begin(), found));
    }
    const CModelDoc* GetDocument(int source) override { return std::next(m_Files.begin(), source)->second.get(); }
    void Release(int) override { --m_nOpen; }

    std::map<std::string, std::unique_ptr<CModelDoc>> m_Files;
    int m_nOpen = 0, m_nLastMode = 0;
};

// A grid with this many squares and a material of the same name as the mesh.
inline CModelDocMesh* AddMesh(CModelDoc& document, const char* name, int columns) {
    auto* node = document.Create<CModelDocMesh>(name, document.GetRootNode());
    GridMesh mesh(columns, 1);
    mesh.SetMaterialName(0, name);
    *node->GetMeshDataForModify() = mesh;
    return node;
}

inline std::string GetMessages(const CModelDocErrorList& errors) {
    std::string text;
    // Errors come before warnings, whatever order they were reported in.
    for (const auto* list : {&errors.m_Errors, &errors.m_Warnings})
        for (const ModelDocErrorEntry_t& entry : *list) text += entry.m_Text + "\n";
    return text;
}
