/*
 * Exercises the run-time descriptions of an enumeration, a constrained int, a choice and a
 * sequence that are declared here. The tests look members up in the description, then use its
 * make, assign and clear on plain pointers and read the outcome back through the typed members, so
 * both views must agree. The expected ids are positions in the declarations, so reordering members
 * or selections changes them.
 */
#include "qenat_type.h"

#include <gtest/gtest.h>

using namespace Tarnwell;

namespace {

enum class Status { ACTIVE, INACTIVE };
// The names stand in the order of the enumerators: position 1 gives "Inactive" for INACTIVE.
constexpr std::array<std::string_view, 2> enumerators(Status) { return {"Active", "Inactive"}; }

using Reason = qenat::Customized<int, qenat::isWithin<1, 3>>;

struct Destination : qenat::Choice<std::string, int> {
    // Each enumerator is the position of its type among the template arguments: port is 1, the
    // int.
    enum { routerId, port };

    SELECTIONS(Destination) = {SELECTION(routerId), SELECTION(port)};
};

struct Reachable {
    Destination choice;
    std::optional<double> priority;
    std::vector<Reason> reasons;
    Status status{};
    std::optional<std::vector<char>> bytes;

    // The choice is untagged, so a lookup in Reachable also finds its selections' names and
    // answers with the choice itself: "port" gives member 0.
    ATTRIBUTES(Reachable) = {ATTRIBUTE(choice, "Choice", e_UNTAGGED), ATTRIBUTE(priority, e_DECIMAL),
                             ATTRIBUTE(reasons), ATTRIBUTE(status, e_ATTRIBUTE, MAY_LACK), ATTRIBUTE(bytes)};
};

constexpr const qenat::Type& reachable = qenat::typeOf<Reachable>;

TEST(Type, LooksMembersUpByName) {
    const struct {
        std::string_view name;
        int id;
    } cases[] = {{"priority", 1}, {"Priority", -1}, {"priorit", -1}, {"prioritys", -1}, {"", -1},
                 {"Choice", 0},   {"choice", -1},   {"routerId", 0}, {"ROUTERID", 0},   {"port", 0}};
    for (const auto& [name, id] : cases) {
        const qenat::Member* member = qenat::lookupMember(reachable, name);
        // The distance from the first member is the id; -1 stands for a null result. "ROUTERID" is
        // found but "Priority" is not: only the untagged choice's selections match in any case.
        EXPECT_EQ(member ? member - reachable.members.data() : -1, id) << name;
    }
    // Asked of the choice itself, the name must match exactly.
    EXPECT_EQ(qenat::lookupMember(qenat::typeOf<Destination>, "PORT"), nullptr);
}

TEST(Type, LooksMembersUpById) {
    EXPECT_EQ(qenat::lookupMember(reachable, 4)->name, "bytes");
    EXPECT_EQ(qenat::lookupMember(reachable, 5), nullptr);
    EXPECT_EQ(qenat::lookupMember(reachable, -1), nullptr);
}

TEST(Type, KnowsEachMembersFormattingMode) {
    // In the order of declaration. Members 2 and 4 name no mode, yet differ, as the default
    // depends on the member's type.
    const int modes[] = {0x10000, 1, 1, 0x20000, 2};
    for (size_t i = 0; i < std::size(modes); ++i) EXPECT_EQ(reachable.members[i].formattingMode, modes[i]) << i;
    EXPECT_EQ(reachable.members[3].marks, qenat::MAY_LACK);
}

TEST(Type, ReachesAndMakesWhatAValueHolds) {
    Reachable value;
    const auto& [choice, priority, reasons, status, bytes] = Reachable::MEMBERS;

    *static_cast<double*>(priority.type->make(priority.get(&value), 0)) = 1.5;
    EXPECT_EQ(value.priority, 1.5);
    EXPECT_EQ(priority.type->state(&value.priority), 1);
    priority.type->clear(&value.priority);
    EXPECT_FALSE(value.priority);

    void* reason = reasons.type->make(&value.reasons, 0);
    const int good = 2, bad = 4;
    EXPECT_EQ(reasons.type->item->assign(reason, &good), 0);
    // The bound of 3 refuses 4, and the element keeps the 2 assigned before.
    EXPECT_EQ(reasons.type->item->assign(reason, &bad), -1);
    EXPECT_EQ(value.reasons.at(0).value(), 2);

    EXPECT_NE(status.type->make(&value.status, 1), nullptr);
    // For an enumeration, make takes the number of an enumerator; 2 belongs to none.
    EXPECT_EQ(status.type->make(&value.status, 2), nullptr);
    EXPECT_EQ(qenat::toString(value.status), "Inactive");

    EXPECT_EQ(choice.type->state(&value.choice), -1);
    EXPECT_EQ(choice.type->make(&value.choice, 2), nullptr);
    *static_cast<int*>(choice.type->make(&value.choice, Destination::port)) = 80;
    EXPECT_EQ(value.choice.get<Destination::port>(), 80);
}

TEST(Enumeration, TakesOnlyItsOwnNamesAndNumbers) {
    Status status{};
    EXPECT_EQ(qenat::fromString(&status, "Inactive"), 0);
    for (const char* name : {"", "active", "Activ", "Active "}) EXPECT_EQ(qenat::fromString(&status, name), -1) << name;
    for (const int number : {-1, 2}) EXPECT_EQ(qenat::fromInt(&status, number), -1) << number;
    // None of the refused names and numbers has changed the value.
    EXPECT_EQ(status, Status::INACTIVE);
    EXPECT_EQ(qenat::fromInt(&status, 0), 0);
    EXPECT_EQ(status, Status::ACTIVE);
}

TEST(Choice, IsSelectedByIdOrName) {
    Destination destination;
    destination.make<Destination::port>(80);
    EXPECT_EQ(qenat::makeSelection(&destination, 2), -1);
    EXPECT_EQ(qenat::makeSelection(&destination, "Port"), -1);
    EXPECT_EQ(destination.get<Destination::port>(), 80);

    EXPECT_EQ(qenat::makeSelection(&destination, "port"), 0);
    // Selecting what is already selected starts it afresh, so 80 becomes 0.
    EXPECT_EQ(destination.get<Destination::port>(), 0);
    EXPECT_EQ(qenat::makeSelection(&destination, Destination::routerId), 0);
    EXPECT_EQ(qenat::selectionName(destination), "routerId");
    EXPECT_EQ(qenat::makeSelection(&destination, qenat::SELECTION_ID_UNDEFINED), 0);
    EXPECT_EQ(qenat::selectionName(destination), "(* UNDEFINED *)");
}

TEST(Choice, TakesAValueFromTheSelectionThatItReplaces) {
    struct Names : qenat::Choice<std::vector<std::string>, std::string> {
        enum { list, single };
    } names;
    names.make<Names::list>() = {"a text too long to be held inside of a string"};
    // The argument lies inside the vector that this call replaces, so the new string must be made
    // before the vector is destroyed.
    names.make<Names::single>(names.get<Names::list>()[0]);
    EXPECT_EQ(names.get<Names::single>(), "a text too long to be held inside of a string");
    names.make<Names::single>();
    EXPECT_EQ(names.get<Names::single>(), "");
}

}  // namespace
