/*
 * Runs the main-thread part of loading step by step, or in a loop until it ends.
 */
#include "shiftwell/runs/loadstep.h"

#include "copyrename/loadcontext.h"

LoadStep ContinueLoading(CCopyRename_LoadContext& context) {
    if (!context.IsAborted()) context.ProcessLoadingMainThread();
    // Asked again after the step, because an abort during it overrides Ready.
    if (context.IsAborted() || !context.GetRootHandler()) {
        context.StopLoading();
        return LoadStep::Stopped;
    }
    return context.IsLoadingDone() ? LoadStep::Ready : LoadStep::Loading;
}

bool WaitForLoading(CCopyRename_LoadContext& context) {
    LoadStep step;
    do step = ContinueLoading(context);
    while (step == LoadStep::Loading);
    return step == LoadStep::Ready;
}
