#pragma once
// Bytes that travel with the map for another tool or the game. The editor doesn't know what they mean.

#include "mapdoc/mapnode.h"

class CMapOpaqueDataBlob : public CMapNode {
public:
    FIELDS(CMapOpaqueDataBlob)
    FIELD(CDmMemberArray<uint8_t>, m_Data, {}, .key = "data")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Path, {}, .key = "path") // the file that they become
    END_FIELDS

    // The bytes, and beside them where the node stands.
    void SerializeAuxiliaryDataFiles(std::vector<MapAuxiliaryFile_t>& files) const override;
    CUtlString GetDisplayName() const override;
};
