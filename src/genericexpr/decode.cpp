// Makes steps of byte code.

#include "genericexpr/steps.h"

#include "morv0/parse.h"

#include <cmath>
#include <functional>
#include <span>

using namespace GenericExpr;

namespace {

// Steps call one another, and not every compiler makes jumps of that.
constexpr size_t kMaxBlockSteps = 64;

// Translates byte code block by block. A block begins with an Enter step and ends with a jump, a
// call, an end or an error. Within it the decoder knows where each value is, so constants and
// floats can go straight into the steps that use them. Between blocks all values are on the stack.
class Decoder {
public:
    // One offset more than there are bytes, since the end can be a jump's target.
    explicit Decoder(std::span<const uint8_t> code) : m_Code(code), m_Offsets(code.size() + 1) {}

    ExprSteps Run() {
        // Must come first: a jump can lead backwards, and the loop has to know where to begin a
        // new block before it reaches the jump.
        FindTargets();
        for (size_t at = 0; at <= m_Code.size(); at += Length(at)) {
            // The block runs into the next one: a jump by 1 leads to the Enter step that follows.
            if (m_bInBlock && (m_Offsets[at].isTarget || m_Steps.size() - m_nFirst >= kMaxBlockSteps))
                EndBlock(Jump, 1);
            if (!m_bInBlock) BeginBlock(at);
            Decode(at);
        }
        // Jumps still hold byte offsets. Each target began a block, so its step is known by now,
        // and the distance replaces the offset: from step 40 to step 12 it is -28.
        for (size_t jump : m_Jumps) {
            int32_t& target = m_Steps[jump].a.number;
            target = m_Offsets[target].step - int32_t(jump);
        }
        return std::move(m_Result);
    }

private:
    // --- Byte code. Its end is an instruction, too. ---

    Opcode OpcodeAt(size_t at) const { return at < m_Code.size() ? Opcode(m_Code[at]) : OP_END; }
    Operand OperandAt(size_t at) const {
        return OpcodeAt(at) < OPCODE_COUNT ? kOpcodes[OpcodeAt(at)].operand : Operand::None;
    }
    size_t Length(size_t at) const { return 1 + OperandSize(OperandAt(at)); }
    // A 3-byte instruction at offset 8 of 10 bytes would end at 11, so it is cut off.
    bool IsCutOff(size_t at) const { return at < m_Code.size() && at + Length(at) > m_Code.size(); }
    // Reads two bytes, so IsCutOff() must be ruled out first.
    uint16_t IndexAt(size_t at) const { return Length(at) > 1 ? Read<uint16_t>(&m_Code[at + 1]) : 0; }

    // Walks the code just as Run() does. Marking where instructions begin lets Decode() refuse
    // jumps into the middle of one.
    void FindTargets() {
        for (size_t at = 0; at <= m_Code.size(); at += Length(at)) {
            m_Offsets[at].isInstruction = true;
            if (OperandAt(at) == Operand::Offset && !IsCutOff(at) && IndexAt(at) <= m_Code.size())
                m_Offsets[IndexAt(at)].isTarget = true;
        }
    }

