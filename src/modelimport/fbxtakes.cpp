/*
 * Collects the takes of a scene by following its connections from animation stacks to layers, to
 * curve nodes, and from these to the curves and to the objects or shape channels they move. One
 * TakeReader serves all stacks, so a curve used by several is read once. Only curves with keys are
 * kept, and stacks that move nothing are dropped. The frame rate comes separately, from the global
 * settings.
 */
#include "modelimport/fbxtakes.h"

#include <algorithm>
#include <cmath>
#include <set>

// Replaces the own pose axis by axis: with a curve for Y alone, X and Z stay as they are.
FbxPose FbxMotion::GetPose(const FbxPose& own, double time) const {
    FbxPose pose = own;
    const auto move = [&](Imath::V3d& value, const Curves& curves) {
        for (int axis = 0; axis < 3; ++axis)
            if (curves[axis]) value[axis] = curves[axis]->GetValue(time);
    };
    move(pose.translation, translation), move(pose.rotation, rotation), move(pose.scaling, scaling);
    return pose;
}

namespace {

class TakeReader {
public:
    explicit TakeReader(const FbxGraph& graph) : m_Graph(graph) {}

    // False when it moves nothing.
    bool Read(CFbxParseNode& stack, FbxTake& take) {
        take.name = GetFbxName(stack);
        std::set<const CFbxParseNode*> read;
        for (const FbxGraph::Link& layer : m_Graph.GetChildren(GetFbxId(stack), "AnimationLayer")) {
            // The same record may be connected more than once; the set lets each layer and curve
            // node count once per take.
            if (!read.insert(layer.record).second) continue;
            for (const FbxGraph::Link& node : m_Graph.GetChildren(GetFbxId(*layer.record), "AnimationCurveNode"))
                if (read.insert(node.record).second) ReadCurveNode(GetFbxId(*node.record), take);
        }
        if (take.objects.empty() && take.shapes.empty()) return false;
        take.start = m_Graph.FindNumber(stack, "LocalStart").value_or(0);
        take.stop = m_Graph.FindNumber(stack, "LocalStop").value_or(0);
        // Without a usable range in the file, the keys give it. Both ends at 0 count as missing,
        // too.
        if (take.stop < take.start || (take.start == 0 && take.stop == 0)) SpanKeys(take);
        return true;
    }

private:
    // Null without keys.
    std::shared_ptr<const FbxCurve> FindCurve(int64_t curveNode, std::string_view property) {
        for (const FbxGraph::Link& link : m_Graph.GetChildren(curveNode, "AnimationCurve")) {
            if (link.property != property) continue;
            // The reference stays inside the map, so filling it stores the curve for later takes.
            // One without keys is stored as well, but passed over.
            std::shared_ptr<const FbxCurve>& curve = m_Curves[link.record];
            if (!curve) curve = std::make_shared<FbxCurve>(ReadFbxCurve(m_Graph.GetScene().file, *link.record));
            if (!curve->keys.empty()) return curve;
        }
        return nullptr;
    }

    void ReadCurveNode(int64_t id, FbxTake& take) {
        constexpr std::pair<const char*, FbxMotion::Curves FbxMotion::*> kMoved[] = {
            {"Lcl Translation", &FbxMotion::translation},
            {"Lcl Rotation", &FbxMotion::rotation},
            {"Lcl Scaling", &FbxMotion::scaling},
        };
        for (const FbxGraph::Link& object : m_Graph.GetParents(id, "Model"))
            for (const auto& [property, member] : kMoved) {
                if (object.property != property) continue;
                const FbxMotion::Curves curves{FindCurve(id, "d|X"), FindCurve(id, "d|Y"), FindCurve(id, "d|Z")};
                if (curves == FbxMotion::Curves()) continue;
                FbxMotion::Curves& known = take.objects[GetFbxId(*object.record)].*member;
                // Layers aren't blended. The first that moves a property keeps all three axes: if
                // it has X alone, a later layer's Y is ignored.
                if (known == FbxMotion::Curves()) known = curves; // or an earlier layer moves it
            }
        for (const FbxGraph::Link& channel : m_Graph.GetParents(id, "Deformer")) {
            if (channel.property != "DeformPercent") continue;
            // The node's own curve, shared by all names of the shape; a channel without keys adds
            // no shape.
            FbxTake::Shape shape{{}, FindCurve(id, "d|DeformPercent")};
            if (!shape.percent) continue;
            shape.names.push_back(GetFbxName(*channel.record));
            for (const FbxGraph::Link& geometry : m_Graph.GetChildren(GetFbxId(*channel.record), "Geometry"))
                shape.names.push_back(GetFbxName(*geometry.record));
            take.shapes.push_back(std::move(shape));
        }
    }

    // Needs at least one curve, or the ends would stay infinite. Read makes sure of it: an object
    // or shape gets into the take only with a curve that has keys. Keys are sorted, so the first
    // and last are the outermost.
    static void SpanKeys(FbxTake& take) {
        take.start = INFINITY, take.stop = -INFINITY;
        const auto add = [&](const std::shared_ptr<const FbxCurve>& curve) {
            if (!curve) return;
            take.start = std::min(take.start, curve->keys.front().time);
            take.stop = std::max(take.stop, curve->keys.back().time);
        };
        for (const auto& [id, motion] : take.objects)
            for (const FbxMotion::Curves* curves : {&motion.translation, &motion.rotation, &motion.scaling})
                std::ranges::for_each(*curves, add);
        for (const FbxTake::Shape& shape : take.shapes) add(shape.percent);
    }

    const FbxGraph& m_Graph;
    std::unordered_map<const CFbxParseNode*, std::shared_ptr<const FbxCurve>> m_Curves;
};

} // namespace

std::vector<FbxTake> ReadFbxTakes(const FbxGraph& graph) {
    std::vector<FbxTake> takes;
    CFbxParseNode* const objects = graph.FindSection("Objects");
    if (!objects) return takes;
    TakeReader reader(graph);
    for (CFbxParseNode& record : objects->children)
        if (FbxTake take; record.name == "AnimationStack" && reader.Read(record, take))
            takes.push_back(std::move(take));
    return takes;
}

double GetFbxFrameRate(const FbxGraph& graph) {
    // By the format's time modes. Those of television, negative here, are a little slower; 0 stands for any other rate.
    constexpr int kRates[] = {30, 120, 100, 60, 50, 48, 30, 30, -30, -30, 25, 24, 1000, -24, 0, 96, 72, -60, -120};
    CFbxParseNode* const settings = graph.FindSection("GlobalSettings");
    const double mode = settings ? graph.FindNumber(*settings, "TimeMode").value_or(0) : 0;
    // Missing, negative or unknown modes fall back to 30.
    const int rate = mode >= 0 && mode < double(std::size(kRates)) ? kRates[size_t(mode)] : kRates[0];
    // Mode 11 gives 24, and mode 13 gives 24 / 1.001, about 23.976.
    if (rate != 0) return rate > 0 ? rate : -rate / 1.001;
    // Only a mode read from the settings can lead to the rate 0, so they aren't null here. A
    // custom rate out of range becomes 30.
    const double custom = graph.FindNumber(*settings, "CustomFrameRate").value_or(0);
    return custom > 0 && custom < 10000 ? custom : kRates[0];
}
