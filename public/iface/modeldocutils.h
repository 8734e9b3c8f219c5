#pragma once
// What the host knows about kinds of models, and its import of scenes.

#include <cstdint>

class CModelDoc;
class IModelDocErrorHandler;

// Brings scene files into model documents of their own. Meshes are "Mesh" nodes below the root; bones, attachments,
// morph controls and rules are in their lists. Animations are "Anim" nodes, one a take.
class IModelDocMeshFileLoader {
public:
    // `flags` are of ModelDocLoadMode_t, `errors` may be null. -1 on failure. The last argument is always 0.
    virtual int Load(const char* path, uint32_t flags, IModelDocErrorHandler* errors, int reserved = 0) = 0;
    virtual const CModelDoc* GetDocument(int handle) = 0; // until the handle is released
    virtual void Release(int handle) = 0;                 // -1 may be released, too

protected:
    ~IModelDocMeshFileLoader() = default;
};

class IModelDocUtils {
public:
    static constexpr const char* VERSION = "ModelDocUtils001";

    // A yes-or-no attribute of an archetype, which models name in "model_archetype".
    virtual bool GetArchetypeAttribute(const char* archetype, const char* attribute) = 0;
    virtual IModelDocMeshFileLoader* GetMeshFileLoader() = 0; // null: the host has none

protected:
    ~IModelDocUtils() = default;
};
