/*
 * Tests the messages by which the library speaks to an application. A test asks the fixture's
 * holder for a message of some type, prints it through the C interface and compares the whole
 * text, so an element too many fails as surely as one too few. Log lines are checked with
 * takeLines(), which also removes them, so a later check sees only what came after. Some tests use
 * holders of their own: one that is destroyed, one beside the fixture's, and one whose schema
 * lacks the messages.
 */
#include "zrkapi_adminserviceholder.h"

#include <gmock/gmock.h>

#include <set>

#include "qutl_testobserver.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const zrkapi_CorrelationId noId{};

struct AdminMessages : qutl::LoggerManagerTest {
    // The member holder is built before this body runs, so its schema loads under the thresholds
    // of the base class. Only what is logged afterwards is held to WARN.
    AdminMessages() { manager.categories().setAllThresholdLevels({.pass = qutl::Severity::WARN}); }

    static std::string print(const Ref<MessageImpl>& message) {
        // The -1 puts the message on one line, as the expected texts have it.
        return printed(zrkapi_Message_print, message.get(), 0, -1);
    }
    // Finds the choice type whose element defines this message, or gives an empty string.
    // Addresses are compared, not names, so it works only for messages of the fixture's own
    // holder: another holder has its own definitions.
    std::string category(const Ref<MessageImpl>& message) const {
        for (const char* name : {"AdminEvents", "SubscriptionStatusEvents", "RequestStatusEvents", "TokenStatusEvents",
                                 "SessionStatusEvents", "ServiceStatusEvents", "ResolutionStatusEvents",
                                 "TopicStatusEvents", "AuthorizationEvents", "PermissionRequestOperation"}) {
            const SchemaTypeDefImpl& type = *holder.adminService()->dictionary->findType(Name(name));
            for (const auto& element : type.elements()) {
                if (element.get() == &message->elements->definition()) return name;
            }
        }
        return "";
    }

    // GoogleTest makes a new fixture for each test, so user data that one test puts on a
    // definition isn't there in the next.
    const AdminServiceHolder holder;
};

}  // namespace

TEST_F(AdminMessages, belongToTheBuiltInService) {
    const ServiceImpl& service = *holder.adminService();
    EXPECT_STREQ(zrkapi_Service_name(holder.adminService().get()), AdminServiceHolder::adminServiceName());
    EXPECT_EQ(service.version.toString(), "1.0.5.17");
    EXPECT_EQ(service.eventDefinitions().size(), 6u);
    EXPECT_EQ(service.numOperations(), 0u);
    // The 15 are the simple types that the constructor of DataDictionaryImpl adds; the 75 come
    // from the schema.
    EXPECT_EQ(service.dictionary->numTypes(), 15u + 75u);
    EXPECT_EQ(*service.findEventDefinition(1)->findEventProperty("msgTypeMapping"), "SubscriptionDataAvailable");
    EXPECT_EQ(*service.findEventDefinition(6)->findEventProperty("categoryMapping"), "ServiceStatusEvents");
    EXPECT_THAT(observer->takeLines(), IsEmpty());
}

// Walks the enumeration by number, which works because its values run from 1 to 45 without a gap.
// Whoever adds a type behind SESSION_CLUSTER_UPDATE must change the loop's end, the 45, the count
// of its category and the 46 below.
TEST_F(AdminMessages, existForEveryType) {
    std::map<std::string, int> numByCategory;
    std::set<Name> names;
    for (int type = 1; type <= int(AdminMessageType::SESSION_CLUSTER_UPDATE); ++type) {
        const Ref<MessageImpl> message = holder.createAdminMessage(AdminMessageType(type), noId);
        ASSERT_TRUE(message) << type;
        names.insert(message->type());
        ++numByCategory[category(message)];
        EXPECT_TRUE(message->timeReceived);
        EXPECT_EQ(zrkapi_Message_service(message.get()), nullptr);
        EXPECT_TRUE(message->elements->isReadOnly());
    }
    // As many names as types: no two types share a message.
    EXPECT_EQ(names.size(), 45u);
    // The counts add up to 45. A message outside the ten categories would be counted under the
    // empty string and fail here as an extra entry.
    EXPECT_THAT(numByCategory, testing::UnorderedElementsAre(
                                   std::pair("AdminEvents", 6), std::pair("SubscriptionStatusEvents", 5),
                                   std::pair("RequestStatusEvents", 1), std::pair("TokenStatusEvents", 2),
                                   std::pair("SessionStatusEvents", 7), std::pair("ServiceStatusEvents", 10),
                                   std::pair("ResolutionStatusEvents", 2), std::pair("TopicStatusEvents", 10),
                                   std::pair("AuthorizationEvents", 1), std::pair("PermissionRequestOperation", 1)));

    // 0 and 46 lie just outside the range. An enum class has int beneath it, so the casts are well
    // defined and the holder really gets these numbers.
    for (const int type : {0, 46, -1}) {
        EXPECT_FALSE(holder.createAdminMessage(AdminMessageType(type), noId));
        EXPECT_THAT(observer->takeLines(),
                    ElementsAre("ERROR admindictionaryutil Unknown admin message type: " + std::to_string(type)));
    }
}

