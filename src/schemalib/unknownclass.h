#pragma once
// Lets a document keep objects of classes that aren't known. Without this service, a pointer to one becomes null and
// is an error.

#include "schemalib/transfer.h"

struct ClassInfo;

class IKV3TransferInterface_UnknownClass {
public:
    static constexpr uint32_t kID = TransferInterfaceID("UNKC");
    // The class to make an object of instead, which derives from the declared one; null when there is none.
    virtual const ClassInfo* FindSubstitute(const ClassInfo& declaredClass) = 0;

protected:
    ~IKV3TransferInterface_UnknownClass() = default;
};
