#include "shiftwell/runs/loadstep.h"

#include "copyrename/loadcontext.h"

LoadStep ContinueLoading(CCopyRename_LoadContext& context) {
    if (!context.IsAborted()) context.ProcessLoadingMainThread();
    if (context.IsAborted() || !context.GetRootHandler()) {
        context.StopLoading();
        return LoadStep::Stopped;
    }
    return context.IsLoadingDone() ? LoadStep::Ready : LoadStep::Loading;
}