// A reason may come from a DetailedResult or be written out. Parts that are empty, such as the
// description of the IO_ERROR, are left out of the element. Where the reason has another form, the
// message is still made, but without it.
TEST_F(AdminMessages, sayWhySomethingFailed) {
    const DetailedResult result(-1, "No connection", "ServiceManager", "");
    EXPECT_EQ(print(holder.createReasonMessage(AdminMessageType::SERVICE_OPEN_FAILURE, result, noId)),
              "ServiceOpenFailure = { reason = { source = \"ServiceManager\" category = \"UNCLASSIFIED\" errorCode = -1"
              " description = \"No connection\" } }");
    EXPECT_EQ(print(holder.createReasonMessage(AdminMessageType::SESSION_TERMINATED, {"Session", "IO_ERROR", 3}, noId)),
              "SessionTerminated = { reason = { source = \"Session\" category = \"IO_ERROR\" errorCode = 3 } }");
    // Here the reason is a text.
    EXPECT_EQ(print(holder.createReasonMessage(AdminMessageType::TOPIC_DELETED, result, noId)), "TopicDeleted = { }");
}

TEST_F(AdminMessages, carryResubscriptionIdsWhereTheyHaveAPlaceForThem) {
    EXPECT_EQ(print(holder.createAdminMessage(AdminMessageType::SUBSCRIPTION_STARTED, noId, 7)),
              "SubscriptionStarted = { resubscriptionId = 7 }");
    EXPECT_EQ(print(holder.createErrorInfoMessage(AdminMessageType::SUBSCRIPTION_FAILURE, {}, noId, nullptr, 7)),
              "SubscriptionFailure = { reason = { errorCode = 0 } resubscriptionId = 7 }");
    // Emptied here to show that the two messages above logged nothing, and that the warning below
    // belongs to the one call after it.
    EXPECT_THAT(observer->takeLines(), IsEmpty());
    // An id without a place costs a warning, not the message.
    EXPECT_TRUE(holder.createAdminMessage(AdminMessageType::SUBSCRIPTION_TERMINATED, noId, 7));
    EXPECT_THAT(observer->takeLines(),
                ElementsAre("WARN admindictionaryutil The admin schema does not contain resubscriptionId"));
}

TEST_F(AdminMessages, listWhatTheNetworkRefused) {
    apimsg::ResultCode result;
    EXPECT_EQ(result.result.set(4), 0);
    result.resultText = "Bad fields";
    // The description stands before the subcategory here but after it in the printed text. The
    // second exception has neither field nor subcategory, and its element shows neither.
    result.exceptions = {{"BID", {"dictionary", 9, "BAD_FIELD", "Unknown field", "INVALID"}},
                         {{}, {"x", 1, "y", "z", {}}}};
    const auto type = AdminMessageType::SUBSCRIPTION_FAILURE;
    EXPECT_EQ(
        print(holder.createErrorInfoMessage(type, result, noId, "failureDetails")),
        "SubscriptionFailure = { reason = { errorCode = 4 description = \"Bad fields\" } failureDetails[] = { "
        "failureDetails = { fieldId = \"BID\" reason = { source = \"dictionary\" errorCode = 9 category = "
        "\"BAD_FIELD\" subcategory = \"INVALID\" description = \"Unknown field\" } } failureDetails = { reason = { "
        "source = \"x\" errorCode = 1 category = \"y\" description = \"z\" } } } }");
    // SubscriptionFailure has no element called exceptions, so the list is dropped while the
    // reason stays.
    EXPECT_EQ(print(holder.createErrorInfoMessage(type, result, noId, "exceptions")),
              "SubscriptionFailure = { reason = { errorCode = 4 description = \"Bad fields\" } }");
}

