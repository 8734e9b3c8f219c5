/*
 * Edits the bones and weights that the vertices of a mesh hold in their streams. Nearly everything
 * goes through GetBoneWeights, which gives one span per stream, a slot, indexed by the vertex's
 * record index. Bones are numbers into the mesh's string list, so whatever changes that list has
 * to renumber the slots as well, as RemoveBones does. A cleared slot is bone 0 with weight 0,
 * which is why the weight tells whether a slot is free and the bone number doesn't.
 */
#include "meshprocessing/skinning.h"

#include "morv0/containers.h"
#include "skinningstreams.h"

static int GetBoneCount(const CPolygonMeshData& mesh) { return mesh.GetStringCount(); }

// The spans look directly into the streams. Get them anew after adding or removing a stream.
CUtlVector<std::span<BoneWeight_t>> GetBoneWeights(CPolygonMeshData& mesh) {
    CUtlVector<std::span<BoneWeight_t>> slots;
    for (CMeshDataStream* stream : mesh.m_Vertices.m_Streams.GetStreamsOfType(MeshStreamType::BoneIndexAndWeight))
        slots.push_back(stream->GetValues<BoneWeight_t>());
    return slots;
}

CUtlVector<std::span<const BoneWeight_t>> GetBoneWeights(const CPolygonMeshData& mesh) {
    CUtlVector<std::span<const BoneWeight_t>> slots;
    const CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    for (int i = 0; i < streams.GetStreamCount(); ++i)
        if (streams.GetStreamType(i) == MeshStreamType::BoneIndexAndWeight)
            slots.push_back(streams.GetStream(i).GetValues<BoneWeight_t>());
    return slots;
}

void RemoveBoneStreams(CPolygonMeshData& mesh) {
    CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    // Goes backwards because a removal moves the later streams down. Forwards, with bone streams
    // at 2 and 3, removing 2 would put the other one at 2 while the loop goes on to 3.
    for (int i = streams.GetStreamCount() - 1; i >= 0; --i)
        if (streams.GetStreamType(i) == MeshStreamType::BoneIndexAndWeight) streams.RemoveStream(i);
}

void AddBoneStream(CPolygonMeshData& mesh, int slot, const BoneWeight_t& defaultValue) {
    mesh.m_Vertices.m_Streams.AddStream(CUtlString::CreateFormatted("boneIndicesAndWeights$%i", slot),
                                        MeshStreamType::BoneIndexAndWeight,
                                        0,
                                        &defaultValue);
}

// What vertices have that nobody has skinned yet.
static constexpr BoneWeight_t kNoBone{-1, 1};

void CopyBoneWeights(CPolygonMeshData& mesh, VertexHandle_t from, VertexHandle_t to) {
    const int source = mesh.m_Vertices.GetElementDataIndex(from), target = mesh.m_Vertices.GetElementDataIndex(to);
    // Without a target nothing happens, but without a source the target's slots are cleared.
    if (target < 0) return;
    for (std::span<BoneWeight_t> slot : GetBoneWeights(mesh)) slot[target] = source < 0 ? BoneWeight_t{} : slot[source];
}

void BlendBoneWeights(CPolygonMeshData& mesh, VertexHandle_t to, VertexHandle_t a, VertexHandle_t b, float t) {
    const int target = mesh.m_Vertices.GetElementDataIndex(to);
    const int ends[] = {mesh.m_Vertices.GetElementDataIndex(a), mesh.m_Vertices.GetElementDataIndex(b)};
    // All three vertices must exist, otherwise the target keeps what it has.
    if (std::min({target, ends[0], ends[1]}) < 0) return;
    const CUtlVector<std::span<BoneWeight_t>> slots = GetBoneWeights(mesh);
    // Adds up the slots, since a vertex may name the same bone in more than one of them.
    const auto weightOf = [&](int bone, int vertex) {
        float weight = 0;
        for (std::span<BoneWeight_t> slot : slots) weight += slot[vertex].bone == bone ? slot[vertex].weight : 0;
        return weight;
    };
    CUtlVector<BoneWeight_t> blended;
    float total = 0, kept = 0;
    // Collects each bone of either end once, with its weight interpolated. A bone that one end
    // lacks counts as 0 there: bone 1 with weight 1 at a, bone 2 with weight 1 at b and t = 0.25
    // give 0.75 and 0.25.
    for (const int end : ends)
        for (std::span<BoneWeight_t> slot : slots) {
            const int bone = slot[end].bone;
            if (std::ranges::count(blended, bone, &BoneWeight_t::bone)) continue;
            const float atA = weightOf(bone, ends[0]), atB = weightOf(bone, ends[1]);
            blended.push_back({bone, atA + (atB - atA) * t});
            total += blended.back().weight;
        }
    // Cleared slots take up entries as bone 0, so even two real bones may not fit into two slots
    // before the sort has moved them to the front. Equal weights keep the order in which they were
    // found.
    if (blended.size() > slots.size()) std::ranges::stable_sort(blended, std::greater(), &BoneWeight_t::weight);
    blended.resize(slots.size());
    for (const BoneWeight_t& value : blended) kept += value.weight;
    // The bones that remain take over the weight of those cut off, so the interpolated sum is
    // kept, whether it is 1 or not. In the example above with a single slot, total is 1 and kept
    // 0.75, so bone 1 ends up with 1.
    const float scale = kept > 0 ? total / kept : 1;
    // Writing comes last, so `to` may be the same vertex as a or b.
    for (int i = 0; i < slots.Count(); ++i) slots[i][target] = {blended[i].bone, blended[i].weight * scale};
}

