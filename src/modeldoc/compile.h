#pragma once
// What nodes do when their model is compiled: they make the nodes and the data that they stand for.
//
// Whoever compiles a model works on a copy of the document, as modelload does. It asks each node, and those that this
// makes, by PrepareCompile and then by GenerateData, in the order of the stages that their types name (nodetype.h).

#include "iface/modeldocutils.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"

#include <map>

enum ModelDocCompileStatus_t : int {
    MODELDOC_COMPILE_NOTHING = 0, // there is nothing to do
    MODELDOC_COMPILE_PRODUCED = 1,
    MODELDOC_COMPILE_DONE = 2,
    MODELDOC_COMPILE_NOT_POSSIBLE = 3, // the node stays as it is
    MODELDOC_COMPILE_FAILED = 4,
};

enum ModelDocLoadMode_t : int {
    MODELDOC_LOAD_MESHES = 1,
    MODELDOC_LOAD_ANIMATIONS = 2,
    MODELDOC_LOAD_GEOMETRY_CACHE = 4,
};

// An open file; released at the end.
class CModelDocCompileSource {
public:
    CModelDocCompileSource(IModelDocMeshFileLoader& files, const char* path, uint32_t loadMode,
                           CModelDocErrorList* errors = nullptr)
        : m_Files(files), m_nSource(files.Load(path, loadMode, errors)) {}
    ~CModelDocCompileSource() {
        if (m_nSource >= 0) m_Files.Release(m_nSource);
    }
    CModelDocCompileSource(const CModelDocCompileSource&) = delete;

    const CModelDoc* GetDocument() const { return m_nSource >= 0 ? m_Files.GetDocument(m_nSource) : nullptr; }

private:
    IModelDocMeshFileLoader& m_Files;
    const int m_nSource;
};

// How far modifiers have turned and moved bones of the model in their bind pose, by their names.
using ModelDocBoneOffsets_t = std::map<CUtlString, CTransform, NoCaseLess>;

// What a node has made.
struct ModelDocCompileExpansion {
    const char* m_pModelPath = "";
    const ModelDocBoneOffsets_t* m_pRealignedBones = nullptr; // which animations of files counteract
    CModelDocErrorList* m_pErrors = nullptr;                  // null: nobody reads them
    bool m_bProduced = false;
    bool m_bTreeChanged = false; // nodes have other parents now
    CUtlVector<CModelDocNode*> m_Nodes = {};
    CUtlString m_Name = {};                     // of what was expanded
    CUtlVector<CUtlString> m_Dependencies = {}; // files that the result depends on

    CModelDocErrorList& GetErrors(); // one that nobody reads, when the host has none

    // A new node for what `maker` stands for. Null, and an error, when the document can't have it.
    template <class Node> Node* Create(CModelDocNode& maker, const char* name = "", CModelDocNode* parent = nullptr) {
        return static_cast<Node*>(Create(Node::s_classInfo.Name(), maker, name, parent));
    }
    CModelDocNode* Create(const ModelDocClassID& type, CModelDocNode& maker, const char* name, CModelDocNode* parent);
    // Makes the node that takes another one's place. It has that one's name at once, or `name` when there is none, and
    // gets the children when it is produced.
    template <class Node>
    Node* Replace(CModelDocNode& replaced, CModelDocNode* parent = nullptr, const char* name = "") {
        return static_cast<Node*>(Replace(Node::s_classInfo.Name(), replaced, parent, name));
    }
    CModelDocNode* Replace(const ModelDocClassID& type, CModelDocNode& replaced, CModelDocNode* parent,
                           const char* name);
    ModelDocCompileStatus_t Produce(CModelDocNode* node);

    CModelDocNode *m_pReplaced = nullptr, *m_pReplacement = nullptr; // the last
};