TEST_F(AdminMessages, listTheFieldsOfResolutionNotes) {
    const Ref<MessageImpl> message = holder.createAdminMessage(AdminMessageType::SUBSCRIPTION_STARTED, noId);
    FieldImpl* const exceptions =
        AdminDictionaryUtil::findOrMakeComplex(&AdminDictionaryUtil::elements(*message), Name("exceptions"));
    // The first note is left without a selection and must add nothing. The second names three
    // fields, which become three values with the same error, hence the 3 below.
    std::vector<apimsg::ResolutionNote> notes(2);
    auto& exception = notes[1].make<apimsg::ResolutionNote::fieldException>();
    exception.fieldList = {"BID", "ASK", "LAST"};
    exception.error.code = 5;
    exception.error.category = "NOT_ENTITLED";
    AdminDictionaryUtil::appendResolutionNotes(exceptions, notes);
    ASSERT_EQ(exceptions->numValues(), 3u);
    IElement* last = nullptr;
    // Positions count from 0, so 2 is the third field, LAST.
    EXPECT_EQ(exceptions->getValueAsElement(&last, 2), 0);
    std::ostringstream text;
    last->print(text, 0, -1);
    EXPECT_EQ(text.str(), "exceptions = { fieldId = \"LAST\" reason = { errorCode = 5 category = \"NOT_ENTITLED\" } }");
}

TEST_F(AdminMessages, stayReadableWhenTheirHolderGoes) {
    auto gone = std::make_unique<AdminServiceHolder>();
    const Ref<MessageImpl> message =
        gone->createReasonMessage(AdminMessageType::REQUEST_FAILURE, {"Session", "IO_ERROR", 3}, noId);
    // From here on only the message can keep the schema alive that its elements point to.
    gone.reset();
    EXPECT_EQ(message->type(), Name("RequestFailure"));
    zrkapi_Element* reason = nullptr;
    EXPECT_EQ(zrkapi_Element_getElement(zrkapi_Message_elements(message.get()), &reason, "reason", nullptr), 0);
    // Reading works, but an application can't write, not even into a nested element.
    EXPECT_EQ(zrkapi_Element_setElementInt32(reason, "errorCode", nullptr, 4), ZRKAPI_ERROR_ILLEGAL_ACCESS);
}

TEST_F(AdminMessages, ofTwoHoldersKeepTheApplicationsDataApart) {
    // The message is gone when this returns. The address stays good because the definition belongs
    // to the holder's service, not to the message.
    const auto definitionIn = [](const AdminServiceHolder& holder) {
        return &holder.createAdminMessage(AdminMessageType::SESSION_STARTED, noId)->elements->definition();
    };
    int data = 0;
    zrkapi_SchemaElementDefinition_setUserData(definitionIn(holder), &data);
    EXPECT_EQ(zrkapi_SchemaElementDefinition_userData(definitionIn(holder)), &data);
    // The temporary holder lives until the end of the full expression, so its definition still
    // exists when the user data is read.
    EXPECT_EQ(zrkapi_SchemaElementDefinition_userData(definitionIn(AdminServiceHolder())), nullptr);
}

TEST_F(AdminMessages, areNullWhereAnotherSchemaLacksThem) {
    apisvsch::ServiceDefinition definition;
    definition.service.emplace_back().name = AdminServiceHolder::adminServiceName();
    // A category without any events: DATA_LOSS finds its category but no event in it, while
    // TOPIC_CREATED doesn't even find its category. The two log lines differ accordingly.
    definition.schema.choiceType.emplace_back().name = "AdminEvents";
    AdminServiceHolder other(nullptr);
    // Without a service the result is null too, and no line for it appears in the final check.
    EXPECT_FALSE(other.createAdminMessage(AdminMessageType::DATA_LOSS, noId));
    other.setAdminService(MetadataManagerUtil::createServiceFromDefinition(other.adminServiceName(), definition));
    EXPECT_FALSE(other.createAdminMessage(AdminMessageType::DATA_LOSS, noId));
    EXPECT_FALSE(other.createAdminMessage(AdminMessageType::TOPIC_CREATED, noId));
    const std::string text = "ERROR admindictionaryutil The admin schema does not contain ";
    EXPECT_THAT(observer->takeLines(), ElementsAre(text + "eventName=DataLoss categoryName=AdminEvents",
                                                   text + "categoryName=TopicStatusEvents"));
}

TEST(DetailedResultTest, takesTheDefaultsOfWhatTheNetworkLeavesOut) {
    apimsg::ResultCode code;
    EXPECT_EQ(code.result.set(3), 0);
    // A code with neither text nor source gets an empty description and the source "local".
    EXPECT_EQ(DetailedResult(code), DetailedResult(3, "", "local", ""));
    EXPECT_EQ((std::ostringstream() << DetailedResult(3, "Gone", "x", "y")).str(), "3 (Gone), source x");
    EXPECT_EQ((std::ostringstream() << DetailedResult()).str(), "OK");
}
