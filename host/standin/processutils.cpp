/*
 * Runs a program through RunProcess and turns its result into an exit code, the output for the
 * caller and, on failure, a warning.
 */
#include "standin/processutils.h"

#include "morv0/logging.h"
#include "morv0/process.h"

#include <vector>

namespace {

class ProcessUtils final : public IProcessUtils {
public:
    int Run(const CUtlVector<CUtlString>& arguments, CUtlString* output, int timeoutSeconds) override {
        const std::vector<std::string> words(arguments.begin(), arguments.end());
        std::optional<std::chrono::milliseconds> timeout;
        // Zero or less leaves the timeout unset, so no limit is passed on.
        if (timeoutSeconds > 0) timeout = std::chrono::seconds(timeoutSeconds);
        ProcessResult result = RunProcess(words, timeout);
        if (!result.failure.empty()) Warning("%s\n", result.failure.c_str());
        if (output) *output = std::move(result.output);
        // A failure hides the exit code, but the output was handed over before.
        return result.failure.empty() ? result.exitCode : -1;
    }
};

} // namespace

std::shared_ptr<IProcessUtils> MakeProcessUtils(StandInHost&) { return std::make_shared<ProcessUtils>(); }
