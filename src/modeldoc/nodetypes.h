#pragma once
// The registry of node types: what the rows say, worked out for the features of a game.

#include "modeldoc/nodetype.h"
#include "toolattr/attributetable.h"

#include <deque>
#include <map>

class CModelDocNodeTypes {
public:
    explicit CModelDocNodeTypes(uint32_t features);
    ~CModelDocNodeTypes();
    CModelDocNodeTypes(const CModelDocNodeTypes&) = delete;
    void MakeDefaults(); // needs the library to be initialised

    std::span<const ModelDocNodeTypeInfo_t* const> GetTypes() const { return m_Registered; }
    const ModelDocNodeTypeInfo_t* Find(CUtlStringToken type) const; // null when the game doesn't have it

private:
    std::deque<ModelDocNodeTypeInfo_t> m_All; // also those that the game doesn't have: they are bases of others
    std::vector<const ModelDocNodeTypeInfo_t*> m_Registered;
    std::map<CUtlStringToken, const ModelDocNodeTypeInfo_t*> m_ByName; // the same
};

// "ANIMGRAPH;acl" or "animgraph acl" as ModelDocFeatures_t. Unknown words mean nothing.
uint32_t ParseModelDocFeatures(std::string_view words, std::string_view gameName);

// Stands for a type that this version or game doesn't have, so that its nodes survive. Callable from any thread.
const ModelDocNodeTypeInfo_t& GetUnknownModelDocNodeType(const char* name);

// A new node of a concrete type, in no document.
CModelDocNode* CreateModelDocNode(const ModelDocNodeTypeInfo_t& type);

extern const ToolAttrFamily kModelNodeAttributes;
