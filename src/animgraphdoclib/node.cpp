/*
 * Finds the inputs of a node among the reflected fields of its class, so that a plain node needs
 * no code of its own for them. Count, name, reading and setting all go through FindInput, which
 * walks the fields anew on each call and keeps nothing between calls.
 */
#include "animgraphdoclib/node.h"

#include "reflection/attributes.h"

#include <algorithm>

CLASS(AnimNodeOutputID, AnimID)
CLASS(CAnimGraphDoc_NodeConnection, void)

static void Reflect(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName(&CAnimGraphDoc_Node::GetName));
}
REFLECTED_CLASS(CAnimGraphDoc_Node, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_Node), .reflect = Reflect)

CUtlString CAnimGraphDoc_Node::GetName() const {
    // "Unnamed" is the default of the field, so it counts as no name, even if a user typed it.
    if (!m_sName.IsEmpty() && m_sName != "Unnamed") return m_sName;
    return GetTypeInfo().GetFriendlyName();
}

// --- Inputs ---------------------------------------------------------------------------------------------

struct CAnimGraphDoc_Node::Input {
    int count = 0; // of all inputs
    const char* name = "Invalid";
    CAnimGraphDoc_NodeConnection* connection = nullptr; // null when the node has none
};

CAnimGraphDoc_Node::Input CAnimGraphDoc_Node::FindInput(int wanted) const {
    Input input;
    auto visit = [&](auto& self, void* object, const ClassInfo& info) -> void {
        // Bases come first, so their inputs have lower numbers than those of the derived class.
        // The pointer moves to the base part, because the field offsets count from there.
        if (info.base) self(self, info.operate(ClassOperation::ToBase, object), *info.base);
        for (const FieldInfo& field : info.fields) {
            if (field.type != &TypeOf<CAnimGraphDoc_NodeConnection>::type || !field.options.editorArgument) continue;
            // Each input up to the wanted one replaces the one before, while the count runs on to
            // the end. With 2 inputs, both 1 and 5 end on the second, and -1 gives the first.
            if (input.count++ > std::max(wanted, 0)) continue;
            input.name = field.options.editorArgument;
            input.connection =
                reinterpret_cast<CAnimGraphDoc_NodeConnection*>(static_cast<char*>(object) + field.offset);
        }
    };
    visit(visit, GetCompleteObject(), GetClassInfo());
    return input;
}

int CAnimGraphDoc_Node::GetInputCount() const { return FindInput(0).count; }
CUtlString CAnimGraphDoc_Node::GetInputName(int input) const { return FindInput(input).name; }

CAnimGraphDoc_NodeConnection CAnimGraphDoc_Node::GetInputConnection(int input) const {
    const auto* connection = FindInput(input).connection;
    // A node without inputs has no connection to point to, so the caller gets an unconnected one.
    return connection ? *connection : CAnimGraphDoc_NodeConnection();
}
void CAnimGraphDoc_Node::SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) {
    if (auto* own = FindInput(input).connection) *own = connection;
}
