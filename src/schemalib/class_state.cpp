/*
 * Builds the state of a class on first use and publishes it through info.state without a lock, so
 * later calls need just one atomic load.
 */
#include "schemalib/class_state.h"

#include "schemalib/serialize.h"

#include <atomic>

const ClassState& GetClassState(const ClassInfo& info) {
    std::atomic_ref<const ClassState*> published(info.state);
    if (const ClassState* state = published.load(std::memory_order_acquire)) return *state;

    // Threads that come at the same time each make one; the first is kept.
    auto state = std::make_unique<ClassState>();
    for (const FieldInfo& field : info.fields) {
        StoredField& stored = state->fields.emplace_back(CKV3MemberName(field.Key()), *field.type);
        if (field.options.names) stored.type.enumInfo = field.options.names;
    }
    state->defaults = info.operate(ClassOperation::Allocate, nullptr);

    const ClassState* first = nullptr;
    if (published.compare_exchange_strong(first, state.get(), std::memory_order_acq_rel)) return *state.release();
    // The loser's default object is a bare void*, which unique_ptr won't free along with the
    // state, so it is deleted through the class.
    if (state->defaults) info.operate(ClassOperation::Delete, state->defaults);
    return *first;
}
