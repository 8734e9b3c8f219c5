#include "animgraphdoclib/node.h"
#include "mathlib/color.h"

// A note on the graph, in a coloured box. Nothing connects to it, and running graphs don't have it.
class CAnimGraphDoc_CommentNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_CommentNode)
    FIELD(CUtlString, m_commentText, {}, .metadata = {{"MPropertySuppressField"}})
    FIELD(Vector2D, m_size, Vector2D(375, 225), .metadata = {{"MPropertySuppressField"}})
    FIELD(Color, m_color, Color(49, 139, 146, 255), .label = "Color")
    END_FIELDS

    int GetOutputCount() const override { return 0; }
    AnimNodeOutputID GetOutputID(int) const override { return {}; }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext&) const override { return nullptr; }
};
REFLECTED_CLASS(CAnimGraphDoc_CommentNode, CAnimGraphDoc_Node, .label = "Comment", .metadata = {{"Color", 0x318b92ff}})
