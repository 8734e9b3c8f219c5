#pragma once
// What undo keeps of changes of a log's stack of layers.

#include "curvelog/log.h"

// A layer that came on top.
class CUndoLayerAdded final : public IUndoElement {
public:
    explicit CUndoLayerAdded(const CDmeLog& log) : m_hLog(log.GetHandle()) {}
    void Undo() override;
    void Redo() override;
    const char* GetDesc() const override { return "AddNewLayer"; }
    std::string GetDescWithValue() const override;

private:
    const DmElementHandle_t m_hLog;
    CDmUndoRef m_hLayer; // while it isn't in the log
};

// Whether a layer is open at its sides.
class CUndoLayerSides final : public IUndoElement {
public:
    explicit CUndoLayerSides(const CDmeLogLayer& layer)
        : m_hLayer(layer.GetHandle()), m_bLeftInfinite(layer.m_bLeftInfinite),
          m_bRightInfinite(layer.m_bRightInfinite) {}
    void Undo() override;
    void Redo() override { Undo(); }
    const char* GetDesc() const override { return "SetInfinite"; }

private:
    const DmElementHandle_t m_hLayer;
    bool m_bLeftInfinite, m_bRightInfinite; // in the other state
};

// Layers that were merged into the one below them.
class CUndoFlattenLayers final : public IUndoElement {
public:
    CUndoFlattenLayers(const CDmeLog& log, float tolerance, int flags, int baseLayer);
    void Undo() override;
    void Redo() override;
    const char* GetDesc() const override { return "FlattenLayers"; }
    std::string GetDescWithValue() const override;

private:
    void Capture(const CDmeLog& log);

    const DmElementHandle_t m_hLog;
    const float m_flTolerance;
    const int m_nFlags, m_nBaseLayer;
    std::vector<CDmUndoRef> m_RemovedLayers; // the lowest first
    std::unique_ptr<CLogLayerSampleData> m_pBaseKeys;
    CUtlBinaryBlock m_BaseCompressed; // their values, if the layer had them so
    bool m_bBaseLeftInfinite = false, m_bBaseRightInfinite = false;
};
