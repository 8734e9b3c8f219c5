/*
 * Checks how a channel carries a value from one attribute to another, and how its log records and
 * replays it. The fixture joins two elements by one channel; a test then sets mode, time or
 * attribute names and calls Operate, which does the work, before it looks at the target or the
 * log. Further tests move the recorded samples, look channels up by the attributes at their ends,
 * and follow a control through its channel to the node it moves.
 */
#include "movieobjects/channel.h"

#include "movieobjects/dag.h"
#include "movieobjects/transformcontrol.h"
#include "movieobjects_test.h"

class ChannelTest : public MovieObjectsTest {
protected:
    ChannelTest()
        : m_pFrom(Create<CDmElement>("from")), m_pTo(Create<CDmElement>("to")), m_pChannel(Create<CDmeChannel>()) {
        // Source and target start with different values, so a copy that didn't happen can't pass
        // for one that did.
        m_pFrom->SetValue("value", 3.0f);
        m_pTo->SetValue("value", 0.0f);
        m_pChannel->m_FromElement = m_pFrom;
        m_pChannel->m_FromAttribute.Set("value");
        m_pChannel->SetOutput(m_pTo, "value");
    }
    CDmElement *m_pFrom, *m_pTo;
    CDmeChannel* m_pChannel;
};

TEST_F(ChannelTest, PassesValuesOn) {
    m_pChannel->Operate();
    EXPECT_EQ(m_pTo->GetValue<float>("value"), 3);
    EXPECT_TRUE(ElementCast<CDmeFloatLog>(m_pChannel->m_Log)) << "the first look at the source makes one";

    // Only the name is changed here, without SetOutput, so the channel has to notice by itself
    // that it points to another attribute.
    m_pTo->SetValue("other", 0.0f);
    m_pChannel->m_ToAttribute.Set("other");
    m_pChannel->Operate();
    EXPECT_EQ(m_pTo->GetValue<float>("other"), 3);

    CDmArrayRef<float>(m_pFrom, "array", true).CopyArray(CUtlVector<float>{1, 2, 4});
    CDmArrayRef<float>(m_pTo, "array", true).CopyArray(CUtlVector<float>{0, 0});
    m_pChannel->m_FromAttribute.Set("array");
    // Entry 2 of {1, 2, 4} goes to entry 1 of the target, so the two indices can't be mixed up
    // unnoticed.
    m_pChannel->m_nFromIndex = 2;
    m_pChannel->SetOutput(m_pTo, "array", 1);
    m_pChannel->Operate();
    EXPECT_EQ(m_pTo->GetArray<float>("array")[1], 4);
    m_pChannel->m_nFromIndex = 3; // outside
    // The source has entries 0 to 2, so there is nothing to pass on and the target keeps the 4 of
    // the run before.
    m_pChannel->Operate();
    EXPECT_EQ(m_pTo->GetArray<float>("array")[1], 4);
}

// Records 0, 1, 4 and 9 at ticks 0, 1000, 2000 and 3000. Recording also passes each value on at
// once.
TEST_F(ChannelTest, RecordsAndPlays) {
    m_pChannel->m_nMode = CHANNEL_RECORD;
    for (int i = 0; i < 4; ++i) {
        m_pFrom->SetValue("value", float(i * i));
        m_pChannel->m_CurrentTime = DmeTime_t{i * 1000};
        m_pChannel->Operate();
        EXPECT_EQ(m_pTo->GetValue<float>("value"), i * i);
    }
    m_pChannel->m_nMode = CHANNEL_PLAY;
    // The times are out of order and the source still holds 9, so the right values can only come
    // from the log.
    for (const int i : {1, 3, 2, 0}) {
        m_pChannel->m_CurrentTime = DmeTime_t{i * 1000};
        m_pChannel->Operate();
        EXPECT_EQ(m_pTo->GetValue<float>("value"), i * i) << "at " << i;
    }
    // A new type of the source is no reason to lose what was recorded.
    m_pFrom->SetValue("number", 1);
    m_pChannel->m_FromAttribute.Set("number");
    // The attribute is now an int while the log holds floats. The lookup has to deal with the new
    // name, and the recorded keys must still be there after it.
    FindChannelForAttribute(m_pFrom->GetAttribute("number"), CHANNEL_READS);
    EXPECT_FALSE(m_pChannel->m_Log->IsEmpty());
}