CUtlVector<int> FindUnusedBones(const CPolygonMeshData& mesh, float weight) {
    std::vector<bool> isUsed(GetBoneCount(mesh));
    // A weight equal to the limit doesn't count as use: with a limit of 0, a bone found only in
    // cleared slots is unused. Numbers outside the bone list are passed over, as isUsed has no
    // entry for them.
    for (std::span<const BoneWeight_t> slot : GetBoneWeights(mesh))
        for (const BoneWeight_t& value : slot)
            if (value.weight > weight && value.bone >= 0 && value.bone < GetBoneCount(mesh)) isUsed[value.bone] = true;
    CUtlVector<int> unused;
    for (int bone = 0; bone < GetBoneCount(mesh); ++bone)
        if (!isUsed[bone]) unused.push_back(bone);
    return unused;
}

// List each vertex once, since a second visit would map the new number again. Otherwise exchanges
// work: {1, 0} swaps the first two bones. Two bones mapped to the same number keep their separate
// slots.
void RemapBoneIndices(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices, std::span<const int> newBones) {
    for (std::span<BoneWeight_t> slot : GetBoneWeights(mesh))
        for (VertexHandle_t vertex : vertices) {
            const int index = mesh.m_Vertices.GetElementDataIndex(vertex);
            if (index < 0) continue;
            int32_t& bone = slot[index].bone;
            if (bone < 0 || bone >= int(newBones.size())) continue;
            if (const int newBone = newBones[bone]; newBone >= 0 && newBone < GetBoneCount(mesh)) bone = newBone;
        }
}

void RemapAllBoneIndices(CPolygonMeshData& mesh, std::span<const int> newBones) {
    RemapBoneIndices(mesh, mesh.m_Vertices.GetAllHandles(), newBones);
}

void MoveBoneWeights(CPolygonMeshData& mesh, std::span<const int> bones, int target) {
    const CUtlVector<std::span<BoneWeight_t>> slots = GetBoneWeights(mesh);
    for (int vertex = 0; vertex < mesh.m_Vertices.Count(); ++vertex) {
        BoneWeight_t *firstFreed = nullptr, *ofTarget = nullptr;
        float moved = 0;
        // With bones 3 and 4 going to 7, a vertex with 3: 0.5, 4: 0.3 and 7: 0.2 ends with 7: 1.0.
        // Had it 9 in place of 7, the slot of bone 3 would become 7: 0.8.
        for (std::span<BoneWeight_t> slot : slots) {
            BoneWeight_t& value = slot[vertex];
            if (std::ranges::count(bones, value.bone)) {
                moved += value.weight;
                value = {};
                if (!firstFreed) firstFreed = &value;
            } else if (value.bone == target) {
                ofTarget = &value;
            }
        }
        // A slot that already names the target is preferred, so that the bone doesn't end up in
        // two slots. A vertex with none of the bones stays as it is.
        if (firstFreed && ofTarget) ofTarget->weight += moved;
        if (firstFreed && !ofTarget) *firstFreed = {target, moved};
    }
}

