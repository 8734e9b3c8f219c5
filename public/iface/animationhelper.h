#pragma once
// Plays sequences and animation graphs on a model that tools show.

#include "common/resourcehandle.h"
#include "mathlib/matrix.h"
#include "modeldata/poseoutput.h"

#include <memory>

class IAnimationHelper {
public:
    virtual ~IAnimationHelper() = default;

    virtual void SetModel(const CResourceHandle& model) = 0;
    virtual void PlaySequence(int32_t sequence) = 0; // from its beginning, again and again
    // Null: the sequence plays again. False when the graph can't run on the model; then nothing changes.
    virtual bool SetAnimGraph(const CResourceHandle& graph) = 0;
    virtual bool HasAnimGraph() const = 0;
    // Values are read as the parameter's type has them. False when the graph has no such parameter.
    virtual bool SetAnimGraphParameter(const char* name, const char* value) = 0;
    virtual std::vector<std::string> GetAnimGraphParameterValues(const char* name) const = 0; // those to choose from

    // Returns where the animation has led the root since its loop began.
    virtual matrix3x4_t Update(float seconds, int32_t lod) = 0;
    virtual ModelPoseOutput_t GetAnimationOutput() const = 0; // until the next update

    // What the graph gives the model's materials now, by the tokens of their attributes.
    using MaterialAttributes = std::vector<std::pair<CUtlStringToken, Vector4D>>;
    virtual MaterialAttributes GetMaterialAttributes() const { return {}; }
};

class IAnimationSystemUtils {
public:
    static constexpr const char* VERSION = "AnimationSystemUtils_001";

    // Null for a model that isn't loaded.
    virtual std::unique_ptr<IAnimationHelper> CreateAnimationHelper(const CResourceHandle& model) = 0;

protected:
    ~IAnimationSystemUtils() = default;
};
