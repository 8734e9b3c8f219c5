/*
 * Builds, saves, loads and upgrades the cloth tables for chains and for self collision clusters.
 * Column texts are parsed and merged into m_Attributes by AddColumns, which the constructors call
 * and which ends a chain's upgrade. Loading starts from a newly built table, replaces each member
 * that the document holds as a whole, and for chains goes on to Upgrade. There the order matters:
 * columns must be keyed by name before springs are converted, and converted before the built-in
 * columns are merged in.
 */
#include "modeldoc/cloth/clothtable.h"

#include "modeldoc/editorsupport.h"

// An entry counts only when all three keys match. Two matches "a" and "b" append "a\nb" and return
// 2; with no match `out` stays as it was and the result is 0.
int CAuthClothDataTable::GetLog(uint32_t kind, uint64_t id, int32_t index, CBufferString* out) const {
    int count = 0;
    for (const AuthClothLog_t::Entry_t& entry : m_Log.m_Entries) {
        if (entry.kind != kind || entry.id != id || entry.index != index) continue;
        // The increment counts the entry as well as choosing the separator. No line break goes
        // before the first match, so text that the caller already has in `out` runs straight into
        // it.
        if (count++ > 0) out->Append("\n");
        out->Append(entry.text);
    }
    return count;
}

// --- Columns --------------------------------------------------------------------------------------------

static constexpr const char* kChainColumns = R"({
    joint_name = { display = "Joint Name" show = true default = "" lock = true }
    joint_parent = { display = "Parent Joint" show = false default = "" }
    simulate = { display = "Simulate" show = true default = true }
    allow_rotation = { display = "Allow Rotation" show = false default = true }
    stretch_spring = { display = "Stretch Spring" show = false default = 1.0 min = 0.0 max = 1.0 }
    child_sibling_spring = { display = "Spring Between Children" show = false default = 0.0 min = 0.0 max = 1.0 }
    bend_spring = { display = "Bend Spring" show = false default = 1.0 min = 0.0 max = 1.0 }
    torsion_spring = { display = "Torsion Spring" show = false default = 0.0 min = 0.0 max = 1.0 }
    world_collision = { display = "World Collision" show = false default = false }
    goal_strength = { display = "Goal Strength" show = true default = 0.0 min = 0.0 max = 1.0 }
    goal_damping = { display = "Goal Damping" show = false default = 0.0 min = 0.0 max = 1.0 }
    drag = { display = "Extra Drag" show = false default = 0.0 min = 0.0 max = 1.0 }
    mass = { display = "Mass" show = false default = 1.0 min = 0.0 }
    gravity_z = { display = "Gravity" show = false default = 1.0 }
    collision_radius = { display = "Collision Radius" show = false default = 0.0 min = 0.0 }
    lock_translation = { display = "Lock Translation" show = false default = false }
    suspender = { display = "Suspender Spring" show = false default = 0.0 }
    antishrink = { display = "Antishrink Strength" show = false default = 1.0 min = 0.0 max = 1.0 }
    stray_radius = { display = "Stray Radius" show = false default = 0.0 min = 0.0 }
    stray_radius_stretchiness = { display = "Stray Radius Stretchiness" show = false default = 0.0 min = 0.0 }
    friction = { display = "Friction" show = false default = 0.0 min = 0.0 max = 1.0 }
    vertex_map = { display = "Vertex Map" show = false default = "" verify = "vertex_map" }
    end_effector = { display = "End Effector" show = false default = 0.0 lock_default_value = true }
    stiff_hinge = { display = "Stiff Hinge" show = true default = 0.0 min = 0.0 max = 1.0 lock_root2 = true }
    stiff_hinge_angle = { display = "Stiff Hinge Angle" show = true default = 0.0 min = 0.0 max = 180.0 lock_root2 = true }
    motion_bias = { display = "Motion Bias" show = true default = 0.0 min = -1.0 max = 1.0 lock_root = true }
    extra_iterations = { display = "Extra Iterations" show = true default = 0 min = 0 max = 5 }
    twist_relax = { display = "Twist Relax" show = true default = 0.0 min = 0.0 max = 1.0 }
    extrude_sides = { display = "Extrude Sides" show = false default = 0 min = 0 max = 4 }
    extrude_radius = { display = "Extrude Radius" show = false default = 5.0 min = 0.0 }
    extrude_twist = { display = "Extrude Twist" show = false default = 0.0 }
})";

