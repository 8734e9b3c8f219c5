/*
 * Turns the compiling of a motion or metric of an unknown class into an error at the node that
 * holds it, and returns null in place of a motion graph or an evaluator.
 */
#include "unknownmotions.h"

#include "animgraph/motionmatching/metric.h"
#include "animgraph/motionmatching/motiongraph.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/motionmatching/motionmatchingnode.h"

UNKNOWN_CLASS(CAnimGraphDoc_UnknownMotionItem, CAnimGraphDoc_MotionItem)
UNKNOWN_CLASS(CAnimGraphDoc_UnknownMotionMetric, CAnimGraphDoc_MotionMetric)

CSmartPtr<CMotionGraph> CAnimGraphDoc_UnknownMotionItem::BuildMotionGraph(CAnimGraphDoc_CompileContext& context,
                                                                          const Reflection::Object& node) const {
    context.Error(&node, "This version doesn't know the type of one of its motions");
    return nullptr;
}
CMotionMetricEvaluator* CAnimGraphDoc_UnknownMotionMetric::MakeEvaluator(const MotionMetricSource& source) const {
    // The log and the node come from source here, while a motion gets them as arguments. The null
    // fits the dimension count of 0: there are no features to evaluate.
    source.context.Error(&source.node,
                         "This version doesn't know the type of one of its metrics, so that it is left out");
    return nullptr;
}
