#pragma once
// The messages of a document: what is wrong with its nodes, as found while it is compiled.

#include "animgraph/ids.h"
#include "morv0/refcount.h"

#include <mutex>

enum class AnimGraphLogSeverity : int { Message, Warning, Error, CriticalError };

class IAnimGraphLogListener {
public:
    // The path is empty when the message is about no node. A listener may send messages itself.
    virtual void OnLogMessage(AnimGraphLogSeverity severity, const CAnimNodePath& path, const CUtlString& text) = 0;

protected:
    ~IAnimGraphLogListener() = default;
};

// Any thread may use it.
class CAnimGraphLogManager : public CRefMT {
public:
    void AddListener(IAnimGraphLogListener* listener);
    void RemoveListener(IAnimGraphLogListener* listener);
    // To the listeners, and to the log channel "Animgraph". There the command runs when somebody clicks on the message.
    void SendLogMessage(AnimGraphLogSeverity severity, const CAnimNodePath& path, const CUtlString& text,
                        const CUtlString& command = {});

private:
    std::recursive_mutex m_Mutex;
    CUtlVector<IAnimGraphLogListener*> m_Listeners;
};
