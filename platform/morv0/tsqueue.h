#pragma once
// A queue for any number of threads at once, without locks.

#include <atomic>
#include <bit>
#include <cstdint>
#include <type_traits>

// First in, first out. Holds pointers or other values of at most eight bytes.
template <class T> class CTSQueue {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= 8);

public:
    CTSQueue() {
        Node* empty = new Node;
        m_Head.Replace({}, empty);
        m_Tail.Replace({}, empty);
    }
    ~CTSQueue() {
        Delete(m_Head.Load().node);
        Delete(m_Spare.Load().node);
    }
    CTSQueue(const CTSQueue&) = delete;
    CTSQueue& operator=(const CTSQueue&) = delete;

    void Push(T value);
    bool Pop(T& value);                    // false when it is empty
    int Count() const { return m_nCount; } // approximate while others push or pop

private:
    struct Node;

    // A pointer that knows how often it was changed. Nodes are used again, so a thread that was held up could
    // otherwise take a new node for the one that it saw before.
    struct Link {
        Node* node = nullptr;
        uint64_t turn = 0;
    };
    class AtomicLink {
    public:
        // The halves are read one after the other. If a change comes in between, they fail to match in Replace.
        Link Load() const {
            uint64_t turn = Turn();
            return {__atomic_load_n(&m_Link.node, __ATOMIC_ACQUIRE), turn};
        }
        uint64_t Turn() const { return __atomic_load_n(&m_Link.turn, __ATOMIC_ACQUIRE); }
        bool Replace(Link expected, Node* node) {
            return __sync_bool_compare_and_swap(
                &m_Both, std::bit_cast<Both>(expected), std::bit_cast<Both>(Link{node, expected.turn + 1}));
        }

    private:
        __extension__ using Both = unsigned __int128;
        union {
            Link m_Link{};
            Both m_Both;
        };
    };
    struct Node {
        AtomicLink next;
        std::atomic<T> value{};
    };

    static void Delete(Node* node) {
        while (node) {
            Node* next = node->next.Load().node;
            delete node;
            node = next;
        }
    }
    Node* TakeSpare();
    void KeepSpare(Node* node);

    AtomicLink m_Head, m_Tail; // the head is a used node; the first value is in the one after it
    AtomicLink m_Spare;        // used nodes, the last one first
    std::atomic<int> m_nCount = 0;
};

template <class T> void CTSQueue<T>::Push(T value) {
    Node* node = TakeSpare();
    node->value = value;
    node->next.Replace(node->next.Load(), nullptr);
    for (;;) {
        Link tail = m_Tail.Load(), next = tail.node->next.Load();
        if (tail.turn != m_Tail.Turn()) continue;
        if (next.node) {
            m_Tail.Replace(tail, next.node); // another thread has added its node but not yet moved the tail
        } else if (tail.node->next.Replace(next, node)) {
            m_Tail.Replace(tail, node);
            ++m_nCount;
            return;
        }
    }
}

template <class T> bool CTSQueue<T>::Pop(T& value) {
    for (;;) {
        Link head = m_Head.Load(), tail = m_Tail.Load(), next = head.node->next.Load();
        if (head.turn != m_Head.Turn()) continue;
        if (!next.node) return false;
        if (head.node == tail.node) {
            m_Tail.Replace(tail, next.node);
            continue;
        }
        T first = next.node->value; // before the head moves: afterwards the node may be used again
        if (!m_Head.Replace(head, next.node)) continue;
        value = first;
        --m_nCount;
        KeepSpare(head.node);
        return true;
    }
}

template <class T> typename CTSQueue<T>::Node* CTSQueue<T>::TakeSpare() {
    for (;;) {
        Link top = m_Spare.Load();
        if (!top.node) return new Node;
        if (m_Spare.Replace(top, top.node->next.Load().node)) return top.node;
    }
}

template <class T> void CTSQueue<T>::KeepSpare(Node* node) {
    Link top;
    do {
        top = m_Spare.Load();
        node->next.Replace(node->next.Load(), top.node);
    } while (!m_Spare.Replace(top, node));
}
