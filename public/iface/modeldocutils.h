#pragma once
// What the host knows about kinds of models.

class IModelDocUtils {
public:
    static constexpr const char* VERSION = "ModelDocUtils001";

    // A yes-or-no attribute of an archetype, which models name in "model_archetype".
    virtual bool GetArchetypeAttribute(const char* archetype, const char* attribute) = 0;

protected:
    ~IModelDocUtils() = default;
};
