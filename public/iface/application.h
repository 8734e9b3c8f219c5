#pragma once
// The running host and the game whose content is opened.

class KeyValues;

class IApplication {
public:
    static constexpr const char* VERSION = "KApplication001";

    // The active mod's name, as tools take it on their command lines.
    virtual const char* GetGameName() = 0;
    // The parsed gameinfo.gi, or null when it is missing or can't be read.
    virtual KeyValues* GetGameConfig() = 0;
    // Whether files that fail to load are to be reported with IFileSystem::NotifyLoadFailed.
    virtual bool WantsLoadFailures() = 0;

protected:
    ~IApplication() = default;
};