    // Checks the instruction before it uses the operand. A bad one doesn't stop the decoding: it
    // becomes a Damaged step that carries the outcome and ends the block.
    void Decode(size_t at) {
        const Opcode opcode = OpcodeAt(at);
        if (opcode >= OPCODE_COUNT) return EndBlock(Damaged, int(Outcome::InvalidInstruction), opcode);
        if (IsCutOff(at)) return EndBlock(Damaged, int(Outcome::CutOff));
        const Operand operand = OperandAt(at);
        const uint16_t index = IndexAt(at);
        if (operand == Operand::Offset && (index > m_Code.size() || !m_Offsets[index].isInstruction))
            return EndBlock(Damaged, int(Outcome::BadJump));
        if (operand == Operand::Temp && index >= EXPR_MAX_TEMPS) return EndBlock(Damaged, int(Outcome::NoTemp));
        m_Result.usesTemps |= operand == Operand::Temp;
        // The component follows the opcode and the two bytes of the index.
        if (operand == Operand::Component && m_Code[at + 3] > 3) return EndBlock(Damaged, int(Outcome::NoComponent));
        // One more than the highest index used: a load of variable 7 makes it at least 8.
        if (operand == Operand::Variable || operand == Operand::Component)
            m_Result.variableCount = std::max(m_Result.variableCount, size_t(index) + 1);

        switch (opcode) {
        case OP_END: return EndBlock(End);
        case OP_JUMP: return EndWithJump(Jump, index);
        case OP_JUMP_IF_TRUE: return EndWithChoice(JumpIf<true, false>, index);
        case OP_JUMP_IF_FALSE: return EndWithChoice(JumpIf<false, false>, index);
        case OP_OR_JUMP: return EndWithChoice(JumpIf<true, true>, index);
        case OP_AND_JUMP: return EndWithChoice(JumpIf<false, true>, index);
        case OP_CALL_SUB: return EndWithJump(CallSubroutine, index);
        case OP_RETURN_SUB: return EndBlock(ReturnFromSubroutine);
        // The byte code doesn't tell how many values the function takes, so places can't be
        // followed across the call and a new block has to begin.
        case OP_CALL_FUNCTION: return EndBlock(CallFunction, index);
        // Adds no step: the constant waits in m_Values until something takes it or Settle() puts
        // it on the stack.
        case OP_PUSH_CONST: return Push(Source::Constant, {.constant = Read<float>(&m_Code[at + 1])});
        case OP_LOAD_TEMP: return AddValue(LoadTemp, {.number = index});
        case OP_STORE_TEMP: return AddStore(StoreTemp, {.number = index});
        case OP_LOAD_BOOL:
            return AddValue(Load<[](const void* v) { return float(Read<uint8_t>(v) != 0); }>, Variable(index));
        case OP_LOAD_INT8: return AddValue(Load<Number<int8_t>>, Variable(index));
        case OP_LOAD_INT16: return AddValue(Load<Number<int16_t>>, Variable(index));
        case OP_LOAD_INT32: return AddValue(Load<Number<int32_t>>, Variable(index));
        case OP_LOAD_UINT8: return AddValue(Load<Number<uint8_t>>, Variable(index));
        case OP_LOAD_UINT16: return AddValue(Load<Number<uint16_t>>, Variable(index));
        case OP_LOAD_UINT32: return AddValue(Load<Number<uint32_t>>, Variable(index));
        // Needs no conversion, so unlike the other types it can be read where it is used.
        case OP_LOAD_FLOAT: return Push(Source::Variable, Variable(index));
        case OP_LOAD_FLOAT_COMPONENT: return Push(Source::Variable, Variable(index, m_Code[at + 3]));
        case OP_STORE_BOOL: return AddStore(Store<[](float v) { return uint8_t(IsTrue(v)); }>, Variable(index));
        case OP_STORE_INT8: return AddStore(Store<TruncateTo<int8_t>>, Variable(index));
        case OP_STORE_INT16: return AddStore(Store<TruncateTo<int16_t>>, Variable(index));
        case OP_STORE_INT32: return AddStore(Store<TruncateTo<int32_t>>, Variable(index));
        case OP_STORE_UINT8: return AddStore(Store<TruncateTo<uint8_t>>, Variable(index));
        case OP_STORE_UINT16: return AddStore(Store<TruncateTo<uint16_t>>, Variable(index));
        case OP_STORE_UINT32: return AddStore(Store<TruncateTo<uint32_t>>, Variable(index));
        case OP_STORE_FLOAT: return AddStore(Store<std::identity{}>, Variable(index));
        case OP_OR: return AddBinary<[](float a, float b) { return IsTrue(a) || IsTrue(b); }>();
        case OP_AND: return AddBinary<[](float a, float b) { return IsTrue(a) && IsTrue(b); }>();
        case OP_NOT: return AddUnary<[](float v) { return !IsTrue(v); }>();
        // Values up to 0.001 apart count as equal, so 2.0005 equals 2.
        case OP_EQ: return AddBinary<[](float a, float b) { return std::fabs(a - b) <= 0.001f; }>();
        case OP_NE: return AddBinary<[](float a, float b) { return 0.001f < std::fabs(a - b); }>();
        case OP_GT: return AddBinary<std::greater{}>();
        case OP_GTE: return AddBinary<std::greater_equal{}>();
        case OP_LT: return AddBinary<std::less{}>();
        case OP_LTE: return AddBinary<std::less_equal{}>();
        case OP_ADD: return AddBinary<std::plus{}>();
        case OP_SUB: return AddBinary<std::minus{}>();
        case OP_MUL: return AddBinary<std::multiplies{}>();
        case OP_DIV: return AddBinary<std::divides{}>();
        case OP_MOD: return AddBinary<[](float a, float b) { return std::fmod(a, b); }>();
        case OP_NEGATE: return AddUnary<std::negate{}>();
        case OPCODE_COUNT: break;
        }
    }

