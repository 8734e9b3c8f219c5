#pragma once
// Waiting for assets to load while a window stays responsive.

class CCopyRename_LoadContext;

enum class LoadStep {
    Loading, // call again from the next posted event
    Ready,   // everything is loaded
    Stopped, // the user has stopped it, and the load context has no root any more: close the window
};

// Does some of the work that is left for the user-interface thread.
LoadStep ContinueLoading(CCopyRename_LoadContext& context);
// Does all of it, and answers false when the user has stopped it.
bool WaitForLoading(CCopyRename_LoadContext& context);