bool RedistributeBoneWeights(CPolygonMeshData& mesh, std::span<const int> bones, std::span<const int> targets) {
    if (bones.empty() || targets.empty()) return false;
    // A target given twice gets one share. The order here also ties receivers[i] to
    // slotOfReceiver[i] below.
    CUtlOrderedSet<int> receivers;
    for (int target : targets) receivers.Add(target);
    const CUtlVector<std::span<BoneWeight_t>> slots = GetBoneWeights(mesh);
    CUtlVector<BoneWeight_t*> slotOfReceiver;

    for (int vertex = 0; vertex < mesh.m_Vertices.Count(); ++vertex) {
        float removed = 0;
        bool isAffected = false;
        for (std::span<BoneWeight_t> slot : slots) {
            BoneWeight_t& value = slot[vertex];
            if (value.weight == 0 || !std::ranges::count(bones, value.bone)) continue;
            removed += value.weight;
            value = {};
            isAffected = true;
        }
        if (!isAffected) continue;

        auto findSlot = [&](auto isWanted) -> BoneWeight_t* {
            for (std::span<BoneWeight_t> slot : slots)
                if (isWanted(slot[vertex])) return &slot[vertex];
            return nullptr;
        };
        slotOfReceiver.RemoveAll();
        // Targets that already have weight at this vertex keep their slot; null marks those that
        // still need one.
        for (int bone : receivers)
            slotOfReceiver.push_back(findSlot([&](auto& value) { return value.bone == bone && value.weight != 0; }));
        // A slot handed out here still has weight 0, so the list must be checked or the next
        // target would get the same one. Targets left without a slot get nothing.
        for (BoneWeight_t*& slot : slotOfReceiver)
            if (!slot)
                slot = findSlot([&](auto& value) { return value.weight == 0 && !slotOfReceiver.HasElement(&value); });
        // At least one slot was cleared above, so some target has a slot and the divisor isn't 0.
        // With 3: 0.6 and 4: 0.4, giving bone 3 to 4 and 5 makes shares of 0.3: bone 4 gets 0.7
        // and bone 5 gets 0.3.
        const float share = removed / float(slotOfReceiver.Count() - std::ranges::count(slotOfReceiver, nullptr));
        for (int i = 0; i < slotOfReceiver.Count(); ++i)
            if (BoneWeight_t* slot = slotOfReceiver[i]) *slot = {receivers[i], slot->weight + share};
    }
    // True even if no vertex used any of the bones.
    return true;
}

bool RemoveBones(CPolygonMeshData& mesh, std::span<const int> bones, int target) {
    if (bones.empty() || std::ranges::count(bones, target) || target < 0 || target >= GetBoneCount(mesh)) return false;
    MoveBoneWeights(mesh, bones, target);
    CUtlVector<int> newBones;
    int kept = 0;
    // Needs the old bone count, so the names are removed last. Removing 1 and 3 of five bones
    // gives 0, -1, 1, -1, 2.
    for (int bone = 0; bone < GetBoneCount(mesh); ++bone)
        newBones.push_back(std::ranges::count(bones, bone) ? -1 : kept++);
    // A second pass, because the target may come after a removed bone. With target 4 the list
    // becomes 0, 2, 1, 2, 2. Cleared slots name bone 0, so they need a valid number when bone 0
    // itself is removed.
    for (int& bone : newBones)
        if (bone < 0) bone = newBones[target];
    RemapAllBoneIndices(mesh, newBones);
    mesh.RemoveStrings(bones);
    return true;
}

void RemoveSkinning(CPolygonMeshData& mesh) {
    RemoveBoneStreams(mesh);
    mesh.SetStringList({});
}

void SkinAllVerticesToBone(CPolygonMeshData& mesh, TextView boneName) {
    RemoveBoneStreams(mesh);
    if (boneName.empty()) return;
    // Copied before the mesh's list of names is replaced.
    const CUtlString name(boneName);
    mesh.SetStringList({&name, 1});
    AddBoneStream(mesh, 0, kNoBone);
    std::ranges::fill(GetBoneWeights(mesh)[0], BoneWeight_t{0, 1});
}

void WeightVerticesToBone(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices, TextView boneName) {
    if (boneName.empty()) return;
    if (GetBoneWeights(mesh).IsEmpty()) AddBoneStream(mesh, 0, kNoBone);
    const int bone = mesh.AddString(boneName);
    // The first slot gets the full weight. The others get the same bone with weight 0, which drops
    // whatever bones the vertex had before.
    float weight = 1;
    for (std::span<BoneWeight_t> slot : GetBoneWeights(mesh)) {
        for (VertexHandle_t vertex : vertices)
            if (const int index = mesh.m_Vertices.GetElementDataIndex(vertex); index >= 0) slot[index] = {bone, weight};
        weight = 0;
    }
}
