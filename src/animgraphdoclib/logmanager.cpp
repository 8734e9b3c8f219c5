/*
 * Passes the messages of a document on to listeners and to the log channel. One recursive mutex
 * guards the list and is held while listeners are called, so a listener may send messages itself,
 * while other threads wait. Listeners are held as plain pointers and have to be removed before
 * they go away.
 */
#include "animgraphdoclib/logmanager.h"

#include "morv0/logging.h"

void CAnimGraphLogManager::AddListener(IAnimGraphLogListener* listener) {
    std::lock_guard lock(m_Mutex);
    m_Listeners.push_back(listener);
}
void CAnimGraphLogManager::RemoveListener(IAnimGraphLogListener* listener) {
    std::lock_guard lock(m_Mutex);
    m_Listeners.FindAndRemove(listener);
}

void CAnimGraphLogManager::SendLogMessage(AnimGraphLogSeverity severity, const CAnimNodePath& path,
                                          const CUtlString& text, const CUtlString& command) {
    static const LoggingChannelID_t channel = LoggingSystem_RegisterLoggingChannel("Animgraph");
    struct Kind {
        LogSeverity severity;
        const char* prefix;
    };
    constexpr Kind kinds[] = {{LogSeverity::Message, ""},
                              {LogSeverity::Warning, ""},
                              {LogSeverity::Warning, "(ERROR): "},
                              {LogSeverity::Error, "(CRITICAL ERROR): "}};
    // The table follows the order of AnimGraphLogSeverity. A value outside of it is logged as a
    // plain message.
    const Kind& kind = kinds[size_t(severity) < std::size(kinds) ? size_t(severity) : 0];
    const std::string commandData = std::string(4, '\0') + command + '\0';
    const LoggingMetaData_t link{"CmdLinkA", commandData};
    LoggingContext_t context{.channel = channel, .severity = kind.severity};
    // The context points to `link`, a local, which has to exist until the log call below.
    if (!command.IsEmpty()) context.metaData = &link;

    std::lock_guard lock(m_Mutex);
    // By index, with the count read anew, since a listener may add another one during the call.
    for (int i = 0; i < m_Listeners.Count(); ++i) m_Listeners[i]->OnLogMessage(severity, path, text);
    const char* lineEnd = std::string_view(text).ends_with('\n') ? "" : "\n";
    LoggingSystem_Log(context, "%s%s%s", kind.prefix, text.Get(), lineEnd);
}