    template <class T> static float Number(const void* variable) { return float(Read<T>(variable)); }
    static Input Variable(uint16_t index, uint16_t component = 0) { return {.variable = {index, component}}; }

    // --- The values of the block. Constants and floats are used where they are, until they must be on the stack. ---

    struct Value {
        Source source;
        // A constant, a variable or a place on the stack, depending on the source.
        Input input;
    };

    // The next free place, relative to the top of the stack when the block began. It is negative
    // once the block has taken more than it has made: after two values from below it is -2.
    int32_t Depth() { return int32_t(m_Values.size()) - First().a.number; }

    void Push(Source source, Input input) {
        m_Values.push_back({source, input});
        // The Enter step collects the greatest depth of the block in b, and in a the number of
        // values taken from below.
        First().b.number = std::max(First().b.number, Depth());
    }

    Value Pop() {
        // The block has no value of its own left, so it takes one from before it: first place -1,
        // then -2.
        if (m_Values.empty()) return {Source::Stack, {.number = -++First().a.number}};
        const Value value = m_Values.back();
        m_Values.pop_back();
        m_nSettled = std::min(m_nSettled, m_Values.size());
        // The value that the last step made can be taken from there instead of from the stack.
        const bool isLast = value.source == Source::Stack && value.input.number == m_nLastPlace;
        return isLast ? Value{Source::Last, {}} : value;
    }

    // Puts waiting constants and variables on the stack, the lowest first. The first m_nSettled
    // values are there already and are skipped.
    void Settle() {
        for (; m_nSettled < m_Values.size(); ++m_nSettled) {
            Value& value = m_Values[m_nSettled];
            // Values keep their places, because First().a grows only while m_Values is empty.
            const int32_t place = int32_t(m_nSettled) - First().a.number;
            if (value.source == Source::Constant)
                Add(Replace<std::identity{}, Source::Constant>, value.input, {}, place);
            if (value.source == Source::Variable)
                Add(Replace<std::identity{}, Source::Variable>, value.input, {}, place);
            value = {Source::Stack, {.number = place}};
        }
    }

    // --- Steps ---

    void Add(Step::Function run, Input a, Input b, int32_t place) {
        m_Steps.push_back({run, a, b, place});
        m_nLastPlace = place;
    }
    void AddValue(Step::Function run, Input a, Input b = {}) {
        // The operands are popped by now, so the result goes where the first of them was. In "2 *
        // n" with an 8-bit n, 2 waits for place 0, n is loaded to place 1, and the product goes to
        // place 0.
        Add(run, a, b, Depth());
        Push(Source::Stack, {.number = Depth()});
    }

