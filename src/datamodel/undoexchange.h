#pragma once
// Undo for what isn't kept in elements, such as a document's selection.

#include "datamodel/undo.h"

#include <functional>

// Undo and redo are the same step: `exchange` swaps the state that holds with the one that was kept. It must not count
// on the owner of the state, which may end before the undo list.
class CUndoExchange final : public IUndoElement {
public:
    CUndoExchange(const char* desc, std::function<void()> exchange) : m_pDesc(desc), m_Exchange(std::move(exchange)) {}
    void Undo() override { m_Exchange(); }
    void Redo() override { m_Exchange(); }
    const char* GetDesc() const override { return m_pDesc; }

private:
    const char* const m_pDesc;
    const std::function<void()> m_Exchange;
};
