#pragma once
// What editors in this process have open. They save what they have in memory, whatever has become of the files since.

#include "morv0/strings.h"
#include "morv0/text.h"
#include "morv0/vector.h"

#include <unordered_map>

// Whether an editor has the file open.
bool IsOpenInEditor(TextView path);
// False when it is, with a line that asks to close it. For files that are about to change.
bool CheckClosed(TextView path, CBufferString& report);

// False when a document names the file that would go on doing so when it is saved, with a line that asks to close it.
// Maps follow a file by themselves. See CAssetsCache for when documents are asked.
bool CheckOpenReferrers(TextView name, CBufferString& report);

// The files that open documents name now. Nothing of it need be on disk.
class COpenReferences {
public:
    struct Referrer_t {
        CUtlString name; // of the document's file; what it is when it has none yet
        bool isMap;      // it follows moved files by itself
    };
    void Update(); // asks all documents
    const CUtlVector<Referrer_t>& GetReferrers(TextView name) const;

private:
    void Add(TextView name, const Referrer_t& referrer);
    void AddUnsavedMaps();
    void AddOtherDocuments();

    std::unordered_map<std::string, CUtlVector<Referrer_t>> m_Referrers; // by GetAssetNameKey
};
