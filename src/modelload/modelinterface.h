#pragma once
// A model as a host loads it: by the class "CModelResource" of the schema, of which it makes an object for each model.

#include "morv0/strings.h"

#include <string_view>

class IModelResource {
public:
    virtual ~IModelResource() = default;

    // Makes the model of its stored document. False, with the reason, when that can't be. Asks the host for the model's
    // materials and files, and may take a second.
    virtual bool Load(std::string_view text, const char* name, CUtlString* error) = 0;

    virtual void* GetData() = 0; // of the resource: a CModel, and null until it is loaded
};
