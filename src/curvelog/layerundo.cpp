/*
 * Undo records for a log's layers: one that was added, the open sides of one, and several that
 * were merged. A record finds its log or layer by handle at each call and does nothing when it is
 * gone. Between calls it holds what the log lacks at that moment, so Undo and Redo pass layers or
 * flags back and forth. Records of sides and merges copy the old state in their constructors and
 * must be made before the change.
 */
#include "layerundo.h"

#include "datamodel/change.h"
#include "visit.h"

void CUndoLayerAdded::Undo() {
    CDmeLog* log = g_pDataModel->GetElement<CDmeLog>(m_hLog);
    const CDmeLogLayer* layer = log ? log->GetTopLayer() : nullptr;
    if (!layer || !CanChange(*log->m_Layers.GetAttribute())) return;
    // Taken before the removal: afterwards the top layer would be another one.
    m_hLayer = layer->GetHandle();
    log->RemoveTopLayer();
    g_pDataModel->HideElement(m_hLayer);
}

void CUndoLayerAdded::Redo() {
    CDmeLog* log = g_pDataModel->GetElement<CDmeLog>(m_hLog);
    // The reference is empty unless Undo went through, so a Redo after a refused Undo can't add
    // the layer twice.
    if (!m_hLayer.Get() || !log || !CanChange(*log->m_Layers.GetAttribute())) return;
    g_pDataModel->ShowElement(m_hLayer);
    log->AddLayer(g_pDataModel->GetElement<CDmeLogLayer>(m_hLayer));
    m_hLayer = DmElementHandle_t();
}

std::string CUndoLayerAdded::GetDescWithValue() const {
    const CDmeLog* log = g_pDataModel->GetElement<CDmeLog>(m_hLog);
    const int count = log ? log->m_Layers.Count() : 0;
    if (count == 0) return CUtlString::CreateFormatted("addlayer: log %p lc[%d], layer NULL", (const void*)log, count);
    return CUtlString::CreateFormatted(
        "addlayer: log %p lc[%d], layer %p", (const void*)log, count, (const void*)log->GetTopLayer());
}

void CUndoLayerSides::Undo() {
    auto* layer = g_pDataModel->GetElement<CDmeLogLayer>(m_hLayer);
    if (!layer) return;
    // A swap serves both directions, which is why Redo just calls Undo: with true in the layer and
    // false here, they trade places each time.
    std::swap(layer->m_bLeftInfinite, m_bLeftInfinite);
    std::swap(layer->m_bRightInfinite, m_bRightInfinite);
}

CUndoFlattenLayers::CUndoFlattenLayers(const CDmeLog& log, float tolerance, int flags, int baseLayer)
    : m_hLog(log.GetHandle()), m_flTolerance(tolerance), m_nFlags(flags), m_nBaseLayer(baseLayer) {
    Capture(log);
}

void CUndoFlattenLayers::Capture(const CDmeLog& log) {
    const CDmeLogLayer* base = log.GetLayer(m_nBaseLayer);
    // Also keeps the iterator sum below within the list when the base index is outside the stack.
    if (!base) return;
    m_pBaseKeys = base->CreateSampleData();
    WithLayer(*base, [this](const auto& layer) { m_BaseCompressed = layer.m_Compressed; });
    m_bBaseLeftInfinite = base->m_bLeftInfinite;
    m_bBaseRightInfinite = base->m_bRightInfinite;
    // With base layer 1 in a stack of four, this keeps layers 2 and 3.
    m_RemovedLayers.assign(log.m_Layers.begin() + m_nBaseLayer + 1, log.m_Layers.end());
}

// Only in the state in which the flattening left the log. When that has changed, or can't change now, the record keeps
// its layers.
void CUndoFlattenLayers::Undo() {
    CDmeLog* log = g_pDataModel->GetElement<CDmeLog>(m_hLog);
    CDmeLogLayer* base = log ? log->GetLayer(m_nBaseLayer) : nullptr;
    if (!base || log->GetTopLayerIndex() != m_nBaseLayer) return;
    // Both are asked before the first write, so that the base layer can't get its old keys back
    // without the layers above it.
    if (!CanChange(*log->m_Layers.GetAttribute()) || !base->CanChangeKeys()) return;
    base->ApplySampleData(m_pBaseKeys);
    WithLayer(*base, [this](auto& layer) {
        if (m_BaseCompressed.empty()) return;
        layer.m_Compressed = m_BaseCompressed;
        layer.m_Values.RemoveAll();
    });
    base->m_bLeftInfinite = m_bBaseLeftInfinite;
    base->m_bRightInfinite = m_bBaseRightInfinite;
    for (const CDmUndoRef& layer : m_RemovedLayers) log->m_Layers.AddToTail(layer);
    // An empty list marks the record as undone, which Redo checks.
    m_RemovedLayers.clear();
}

void CUndoFlattenLayers::Redo() {
    CDmeLog* log = g_pDataModel->GetElement<CDmeLog>(m_hLog);
    if (!log || !m_RemovedLayers.empty()) return; // it wasn't undone
    // Taken anew, since Undo has given the layers away and the next Undo needs them.
    Capture(*log);
    log->FlattenLayers(m_flTolerance, m_nFlags, m_nBaseLayer);
    if (log->GetTopLayerIndex() != m_nBaseLayer) m_RemovedLayers.clear(); // refused: the log still has them
}

std::string CUndoFlattenLayers::GetDescWithValue() const {
    const CDmeLog* log = g_pDataModel->GetElement<CDmeLog>(m_hLog);
    return CUtlString::CreateFormatted("flatten log %p lc[%d]", (const void*)log, int(m_RemovedLayers.size()) + 1);
}
