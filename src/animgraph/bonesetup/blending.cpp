/*
 * Combines two poses channel by channel, or scales one, for the bone setup's operations.
 * ForEachChannel picks the channels of a weight list and the elements that count at the pose's
 * level of detail, and Apply runs a small function object on each of them, chosen by element type.
 * Blends leave a channel alone where the other pose lacks it. Differences are made by Subtract,
 * weakened by Scale and put on a pose by Add, and they treat a missing channel as identity.
 */
#include "animgraph/bonesetup/elements.h"
#include "animgraph/bonesetup/operations.h"

using namespace PoseElement;

namespace PoseOperations {

using ElementList = CModelAnimationData::ElementList_t;
using Start = CBoneSetupPose::Start;

// function(channel, elements)
template <class Function>
static void ForEachChannel(const CBoneSetupPose& pose, const WeightList& list, Function function) {
    // Channels that the pose doesn't have are skipped, so a list may name more of them than it
    // holds.
    for (const CModelAnimationData::WeightedChannel_t& weighted : list.m_Channels)
        if (weighted.m_nChannel >= 0 && weighted.m_nChannel < pose.GetChannelCount())
            function(weighted.m_nChannel, weighted.m_LODs[pose.GetLOD()]);
}

// List 0 stands in for operations that are given no weight list. Animation data must therefore
// have at least one.
static const WeightList* GetFullList(const CBoneSetupPose& pose) {
    const CModelAnimationData* data = pose.GetAnimationData();
    return data ? &data->m_WeightLists[0] : nullptr;
}

// operation(element, the other pose's, its share in the list)
template <class Operation>
static void Apply(PoseChannel_t& to, const PoseChannel_t& from, const ElementList& list, Operation operation) {
    // The type is taken from the destination alone, so both channels must hold the same type and
    // reach as far as the highest index in the list. m_Elements and m_Weights run in parallel.
    Visit(to.m_nType, [&]<class T>(T) {
        T* const elements = reinterpret_cast<T*>(to.m_pData);
        const T* const others = reinterpret_cast<const T*>(from.m_pData);
        for (int k = 0; k < list.m_Elements.Count(); ++k) {
            const int i = list.m_Elements[k];
            operation(elements[i], others[i], list.m_Weights[k]);
        }
    });
}

static void CopyElements(CBoneSetupPose& pose, const CBoneSetupPose& other, int channel, const ElementList& list) {
    pose.m_Statistics.m_nCopied += list.m_Elements.Count();
    // The share is ignored: a listed element is copied whole.
    Apply(pose.Write(channel), other.GetChannel(channel), list, [](auto& a, const auto& b, float) { a = b; });
}

void Copy(CBoneSetupPose& pose, const CBoneSetupPose& other) {
    const WeightList* list = GetFullList(pose);
    if (!list || &pose == &other) return;
    ForEachChannel(pose, *list, [&](int channel, const ElementList& elements) {
        // A channel that the other pose lacks keeps what it had.
        if (other.IsPresent(channel)) CopyElements(pose, other, channel, elements);
    });
}

// --- Blends ---------------------------------------------------------------------------------------------

namespace {
struct EvenBlend {
    float weight;
    template <class T> void operator()(T& a, const T& b, float share) const {
        PoseElement::Blend(a, b, weight * share);
    }
    // A flag can't be shared out, so only the weight of the whole blend decides.
    void operator()(Flag& a, const Flag& b, float) const { PoseElement::Blend(a, b, weight); }
    void operator()(Quaternion& a, const Quaternion& b, float share) const {
        // The approximate slerp takes transforms, so each rotation is wrapped in one whose other
        // parts don't matter.
        CTransform from, to;
        from.orientation = a, to.orientation = b;
        CTransformSlerpApprox(from, from, to, weight * share);
        a = from.orientation;
    }
};
} // namespace

void Slerp(CBoneSetupPose& pose, const WeightList* weights, const CBoneSetupPose& other, float weight) {
    if (!weights) return;
    // The comparison is false for NaN as well, so that NaN and negative weights both become 0.
    weight = weight > 0 ? std::min(weight, 1.0f) : 0;
    pose.m_Statistics += other.m_Statistics;
    ForEachChannel(pose, *weights, [&](int channel, const ElementList& list) {
        if (!other.IsPresent(channel) || list.m_Elements.empty()) return;
        // With nothing in the pose to blend from, the other's elements are taken whole, whatever
        // the weight: even 0.25 gives all of them. The second case saves the arithmetic where each
        // result would be the other's element anyway.
        if (!pose.IsPresent(channel) || (weight >= 1 && list.m_bAllWeightsAreOne))
            return CopyElements(pose, other, channel, list);
        pose.m_Statistics.m_nSlerped += list.m_Elements.Count();
        Apply(pose.Write(channel), other.GetChannel(channel), list, EvenBlend{weight});
    });
}

// Unlike Slerp, this doesn't limit the weight, ignores the shares of the list, and changes only
// channels that both poses have.
void Blend(CBoneSetupPose& pose, const CBoneSetupPose& other, float weight) {
    pose.m_Statistics += other.m_Statistics;
    const WeightList* list = GetFullList(pose);
    if (!list) return;
    ForEachChannel(pose, *list, [&](int channel, const ElementList& elements) {
        if (!pose.IsPresent(channel) || !other.IsPresent(channel)) return;
        pose.m_Statistics.m_nBlended += elements.m_Elements.Count();
        Apply(pose.Write(channel), other.GetChannel(channel), elements, [weight](auto& a, const auto& b, float) {
            PoseElement::Blend(a, b, weight);
        });
    });
}

// --- Differences ----------------------------------------------------------------------------------------

namespace {
struct Addition {
    float weight;
    // Only positions and the like, rotations, colours and factors have shares.
    template <int n> void operator()(Floats<n>& a, const Floats<n>& b, float share) const {
        // With b 10, weight 0.5 and share 0.5, a component of three floats grows by 2.5, and one
        // of any other size by 5.
        for (int i = 0; i < n; ++i) a.v[i] += b.v[i] * weight * (n == 3 ? share : 1);
    }
    // A scale is neutral at 1, not 0, so only its distance from 1 is weighted. With b 3, weight
    // 0.5 and share 1, a is multiplied by 2.
    void operator()(Factor& a, const Factor& b, float share) const { a.v[0] *= 1 + (b.v[0] - 1) * weight * share; }
    void operator()(Quaternion& a, const Quaternion& b, float share) const {
        // The difference goes on the right because Subtraction takes the base off the left: base *
        // (inverse base * a) is a again.
        a = QuaternionMultiplyScaledRight(a, weight * share, b);
    }
    void operator()(int32_t& a, int32_t b, float) const { a = Truncate(float(b) * weight + float(a)); }
    void operator()(Flag& a, Flag b, float) const { PoseElement::Blend(a, b, weight); }
    void operator()(Bytes& a, const Bytes& b, float share) const { // wraps around
        // 250 plus 10 gives 4.
        for (int i = 0; i < 4; ++i) a.v[i] += uint8_t(Truncate(b.v[i] * weight * share));
    }
};

struct Subtraction {
    template <int n> void operator()(Floats<n>& a, const Floats<n>& b, float) const {
        for (int i = 0; i < n; ++i) a.v[i] -= b.v[i];
    }
    void operator()(Factor& a, const Factor& b, float) const { // nothing can be told from a scale of 0
        // Such an element keeps its own scale.
        if (b.v[0] != 0) a.v[0] /= b.v[0];
    }
    void operator()(Quaternion& a, const Quaternion& b, float) const { a = QuaternionMultiplyScaledLeft(-1, b, a); }
    // Unsigned numbers wrap around, where an overflow of signed ones would be undefined.
    void operator()(int32_t& a, int32_t b, float) const { a = int32_t(uint32_t(a) - uint32_t(b)); }
    void operator()(Flag& a, Flag b, float) const { a = b; }
    void operator()(Bytes& a, const Bytes& b, float) const {
        for (int i = 0; i < 4; ++i) a.v[i] -= b.v[i];
    }
};

struct Scaling {
    float weight;
    template <int n> void operator()(Floats<n>& a, const Floats<n>&, float) const {
        for (float& v : a.v) v *= weight;
    }
    // The pull towards identity is what the weight leaves over: weight 1 keeps the rotation, 0.25
    // takes it three quarters of the way.
    void operator()(Quaternion& a, const Quaternion&, float) const { a = QuaternionNlerpToIdentity(a, 1 - weight); }
    void operator()(int32_t& a, int32_t, float) const { a = Truncate(float(a) * weight); }
    void operator()(Flag&, Flag, float) const {}
    void operator()(Bytes& a, const Bytes&, float) const {
        for (uint8_t& v : a.v) v = uint8_t(Truncate(v * weight));
    }
};
} // namespace

template <class Operation>
static void ApplyDifference(CBoneSetupPose& pose, const WeightList* weights, const CBoneSetupPose& other,
                            Operation operation) {
    if (!weights) return;
    pose.m_Statistics += other.m_Statistics;
    ForEachChannel(pose, *weights, [&](int channel, const ElementList& list) {
        if (!other.IsPresent(channel)) return;
        pose.m_Statistics.m_nAdded += list.m_Elements.Count();
        // A difference needs something to start from even where the pose lacks the channel, so it
        // begins as identity. Slerp would copy there instead.
        Apply(pose.Write(channel, Start::Identity), other.GetChannel(channel), list, operation);
    });
}

void Add(CBoneSetupPose& pose, const WeightList* weights, const CBoneSetupPose& other, float weight) {
    ApplyDifference(pose, weights, other, Addition{weight});
}

void Subtract(CBoneSetupPose& pose, const WeightList* weights, const CBoneSetupPose& other) {
    // The list only chooses the elements here, for Subtraction ignores their shares.
    ApplyDifference(pose, weights, other, Subtraction());
}

void Scale(CBoneSetupPose& pose, float weight) {
    const WeightList* list = GetFullList(pose);
    if (!list) return;
    ForEachChannel(pose, *list, [&](int channel, const ElementList& elements) {
        if (!pose.IsPresent(channel)) return;
        pose.m_Statistics.m_nScaled += elements.m_Elements.Count();
        // Scaling never looks at the second operand, so the pose stands in for it.
        Apply(pose.Write(channel), pose.GetChannel(channel), elements, Scaling{weight});
    });
}

} // namespace PoseOperations
