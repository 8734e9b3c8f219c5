/*
 * Compiles one source file with the host's resource compiler and adds the outcome to an HTML
 * report. A listener gathers the log while the compiler runs; a failure puts that text into the
 * report, escaped so that its own angle brackets don't become markup.
 */
#include "shiftwell/runs/compile.h"

#include "common/html.h"
#include "iface/globals.h"
#include "iface/resourcecompiler.h"
#include "morv0/logging.h"

namespace {

// Catches the log for as long as it lives.
class CTextBufferLoggingListener final : public ILoggingListener {
public:
    CTextBufferLoggingListener() {
        LoggingSystem_PushLoggingState(false, true);
        // Comes after the push, so that the listener belongs to the pushed state and goes with it
        // when the destructor pops. Registered earlier, it would stay behind in the outer state.
        LoggingSystem_RegisterLoggingListener(this);
    }
    ~CTextBufferLoggingListener() override { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t&, const char* message) override { m_Text += message; }

    std::string m_Text;
};

} // namespace

bool CompileForReport(const CUtlString& path, const CUtlString& changelistDescription, CBufferString* report) {
    if (!g_pResourceCompilerSystem) {
        report->Append("<font color=yellow>Not compiled: this host has no resource compiler.</font><br>\n");
        return true;
    }
    ResourceCompileOptions_t options;
    options.changelistDescription = changelistDescription.c_str();
    CTextBufferLoggingListener log;
    const bool succeeded = g_pResourceCompilerSystem->CompileFile(path.c_str(), options);
    if (succeeded) {
        report->Append("<font color=green>SUCCESS</font><br>\n");
    } else {
        report->Append("<font color=red>FAILED!<br>\n---- Compile Output ----<font size=-1><pre>\n");
        report->Append(EscapeHtml(log.m_Text));
        report->Append("</pre></font>--------<br></font>\n");
    }
    return succeeded;
}
