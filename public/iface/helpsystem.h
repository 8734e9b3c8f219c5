#pragma once
// Shows the user help for classes of the game and their keys.

class CFGDGameData;

class IHelpSystem {
public:
    static constexpr const char* VERSION = "HelpSystem_001";

    // What there is help for: entities of maps, or game data of models. It lives until the module is disconnected.
    virtual void AddGameData(const CFGDGameData& gameData) = 0;

protected:
    ~IHelpSystem() = default;
};
