#include "morv0/process.h"

#include "morv0/files.h"

#include <array>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <system_error>
#include <unistd.h>
#include <utility>
#include <vector>

using Clock = std::chrono::steady_clock;

namespace {

struct Pipe {
    int ends[2] = {-1, -1}; // to read, to write
    int code = pipe2(ends, O_CLOEXEC) == 0 ? 0 : errno;
    ~Pipe() { Close(0), Close(1); }
    void Close(int end) {
        if (ends[end] >= 0) close(std::exchange(ends[end], -1));
    }
};

// Returns 0 or an error code.
int Start(std::span<const std::string> arguments, const Pipe& output, const Pipe& errors, pid_t& process) {
    std::string program = arguments[0];
    const bool isNative = program.starts_with('/');
    if (!isNative && program.find_first_of("/\\:") != program.npos) program = ToNativePath(program);
    if (program.empty()) return ENOENT;
    std::vector<char*> words;
    for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);

    // Our own environment stays as it is: the program that we are part of may have another use for it.
    std::string workspace = GetWorkspaceVariable();
    const std::string_view name = std::string_view(workspace).substr(0, workspace.find('=') + 1);
    std::vector<char*> variables{workspace.data()};
    for (char** variable = environ; *variable; ++variable)
        if (!std::string_view(*variable).starts_with(name)) variables.push_back(*variable);
    variables.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&actions, output.ends[1], 1);
    posix_spawn_file_actions_adddup2(&actions, errors.ends[1], 2);
    posix_spawn_file_actions_addclosefrom_np(&actions, 3);

    // A group of its own, so that a time-out can stop it with everything that it started.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

    int code = posix_spawnp(&process, program.c_str(), &actions, &attributes, words.data(), variables.data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    return code;
}

constexpr size_t kPipeSize = 65536; // the most that a pipe holds

// Appends what is there. A stream that has ended is closed.
void ReadSome(Pipe& pipe, std::string& text, const pollfd& state) {
    if (!state.revents) return;
    std::array<char, kPipeSize> buffer;
    ssize_t count = read(pipe.ends[0], buffer.data(), buffer.size());
    if (count > 0)
        text.append(buffer.data(), size_t(count));
    else if (count == 0 || errno != EINTR)
        pipe.Close(0);
}

} // namespace

ProcessResult RunProcess(std::span<const std::string> arguments, std::optional<std::chrono::milliseconds> timeout) {
    ProcessResult result;
    Pipe output, errors;
    pid_t process = 0;
    int code = arguments.empty() ? EINVAL : output.code ? output.code : errors.code;
    if (code == 0) code = Start(arguments, output, errors, process);
    if (code != 0) {
        result.failure =
            "Cannot run " + (arguments.empty() ? "" : arguments[0]) + ": " + std::generic_category().message(code);
        return result;
    }
    output.Close(1);
    errors.Close(1);

    auto readSome = [&](int milliseconds) {
        pollfd files[] = {{output.ends[0], POLLIN, 0}, {errors.ends[0], POLLIN, 0}};
        if (poll(files, 2, milliseconds) <= 0) return;
        ReadSome(output, result.output, files[0]);
        ReadSome(errors, result.errors, files[1]);
    };
    auto end = timeout ? Clock::now() + *timeout : Clock::time_point::max();
    int status = 0;
    pid_t ended = 0;
    // A process that the tool left running may keep the streams open, so their end doesn't tell that it has ended.
    while ((ended = waitpid(process, &status, WNOHANG)) == 0) {
        if (Clock::now() >= end) {
            kill(-process, SIGKILL);
            result.failure =
                "Stopped " + arguments[0] + ", which took longer than " + std::to_string(timeout->count()) + " ms";
            ended = waitpid(process, &status, 0);
            break;
        }
        readSome(output.ends[0] >= 0 || errors.ends[0] >= 0 ? 50 : 2);
    }
    readSome(0); // what it wrote last fits into the pipes

    if (ended < 0)
        result.failure = "Cannot learn how " + arguments[0] + " ended";
    else if (WIFEXITED(status))
        result.exitCode = WEXITSTATUS(status);
    else if (result.failure.empty())
        result.failure = arguments[0] + " was stopped by signal " + std::to_string(WTERMSIG(status));
    return result;
}
