/*
 * Walks a KV3 tree depth first and hands each string to a callback that may change it in place.
 */
#include "copyrename/kv3walk.h"

namespace {

struct Walk {
    const std::function<void(KeyValues3&, const char*)>& visit;
    const std::function<bool(KeyValues3&)>& enter;

    void Visit(KeyValues3& value, const char* key) const {
        if (value.IsString()) {
            visit(value, key);
        } else if (value.IsArray()) {
            for (int i = 0; i < value.GetArrayElementCount(); ++i) {
                KeyValues3 scratch; // numbers stay packed
                const KeyValues3& element = value.ReadArrayElement(i, scratch);
                // The type is looked at through the read access first, so that GetArrayElement is
                // only called for elements that are strings or may contain some.
                if (element.IsString() || element.IsArray() || element.IsTable()) Visit(*value.GetArrayElement(i), "");
            }
        } else if (value.IsTable() && (!enter || enter(value))) {
            for (int i = 0; i < value.GetMemberCount(); ++i) Visit(*value.GetMember(i), value.GetMemberName(i));
        }
    }
};

} // namespace

void VisitKV3Strings(KeyValues3& value, const std::function<void(KeyValues3& text, const char* key)>& visit,
                     const std::function<bool(KeyValues3& table)>& enter) {
    // The root has no member name either. Walk only refers to the callbacks, which last for this
    // call.
    Walk{visit, enter}.Visit(value, "");
}
