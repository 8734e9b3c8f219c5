#pragma once
// How a debugger or the host watches a running graph.

class IPulseGraphInstance;
class CPulseExecCursor;

// Where a cursor stops next. Breakpoints are honoured only with PULSE_RUN.
enum PulseStepMode_t : int {
    PULSE_RUN = -1,
    PULSE_STEP_INTO = 0, // at the next node
    PULSE_STEP_OVER = 1, // at the next node of the same method
    PULSE_STEP_OUT = 2,  // at the next node of a caller
    PULSE_RETURN = 4,    // leaves the method at once
};

// Each of these may use the instance, reload its graph and shut it down, and call methods: the calls have limits of
// their own. It must not delete the instance.
class IPulseInstanceObserver {
public:
    virtual void OnInstanceReloaded(IPulseGraphInstance&) {}
    virtual void OnInstructionReached(IPulseGraphInstance&, int /*editorNode*/) {}
    virtual PulseStepMode_t OnCursorStopped(CPulseExecCursor&, int /*editorNode*/) { return PULSE_RUN; }
    virtual void OnCursorYielded(CPulseExecCursor&) {}
    virtual void OnCursorResumed(CPulseExecCursor&) {}
    virtual void OnCursorFinished(CPulseExecCursor&) {}
    virtual void OnDebugLog(IPulseGraphInstance&, const char* /*text*/) {}
    virtual void OnPublicOutput(IPulseGraphInstance&, const char* /*name*/) {}

protected:
    ~IPulseInstanceObserver() = default;
};
