#pragma once
// What the host's editor keeps in a model file beside the nodes. While a document is saved or loaded, the transfer
// context has these services.

#include "schemalib/transfer.h"

class CModelDoc;

class IModelDocExtraDataSave {
public:
    static constexpr uint32_t kID = TransferInterfaceID("MDDS");
    virtual KeyValues3* AddExtraData(int* index) = 0; // a new value, and where the loader finds it

protected:
    ~IModelDocExtraDataSave() = default;
};

class IModelDocExtraDataLoad {
public:
    static constexpr uint32_t kID = TransferInterfaceID("MDDL");
    virtual const KeyValues3* GetExtraData(int index) = 0; // null when there is none

protected:
    ~IModelDocExtraDataLoad() = default;
};

struct ModelDocLoad_t {
    static constexpr uint32_t kID = TransferInterfaceID("MDLD");
    CModelDoc* m_pDocument;
    std::shared_ptr<const CKeyValues3Context> m_pFile; // nodes keep what they don't know
};
