#pragma once
// Holds copies of what the user has copied, until the next copy or the program's end. It outlives the maps.

#include "mapdoc/selection/selection.h"

class CTolmerClipboard {
public:
    CTolmerClipboard();

    // Replaces what it had. The matrix is the frame in which the user works, as that of a face.
    void Copy(const CSelection& selection, const matrix3x4_t& frame = g_MatrixIdentity);
    bool IsEmpty() const;
    // In the same place of that frame, or of another one.
    CUtlVector<CMapNode*> Paste(CMapDoc& document, const matrix3x4_t& frame, CMapNode* parent = nullptr);
    CUtlVector<CMapNode*> Paste(CMapDoc& document) { return Paste(document, m_Frame); }

    const AABB_t& GetBounds() const { return m_Bounds; }           // of the copied selection, in the world
    const AABB_t& GetLocalBounds() const { return m_LocalBounds; } // and in the frame
    const matrix3x4_t& GetFrame() const { return m_Frame; }
    MapSelectionMode GetMode() const { return m_nMode; } // in which it was copied

private:
    // What copied instances show, with the node that it is a copy of. What is below it comes after it.
    struct Target {
        uint64_t original; // CMapNode::m_nReferenceID
        DmElementHandle_t copy;
        bool isBelow;
    };
    CMapDoc m_Document;
    std::vector<DmElementHandle_t> m_Nodes;
    std::vector<Target> m_Targets;
    std::string m_SourceFile; // of the map in which it was copied
    AABB_t m_Bounds, m_LocalBounds;
    matrix3x4_t m_Frame;
    MapSelectionMode m_nMode = MapSelectionMode::Groups;
};

CTolmerClipboard& GetTolmerClipboard(); // of the editor
