/*
 * Answers what the game is called and how it is configured from the host's workspace, which it
 * only refers to: the host must outlive it, and the returned pointers belong to the workspace.
 */
#include "standin/application.h"

#include "standin/host.h"

namespace {

class Application final : public IApplication {
public:
    explicit Application(StandInHost& host) : m_Workspace(host.GetWorkspace()) {}

    const char* GetGameName() override { return m_Workspace.mods.empty() ? "" : m_Workspace.mods[0].name.c_str(); }
    KeyValues* GetGameConfig() override { return m_Workspace.gameInfo.get(); }
    bool WantsLoadFailures() override { return true; }

private:
    const Workspace& m_Workspace;
};

} // namespace

std::shared_ptr<IApplication> MakeApplication(StandInHost& host) { return std::make_shared<Application>(host); }
