#pragma once
// What the running game tells the tools.

#include "morv0/strings.h"
#include "morv0/vector.h"

class IToolService {
public:
    static constexpr const char* VERSION = "ToolService_001";

    // The class that an entity of this class is really made of; null for an unknown one.
    virtual const char* GetLinkedEntityClass(const char* className) = 0;
    // What hitboxes of models may belong to: a name for each number.
    virtual void GetHitboxGroups(CUtlVector<int32_t>& /*groups*/, CUtlVector<CUtlString>& /*names*/) {}
    // Classes of animation events that the game has code for.
    virtual void GetAnimEventClasses(CUtlVector<CUtlString>& /*names*/) {}
    // What characters of this class can do; "": all that there is.
    virtual void GetNPCAbilities(const char* /*subclass*/, CUtlVector<CUtlString>& /*names*/) {}

protected:
    ~IToolService() = default;
};
