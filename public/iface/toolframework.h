#pragma once
// The host's editors.

#include "morv0/vector.h"

#include <cstdint>

class IAsset;
class KeyValues3;

using ToolId_t = uint8_t;
inline constexpr ToolId_t INVALID_TOOL_ID = 255;

class IToolFramework2 {
public:
    static constexpr const char* VERSION = "ToolFramework2_002";

    // INVALID_TOOL_ID when there is no tool of that name, or none for that asset.
    virtual ToolId_t FindTool(const char* name) = 0;
    virtual ToolId_t FindToolForAsset(IAsset* asset) = 0;
    // Brings the tool to the front. `parameters` is a table that the tool knows, such as "model_name".
    virtual bool ActivateTool(ToolId_t tool, const KeyValues3& parameters) = 0;
    virtual bool OpenAssets(ToolId_t tool, const CUtlVector<IAsset*>& assets) = 0;

protected:
    ~IToolFramework2() = default;
};
