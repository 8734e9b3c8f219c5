/*
 * Formats printf-style messages and hands them to the listeners that are current for the calling
 * thread. Msg, Warning and the like end in LogText, which drops what is below the channel's level,
 * formats the rest, fills in the channel's colour and calls the listeners one after the other.
 * Channels and states live in one Log behind one mutex. A channel's id is its index, so channels
 * are only added at the end and none is removed. Pushing, popping and registering change the
 * states, from which Current picks by thread.
 */
#include "morv0/logging.h"

#include "morv0/commandline.h"
#include "morv0/strings.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <mutex>
#include <thread>

namespace {

struct Channel {
    std::string name;
    LogSeverity level;
    uint32_t color;
    std::vector<std::string> tags;
};

struct State {
    std::thread::id owner;
    bool threadLocal;
    std::vector<ILoggingListener*> listeners;
};

class StandardErrorListener : public ILoggingListener {
    void Log(const LoggingContext_t&, const char* message) override { std::fputs(message, stderr); }
};

struct Log {
    // Recursive, since a listener may log. Held while listeners run, so that none is popped and gone by then.
    std::recursive_mutex mutex;
    // Index 0 must stay the general channel, as LOG_GENERAL is 0. Its level is settled when the
    // log is first used: without -dev it is Message (2), so a DevMsg (1) is dropped; with -dev it
    // is 1 and the DevMsg passes.
    std::deque<Channel> channels{
        {"General", CommandLine().HasParm("-dev") ? LogSeverity::Detail : LogSeverity::Message, 0, {}}};
    StandardErrorListener standardError;
    // The bottom state has a default thread id, which no running thread has. So no thread can pop
    // it, and Current has something to fall back on.
    std::deque<State> states{{{}, false, {&standardError}}};

    // The state that catches what this thread logs.
    State& Current() {
        // Newest first: a thread's own last push wins, even over newer states of other threads.
        auto own = std::find_if(
            states.rbegin(), states.rend(), [](const State& s) { return s.owner == std::this_thread::get_id(); });
        if (own != states.rend()) return *own;
        return *std::find_if(states.rbegin(), states.rend(), [](const State& s) { return !s.threadLocal; });
    }
};

// Never destroyed: other static objects log from their destructors. Static initialisers register channels.
Log& TheLog() {
    static Log& log = *new Log;
    return log;
}

void LogText(const LoggingContext_t& context, const char* format, va_list arguments) {
    // Asked before formatting, so that dropped messages cost little. An unknown channel throws
    // std::out_of_range here, which is why the index below needs no check.
    if (!LoggingSystem_IsChannelEnabled(context.channel, context.severity)) return;
    std::string text = FormatText(format, arguments);
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    LoggingContext_t withColor = context;
    if (withColor.color == 0) withColor.color = log.channels[context.channel].color;
    // A copy, since a listener may register, push or pop while it runs, and that would invalidate
    // iterators into the state's own vector.
    std::vector<ILoggingListener*> listeners = log.Current().listeners;
    for (ILoggingListener* listener : listeners) listener->Log(withColor, text.c_str());
}

} // namespace

// A macro, since va_start must stand in the variadic function itself, whose last named parameter
// has to be called format. The braces make a LoggingContext_t from channel and severity, or copy a
// given one.
#define LOG_FORMATTED(...)                                                                                             \
    va_list arguments;                                                                                                 \
    va_start(arguments, format);                                                                                       \
    LogText({__VA_ARGS__}, format, arguments);                                                                         \
    va_end(arguments)

void Msg(const char* format, ...) { LOG_FORMATTED(LOG_GENERAL, LogSeverity::Message); }
void DevMsg(const char* format, ...) { LOG_FORMATTED(LOG_GENERAL, LogSeverity::Detail); }
void Warning(const char* format, ...) { LOG_FORMATTED(LOG_GENERAL, LogSeverity::Warning); }
void LoggingSystem_Log(LoggingChannelID_t channel, LogSeverity severity, const char* format, ...) {
    LOG_FORMATTED(channel, severity);
}
void LoggingSystem_Log(const LoggingContext_t& context, const char* format, ...) { LOG_FORMATTED(context); }

LoggingChannelID_t LoggingSystem_RegisterLoggingChannel(const char* name, LogSeverity level, uint32_t color) {
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    auto found = std::ranges::find(log.channels, name, &Channel::name);
    if (found == log.channels.end()) found = log.channels.insert(found, {name, level, color, {}});
    return LoggingChannelID_t(found - log.channels.begin());
}

void LoggingSystem_AddTagToChannel(LoggingChannelID_t channel, const char* tag) {
    if (LoggingSystem_HasTag(channel, tag)) return;
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    log.channels.at(channel).tags.push_back(tag);
}

bool LoggingSystem_HasTag(LoggingChannelID_t channel, const char* tag) {
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    return std::ranges::count(log.channels.at(channel).tags, tag) > 0;
}

const char* LoggingSystem_GetChannelName(LoggingChannelID_t channel) {
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    // The pointer outlives the lock: names don't change, and a deque that grows at its end leaves
    // its elements where they are.
    return log.channels.at(channel).name.c_str();
}

bool LoggingSystem_IsChannelEnabled(LoggingChannelID_t channel, LogSeverity severity) {
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    return severity >= log.channels.at(channel).level;
}

void LoggingSystem_PushLoggingState(bool threadLocal, bool clear) {
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    State state{std::this_thread::get_id(), threadLocal, {}};
    // Has to come before the push, after which Current would find the new, empty state.
    if (!clear) state.listeners = log.Current().listeners;
    log.states.push_back(std::move(state));
}

void LoggingSystem_PopLoggingState() {
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    // The thread's newest state need not be the last one: if A pushes and then B, A's pop erases
    // the state below B's. A thread that has pushed nothing changes nothing.
    for (size_t i = log.states.size(); i-- > 0;) {
        if (log.states[i].owner != std::this_thread::get_id()) continue;
        log.states.erase(log.states.begin() + i);
        return;
    }
}

void LoggingSystem_RegisterLoggingListener(ILoggingListener* listener) {
    Log& log = TheLog();
    std::lock_guard lock(log.mutex);
    // A thread without a state of its own adds to the shared one that catches its messages. A
    // listener registered twice is called twice.
    log.Current().listeners.push_back(listener);
}