// Only the constructor merges these, so a change here doesn't reach a stored cluster that brings
// its own "attrs".
static constexpr const char* kClusterColumns = R"({
    joint_name = { display = "Joint Name" show = true default = "" }
    collision_radius = { display = "Collision Radius" show = true default = 2.0 }
    stray_radius = { display = "Max Range/Radius" show = true default = 2.0 }
    stiffness = { display = "Stiffness" show = true default = 1.0 }
})";

void CAuthClothDataTable::AddColumns(const char* columns) {
    const KeyValues3 all = HelperParameters(columns);
    for (int i = 0; i < all.GetMemberCount(); ++i) {
        bool isNew = false;
        // `isNew` decides everything below: a new column takes all members of the text, an
        // existing one only those that it doesn't own.
        KeyValues3& column = *m_Attributes.FindOrCreateMember(all.GetMemberNameWithHash(i), &isNew);
        const KeyValues3& wanted = *all.GetMember(i);
        // The new column is already in the count, so the first one gets 1 and later ones go behind
        // those that exist.
        if (isNew) column.SetMemberInt("ui_order", m_Attributes.GetMemberCount());
        for (int m = 0; m < wanted.GetMemberCount(); ++m) {
            const CKV3MemberName name = wanted.GetMemberNameWithHash(m);
            const std::string_view text = name.GetText();
            // "display" and "show" of an existing column are left alone even when it lacks them,
            // while "default" is filled in if absent. A stored stretch_spring with default 0.5 and
            // max 2.0 keeps 0.5 and gets max 1.0. Members that the text doesn't name, such as
            // "ui_order", stay too.
            const bool isOwn = text == "display" || text == "show" || (text == "default" && column.FindMember(name));
            if (isNew || !isOwn) column.FindOrCreateMember(name)->CopyFrom(*wanted.GetMember(m));
        }
    }
}

// --- Tables ---------------------------------------------------------------------------------------------

bool CAuthClothDataTable::IsEqual(const CAuthClothDataTable& other) const {
    // The log is left out, so tables that differ only in compile messages are equal.
    return m_nVersion == other.m_nVersion && m_Joints.IsEqual(other.m_Joints) &&
           m_Attributes.IsEqual(other.m_Attributes) && m_Selection.IsEqual(other.m_Selection);
}

CAuthClothChain::CAuthClothChain() {
    m_nVersion = 1;
    AddColumns(kChainColumns);
}

// Clusters keep version 0 from the member's initializer, where new chains have 1.
CAuthClothSelfCollisionCluster::CAuthClothSelfCollisionCluster() { AddColumns(kClusterColumns); }

