#pragma once
// Log messages, and how to catch them.
//
//   Msg("%d assets moved\n", count);
//
// A message goes to the listeners of the current logging state. At first that is the standard error output. To catch
// the log of one piece of work, push a state, register a listener, and pop the state when the work is done.

#include <cstdint>
#include <string_view>

// A program that exports its symbols shares one log with the libraries that it loads, so that each can catch what the
// other says.
#pragma GCC visibility push(default)

enum class LogSeverity : int { Detail = 1, Message = 2, Warning = 3, Error = 5 };

using LoggingChannelID_t = int32_t;
inline constexpr LoggingChannelID_t LOG_GENERAL = 0;

// What a message carries beside its text, for listeners that know the tag.
struct LoggingMetaData_t {
    std::string_view tag; // "CmdLinkA": a command to run when somebody clicks on the message
    std::string_view data;
};

struct LoggingContext_t {
    LoggingChannelID_t channel = LOG_GENERAL;
    LogSeverity severity = LogSeverity::Message;
    uint32_t color = 0;                          // 0: the channel's
    const LoggingMetaData_t* metaData = nullptr; // only while the message is logged
};

// On the general channel. Developer messages are only seen with -dev on the command line.
[[gnu::format(printf, 1, 2)]] void Msg(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void DevMsg(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void Warning(const char* format, ...);

[[gnu::format(printf, 3, 4)]] void LoggingSystem_Log(LoggingChannelID_t channel, LogSeverity severity,
                                                     const char* format, ...);
[[gnu::format(printf, 2, 3)]] void LoggingSystem_Log(const LoggingContext_t& context, const char* format, ...);

// The same name gives the same channel; what was registered first stays. Messages below `level` are dropped.
LoggingChannelID_t LoggingSystem_RegisterLoggingChannel(const char* name, LogSeverity level = LogSeverity::Message,
                                                        uint32_t color = 0);
void LoggingSystem_AddTagToChannel(LoggingChannelID_t channel, const char* tag);
bool LoggingSystem_HasTag(LoggingChannelID_t channel, const char* tag);
const char* LoggingSystem_GetChannelName(LoggingChannelID_t channel);
bool LoggingSystem_IsChannelEnabled(LoggingChannelID_t channel, LogSeverity severity);

// Called by one thread at a time, with a complete text.
class ILoggingListener {
public:
    virtual ~ILoggingListener() = default;
    virtual void Log(const LoggingContext_t& context, const char* message) = 0;
};

// A pushed state catches the messages of the thread that pushed it and, unless `threadLocal`, of all threads that
// have not pushed a state themselves, such as the workers that help it. It starts without listeners when `clear` is
// true, else with those of the state before. Each thread pops its own.
void LoggingSystem_PushLoggingState(bool threadLocal = false, bool clear = true);
void LoggingSystem_PopLoggingState();
void LoggingSystem_RegisterLoggingListener(ILoggingListener* listener); // until the state is popped

#pragma GCC visibility pop