    template <auto FUNCTION> void AddUnary() {
        const Value a = Pop();
        AddValue(Choose(a.source, []<Source A> { return Replace<FUNCTION, A>; }), a.input);
    }
    template <auto FUNCTION> void AddBinary() {
        // The right operand is on top, so b has to be popped first; otherwise a - b would become b
        // - a.
        const Value b = Pop(), a = Pop();
        const auto run = Choose(
            a.source, [&]<Source A> { return Choose(b.source, []<Source B> { return Combine<FUNCTION, A, B>; }); });
        AddValue(run, a.input, b.input);
    }
    // Turns a source known at run time into a template argument, so that there is a separate step
    // function for each combination of sources.
    template <class Function> static Step::Function Choose(Source source, Function function) {
        switch (source) {
        case Source::Last: return function.template operator()<Source::Last>();
        case Source::Stack: return function.template operator()<Source::Stack>();
        case Source::Constant: return function.template operator()<Source::Constant>();
        case Source::Variable: break;
        }
        return function.template operator()<Source::Variable>();
    }

    // Variables whose values are still to be read may be where the value goes.
    void AddStore(Step::Function run, Input to) {
        Settle();
        // The result isn't needed: after Settle() the value is on the stack, and Depth() is now
        // its place.
        Pop();
        m_Steps.push_back({run, to, {}, Depth()});
    }

    // --- Blocks ---

    Step& First() { return m_Steps[m_nFirst]; }

    void BeginBlock(size_t at) {
        m_nFirst = m_Steps.size();
        m_Offsets[at].step = int32_t(m_nFirst);
        // Its numbers are filled in while the block is decoded, the length by EndBlock().
        m_Steps.push_back({Enter, {.number = 0}, {.number = 0}, 0});
        m_Values.clear();
        m_nSettled = 0;
        // Matches no place, so the first Pop() can't mistake a value for the result of a step in
        // another block.
        m_nLastPlace = INT32_MAX;
        m_bInBlock = true;
    }

    void EndBlock(Step::Function run, int32_t a = 0, int32_t b = 0) {
        // The next block knows nothing of waiting values, so they must be on the stack before this
        // one ends.
        Settle();
        m_Steps.push_back({run, {.number = a}, {.number = b}, Depth()});
        First().place = int32_t(m_Steps.size() - m_nFirst);
        m_bInBlock = false;
    }

    void EndWithJump(Step::Function run, uint16_t target) {
        EndBlock(run, target);
        m_Jumps.push_back(m_Steps.size() - 1);
    }

    void EndWithChoice(Step::Function run, uint16_t target) {
        // Settling comes before the pop so that the tested value is on the stack, too, at the
        // place that EndBlock() then records.
        Settle();
        Pop();
        EndWithJump(run, target);
    }

    // A view: the bytes must stay in place while the decoder runs.
    const std::span<const uint8_t> m_Code;
    struct Offset {
        bool isInstruction = false;
        bool isTarget = false;
        int32_t step = 0; // that begins the block there
    };
    std::vector<Offset> m_Offsets;

    ExprSteps m_Result;
    std::vector<Step>& m_Steps = m_Result.steps;
    std::vector<size_t> m_Jumps; // steps that still have the offset that they lead to

    bool m_bInBlock = false;
    size_t m_nFirst = 0;         // the block's first step
    std::vector<Value> m_Values; // that the block made and didn't take
    size_t m_nSettled = 0;       // so many of them are on the stack
    int32_t m_nLastPlace = 0;    // where the result of the last step went
};

} // namespace

CGenericExprCode::CGenericExprCode(std::vector<uint8_t> bytes) : m_Bytes(std::move(bytes)) {
    // Decodes once, from the member, as the argument has been moved from. Without any bytes no
    // steps are made.
    if (!m_Bytes.empty()) m_pSteps = std::make_shared<const ExprSteps>(Decoder(m_Bytes).Run());
}