// Columns were once a list, and some springs were only on or off.
void CAuthClothChain::Upgrade() {
    // The form of the data decides here, not m_nVersion, which Upgrade neither reads nor changes.
    // It runs at each load, so its steps have to leave a table that is already up to date as it
    // is.
    if (!m_Attributes.IsTable()) {
        // Takes the list out and leaves an empty table in its place, which the loop then fills.
        const KeyValues3 list = std::exchange(m_Attributes, KeyValues3(KV3BasicType::Table));
        for (int i = 0; i < list.GetArrayElementCount(); ++i) {
            // A copy, because "attr" is removed from it: the name becomes the key and is no longer
            // a member of the column.
            KeyValues3 column = *list.GetArrayElement(i);
            const CUtlString name = column.GetMemberString("attr");
            column.RemoveMember("attr");
            // Entries without a name are dropped, and entries that share one end up in a single
            // column.
            if (!name.empty()) m_Attributes.FindOrCreateMember(name)->MergeFrom(column, false);
        }
    }
    // `missing` stands in for a value that isn't a number. It equals the defaults in
    // kChainColumns, so keep the two in step.
    static constexpr struct {
        CKV3MemberName column;
        double missing;
    } kSprings[] = {{"stretch_spring", 1}, {"bend_spring", 1}, {"torsion_spring", 0}, {"suspender", 0}};
    for (const auto& [name, missing] : kSprings) {
        KeyValues3* column = m_Attributes.FindMember(name);
        // AddColumns adds an absent column later, with a default that is a number already.
        if (!column) continue;
        const auto toNumber = [&](KeyValues3& value) {
            // Bool is in the list so that an old on or off goes through GetDouble instead of being
            // replaced. A text in bend_spring becomes 1, one in torsion_spring 0.
            const bool isNumber = value.GetType() == KV3BasicType::Bool || value.GetType() == KV3BasicType::Int ||
                                  value.GetType() == KV3BasicType::UInt || value.GetType() == KV3BasicType::Double;
            value.SetDouble(isNumber ? value.GetDouble() : missing);
        };
        // A column without a default gets one here, and AddColumns then keeps it.
        toNumber(*column->FindOrCreateMember("default"));
        // Only values that a row has are converted; rows without one don't gain it.
        for (int i = 0; i < m_Joints.GetArrayElementCount(); ++i)
            if (KeyValues3* value = m_Joints.GetArrayElement(i)->FindMember(name)) toNumber(*value);
    }
    // Has to be removed by name, since AddColumns never takes a column away. Values under this
    // name in the rows stay.
    m_Attributes.RemoveMember("twist_back_relax");
    AddColumns(kChainColumns);
}

// --- In documents ---------------------------------------------------------------------------------------

static void SaveTable(const CAuthClothDataTable& table, KeyValues3& stored) {
    // The keys must match those in LoadTable. The log isn't stored.
    stored.AddMember("joints")->CopyFrom(table.m_Joints);
    stored.AddMember("attrs")->CopyFrom(table.m_Attributes);
    stored.AddMember("selection")->CopyFrom(table.m_Selection);
    stored.SetMemberInt("version", table.m_nVersion);
}

// Tables from before there were versions have -1. What is missing stays as it is in a new table.
static void LoadTable(CAuthClothDataTable& table, const KeyValues3& stored) {
    table.m_nVersion = stored.GetMemberInt("version", -1);
    if (const KeyValues3* joints = stored.FindMember("joints")) table.m_Joints = *joints;
    if (const KeyValues3* columns = stored.FindMember("attrs")) table.m_Attributes = *columns;
    // Anything but an array is ignored, and the empty selection of the new table remains. "attrs"
    // is taken in any form, since Upgrade still has to see old lists.
    const KeyValues3* selection = stored.FindMember("selection");
    if (selection && selection->IsArray()) table.m_Selection = *selection;
}

// The row holds nothing but its name; it has no values for the other columns.
static void AddJoint(CAuthClothDataTable& table) {
    table.m_Joints.ArrayAddToTail()->SetMemberString("joint_name", "b");
}

void SaveValue(const CAuthClothChain& table, KeyValues3& stored, CKV3TransferSaveContext&) { SaveTable(table, stored); }
void LoadValue(CAuthClothChain& table, const KeyValues3& stored, CKV3TransferLoadContext&) {
    // The reset keeps parts of the previous value from surviving where the document has none.
    // m_Log does survive, because assigning it does nothing.
    LoadTable(table = {}, stored);
    table.Upgrade();
}
void ChangeValue(CAuthClothChain& table) { AddJoint(table); }

void SaveValue(const CAuthClothSelfCollisionCluster& table, KeyValues3& stored, CKV3TransferSaveContext&) {
    SaveTable(table, stored);
}
void LoadValue(CAuthClothSelfCollisionCluster& table, const KeyValues3& stored, CKV3TransferLoadContext&) {
    // No upgrade follows, so stored columns, when there are some, are the whole set and built-in
    // ones aren't added to them.
    LoadTable(table = {}, stored);
}
void ChangeValue(CAuthClothSelfCollisionCluster& table) { AddJoint(table); }
