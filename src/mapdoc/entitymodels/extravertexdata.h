#pragma once
// What painting and light baking give the vertices of an entity's model. It is saved with the entity, in the attribute
// "extra_vertex_data".

#include "mapdoc/mapnode.h"
#include "movieobjects/vertexdata.h"

class CDmExtraVertexStream : public CDmElement { // of one draw call
public:
    FIELDS(CDmExtraVertexStream)
    FIELD(CDmMemberVar<int>, m_nDrawCallIndex, 0, .key = "m_nDrawCallIndex") // in its mesh
    FIELD(CDmMemberVar<int>, m_nMeshIndex, 0, .key = "m_nMeshIndex")
    FIELD(CDmMemberElement<CDmeVertexData>, m_VertexData, {}, .key = "m_pVertexData",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    // A counter for each field, which goes up with every change.
    FIELD(CDmMemberArray<uint64_t>, m_FieldDataStates, {}, .key = "m_nFieldDataStates")
    END_FIELDS
};

class CDmExtraVertexData : public CDmElement {
public:
    FIELDS(CDmExtraVertexData)
    FIELD(CDmMemberElementArray<CDmExtraVertexStream>, m_ExtraStreams, {}, .key = "m_ExtraStreams",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    END_FIELDS

    CDmExtraVertexStream* FindStream(int mesh, int drawCall) const; // null when there is none
};

// Null when there is none, and for data of an old form that nobody can read any more.
CDmExtraVertexData* GetExtraVertexData(const CMapNode& node);

// One value for each vertex of the draw call. False when the name can't be used.
bool SetExtraVertexField(CMapNode& node, int mesh, int drawCall, const char* name, std::span<const Vector4D> values);
// Nothing: there is no such field.
std::optional<std::span<const Vector4D>> GetExtraVertexField(const CMapNode& node, int mesh, int drawCall,
                                                             const char* name);
bool RemoveExtraVertexField(CMapNode& node, int mesh, int drawCall, const char* name); // false: there was none
// After the model has changed: keeps what fits the number of vertices. `count` says it for a draw call, or -1.
void DropMismatchedStreams(CMapNode& node, const std::function<int(int mesh, int drawCall)>& count);