TEST_F(ChannelTest, RecordingsLeaveAloneWhatIsBeforeThem) {
    // The keys set below lie on this line, so between 1000 and 5000 the old curve equals the time,
    // and outside it stays at its end values.
    const auto curve = [](int time) { return std::clamp(float(time), 1000.0f, 5000.0f); };
    // The starts lie before the first key, on it, between keys, on a key in the middle, on the
    // last key and after it.
    for (const int start : {500, 1000, 1500, 2000, 5000, 6000}) {
        auto* log = ElementCast<CDmeFloatLog>(CreateLogForAttributeType(DmAttributeType_t::Float, m_File));
        m_pChannel->m_Log = log;
        for (const int time : {1000, 2000, 2500, 5000}) log->GetTopLayer()->SetKey({time}, curve(time));
        const auto record = [&](int from) {
            for (int i = 0; i < 10; ++i) {
                m_pChannel->m_CurrentTime = DmeTime_t{from + 100 * i};
                m_pFrom->SetValue("value", float(7000 + i));
                m_pChannel->m_nMode = CHANNEL_RECORD;
                m_pChannel->Operate();
                m_pChannel->Operate(); // once more for the same frame
            }
            for (int i = 0; i < 10; ++i) EXPECT_EQ(log->GetValue({from + 100 * i}), 7000 + i) << from << " " << i;
            // Looks at each tick, not just at the keys: a recording that starts between two keys
            // must not bend the old curve on its way to 7000.
            for (int time = 1000; time < from; ++time)
                ASSERT_NEAR(log->GetValue({time}), curve(time), 0.01f) << from << " at " << time;
        };
        // The channel is shared by all rounds, so the start of the previous recording has to be
        // forgotten. It is not reset between the two calls below, which makes the second a step
        // back within one recording.
        m_pChannel->m_RecordStartTime = kInvalidTime;
        record(start);
        record(start - 300); // the user has gone back
        // Twenty frames were recorded, but their values rise in straight lines, so keys in the
        // middle of a line add nothing and must not pile up.
        EXPECT_LT(log->GetTopLayer()->GetKeyCount(), 8);
    }
}

TEST_F(ChannelTest, SamplesMoveWithTheirCurve) {
    auto* log = ElementCast<CDmeFloatLog>(CreateLogForAttributeType(DmAttributeType_t::Float, m_File));
    m_pChannel->m_Log = log;
    auto* layer = ElementCast<CDmeFloatLogLayer>(log->GetTopLayer());
    layer->AppendKey({100}, 1);
    layer->AppendKey({200}, 5);
    CDmElement* curve = Create<CDmElement>();
    m_pChannel->SetValue("graphCurve", curve->GetHandle());
    for (const char* name : {"keysTime_0", "keysInTime_0"})
        CDmArrayRef<DmeTime_t>(curve, name, true).CopyArray(CUtlVector<DmeTime_t>{{100}, {200}});
    // The order shows in the numbers: 200 * 2 + 10 = 410 for the time, and 5 * 2 + 1 = 11 for the
    // value, whose first argument is added after the second has scaled it.
    m_pChannel->ScaleSampleTimes(2);
    m_pChannel->ShiftSampleTimes({10});
    m_pChannel->ScaleSampleValues(1, 2);
    EXPECT_EQ(layer->m_Times[1].m_nTicks, 410);
    EXPECT_EQ(layer->GetKeyValue(1), 11);
    EXPECT_EQ(curve->GetArray<DmeTime_t>("keysTime_0")[0].m_nTicks, 210);
    // Times of keys are scaled and shifted, 100 * 2 + 10 = 210, but these are only scaled, as a
    // length would be: 100 * 2 = 200.
    EXPECT_EQ(curve->GetArray<DmeTime_t>("keysInTime_0")[0].m_nTicks, 200);
}

TEST_F(ChannelTest, AreFoundByWhatTheyReadAndWrite) {
    CDmAttribute *from = m_pFrom->GetAttribute("value"), *to = m_pTo->GetAttribute("value");
    EXPECT_EQ(FindChannelForAttribute(to, CHANNEL_WRITES), m_pChannel);
    EXPECT_EQ(FindChannelForAttribute(to, CHANNEL_READS), nullptr);
    // The flags can be combined, and then a match at either end is enough.
    EXPECT_EQ(FindChannelForAttribute(from, CHANNEL_READS | CHANNEL_WRITES), m_pChannel);
    EXPECT_FALSE(m_pChannel->m_Log) << "questions change nothing";
    // Names of attributes are compared without regard to case; without a name, any attribute of
    // the element will do.
    EXPECT_EQ(FindChannelTargetingElement(m_pTo, "VALUE"), m_pChannel);
    EXPECT_EQ(FindChannelTargetingElement(m_pTo), m_pChannel);
    EXPECT_EQ(FindChannelTargetingElement(m_pTo, "name"), nullptr);
    EXPECT_EQ(FindChannelTargetingElement(m_pFrom), nullptr);
}

TEST_F(ChannelTest, ControlsKnowTheirNode) {
    auto* control = Create<CDmeTransformControl>();
    EXPECT_FALSE(control->GetControlledDag());
    auto* node = Create<CDmeDag>();
    // The control finds its node through the channel: from m_OrientationChannel to the transform
    // it writes, and on to the node that owns that. The node finds the control by the same links
    // in reverse, so all of them must be set first.
    m_pChannel->SetOutput(node->m_Transform, "orientation");
    m_pChannel->m_FromElement = control;
    control->m_OrientationChannel = m_pChannel;
    EXPECT_EQ(control->GetControlledDag(), node);
    EXPECT_EQ(node->FindTransformControl(), control);
    // The attribute is optional, and as long as it is absent the position is the origin.
    EXPECT_EQ(control->GetDefaultPosition(), Vector());
    control->SetValue("defaultPosition", Vector(1, 2, 3));
    EXPECT_EQ(control->GetDefaultPosition(), Vector(1, 2, 3));
}
