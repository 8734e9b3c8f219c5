/*
 * Wraps the text of some operations in a stack, a file and a list, loads that as a document, and
 * runs it on a mesh. Load comes first, since Run and Selected use the pointers it sets. These
 * point into the document, and another Load replaces it. Bones pile up from run to run, while
 * messages start anew.
 */
#pragma once
// Runs mesh operations that stand in a document as text.

#include "meshprocessing/tests/gridmesh.h"
#include "modeldoc/meshoperations/stack.h"
#include "modeldoc/tests/testdocument.h"

class MeshOperations : public ModelDocTest {
protected:
    // The operations stand below a stack. Each is "_class = "…" key = value …" with its children.
    void Load(const std::string& operations, const char* stackSettings = "") {
        CUtlString error;
        const std::string stack = "{ _class = \"Mesh Operation Stack\" " + std::string(stackSettings) +
                                  " children = [ " + operations + " ] }";
        const std::string file = "{ _class = \"RenderMeshFile\" name = \"file\" children = [ " + stack + " ] }";
        m_Document = std::make_unique<CModelDoc>();
        // These assertions return from the function when they fail, which is why it has to be
        // void.
        ASSERT_TRUE(
            m_Document->LoadFromText(ModelText("{ _class = \"RenderMeshList\" children = [ " + file + " ] }"), &error))
            << error;
        CModelDocNode* node = m_Document->FindNodeByName(NAMES_RENDER_MESH, "file");
        ASSERT_TRUE(node && node->GetChildCount() == 1);
        m_pStack = dynamic_cast<CModelDocMeshModifier_MeshOpStack*>(node->GetChild(0));
        m_pLast = m_pStack;
        // Follows the last child downwards, so an operation nested in a selecting one is the one
        // found. The nodes on this path have to be mesh operations, as the cast gives null for
        // others.
        while (m_pLast->GetChildCount() > 0)
            m_pLast = dynamic_cast<CModelDocBaseParametricMeshOp*>(m_pLast->GetChild(m_pLast->GetChildCount() - 1));
    }
    void Run(CPolygonMeshData& mesh) {
        m_Errors = {};
        // Starts at the file above the stack, so the stack is run as one of the file's modifiers.
        ApplyMeshModifiers(*m_pStack->GetParent(), mesh, m_Bones, m_Errors);
    }
    // Errors come before warnings, whatever their order in time, each with a line end; without any
    // the text is empty.
    std::string Messages() const {
        std::string text;
        for (const auto* list : {&m_Errors.m_Errors, &m_Errors.m_Warnings})
            for (const ModelDocErrorEntry_t& entry : *list) text += entry.m_Text + "\n";
        return text;
    }
    // Of the last operation: "4 vertices, 0 edges, 1 faces".
    std::string Selected() const {
        const MeshOpSelection_t& selection = m_pLast->GetSelection();
        return CUtlString::CreateFormatted("%d vertices, %d edges, %d faces",
                                           selection.m_Vertices.Count(),
                                           selection.m_Edges.Count(),
                                           selection.m_Faces.Count());
    }

    std::unique_ptr<CModelDoc> m_Document;
    CModelDocMeshModifier_MeshOpStack* m_pStack = nullptr;
    CModelDocBaseParametricMeshOp* m_pLast = nullptr;
    CBoneList m_Bones;
    CModelDocErrorList m_Errors;
};
