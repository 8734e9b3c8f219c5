#pragma once
// The smart props that open maps use. Each file is read once, and again when somebody needs it after it has changed.

#include "common/resourcename.h"

#include <memory>

class CSmartPropDefinition;

// Whoever holds one keeps it, also when the file changes. Null, after a warning, when there is no such file.
std::shared_ptr<const CSmartPropDefinition> FindSmartPropDefinition(TextView name);

// Map nodes that hold a definition hear of it when they need another one: their file has changed, or one that it uses.
class ISmartPropUser {
public:
    virtual const char* GetSmartPropName() const = 0;
    virtual const CSmartPropDefinition* GetCurrentDefinition() const = 0; // null: none was found
    virtual void ReloadDefinition() = 0;

protected:
    ~ISmartPropUser() = default;
};
