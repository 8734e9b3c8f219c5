#pragma once
// What is known of files and assets holds for one connection to a host, and for one of its workspaces. The host may
// leave, come back or open another workspace whenever its code runs: between two operations, and while a box, a menu or
// a progress window lets events through.

// Makes c:/ the folder of the workspace that the host has now.
void OpenHostWorkspace();
void CloseHostWorkspace();
// Whether the host has another one by now, or has its first one only now. It doesn't tell, so whoever begins an
// operation asks.
bool HasHostChangedWorkspace();

// For windows, runs and whoever else works with one host from beginning to end.
class UsesHost {
public:
    virtual ~UsesHost() = default;

    // Whether the host has left since this was made. It may be back: what it had made for us is gone all the same.
    bool HasHostLeft() const;
    // The same, or it has opened another workspace.
    bool IsHostGone() const { return HasHostLeft() || HasHostChangedWorkspace(); }

    static void EndConnection() { ++s_nConnection; }

private:
    inline static int s_nConnection = 0;
    const int m_nConnection = s_nConnection;
};
