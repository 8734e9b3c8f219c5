#pragma once
// What tools copy and paste: trees that say what was copied. The value "text" of the first one is on the system's
// clipboard too, for other programs.

#include "morv0/keyvalues.h"

#include <vector>

// Told before copied trees go: elements that they name may be needed no longer.
class IDmClipboardCleanup {
public:
    virtual void OnClipboardEmptied(const std::vector<KeyValues>& data) = 0;

protected:
    ~IDmClipboardCleanup() = default;
};

class CDmClipboard {
public:
    CDmClipboard() = default;
    CDmClipboard(const CDmClipboard&) = delete;
    ~CDmClipboard() { Clear(); } // the system's clipboard stays

    void Empty(); // and the system's
    void SetData(std::vector<KeyValues> data, IDmClipboardCleanup* cleanup = nullptr);
    void AddData(KeyValues data);
    bool HasData() const { return !m_Data.empty(); }
    // When nothing was copied here, the text that another program has copied, as the "text" of a tree "ClipBoard".
    std::vector<KeyValues> GetData() const;

private:
    void Clear();

    std::vector<KeyValues> m_Data;
    IDmClipboardCleanup* m_pCleanup = nullptr;
};

CDmClipboard& GetDmClipboard(); // that all tools share
