/*
 * Checks that the built-in admin schema decodes without complaint and survives a round trip
 * through BER, and then pins down how the XML decoder treats service definitions in general. The
 * last test is a table of small documents, each with the expected outcome, warnings, skipped
 * elements and a piece of text to look for. Definitions are compared or searched in printed form
 * throughout.
 */
#include "zrkapi_adminschema.h"

#include <gtest/gtest.h>

#include <sstream>

#include "apisvsch_svcdefinition.h"
#include "qenat_print.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutxml_decoder.h"

using namespace Tarnwell;

TEST(AdminSchema, isUnderstoodCompletely) {
    qutxml::Decoder decoder;
    apisvsch::ServiceDefinition definition;
    EXPECT_EQ(decoder.decode(AdminSchema::document, &definition), 0);
    EXPECT_EQ(decoder.loggedMessages(), "");
    // A misspelt element in the document would not fail the decoding but be skipped, so the count
    // has to be checked as well.
    EXPECT_EQ(decoder.numUnknownElementsSkipped(), 0);
    // Both sizes have to follow when a type is added to the document or removed from it.
    EXPECT_EQ(definition.schema.choiceType.size(), 10u);
    EXPECT_EQ(definition.schema.sequenceType.size(), 65u);
}

TEST(ServiceDefinitionDocument, readsAlikeFromBothForms) {
    apisvsch::ServiceDefinition fromXml, fromBer;
    EXPECT_EQ(qutxml::Decoder().decode(AdminSchema::document, &fromXml), 0);
    std::stringbuf ber;
    EXPECT_EQ(qutber::BerEncoder().encode(&ber, fromXml), 0);
    EXPECT_EQ(qutber::BerDecoder().decode(&ber, &fromBer), 0);
    // Inserting into a temporary stream returns that same stream type, which is why str() can be
    // called on the result.
    const auto print = [](const auto& value) { return (std::ostringstream() << qenat::printed(value)).str(); };
    EXPECT_EQ(print(fromBer), print(fromXml));
}

// What applies to all service definitions is tried on small ones.
TEST(ServiceDefinitionDocument, isReadByTheNamesOfItsMembers) {
    // The root may have any name, and prefixes don't matter. Member names are case-sensitive: the
    // service id is read with a capital S and skipped with a small one. In the second case the
    // name inside the skipped element must not reach the definition, whose own name stays empty. A
    // repeated element extends an array, as with 7 and 8, but within a choice the last of the same
    // selection wins, and a different second one is an error. Booleans may have blanks around them
    // and capitals, while strings keep their white space.
    const struct {
        const char* text;
        bool isRead;
        int numWarnings, numSkipped;
        const char* expected;  // a part of the printed definition, or of the messages where there are errors
    } cases[] = {
        {"<any x:name='a' xmlns:x='u' xmlns='v'/>", true, 0, 0, "name = \"a\""},
        {"<d other='1'><other><name>x</name></other></d>", true, 0, 1, "name = \"\""},
        {"<d><service><SubscriberResolutionServiceId>7</SubscriberResolutionServiceId></service></d>", true, 0, 0,
         "subscriberResolutionServiceId = 7"},
        {"<d><service><subscriberResolutionServiceId>7</subscriberResolutionServiceId></service></d>", true, 0, 1,
         "subscriberResolutionServiceId = NULL"},
        {"<d><service><event><eventId>7</eventId><eventId>8</eventId></event></service></d>", true, 0, 0,
         "eventId = [ 7 8 ]"},
        {"<d><service description='x'/></d>", true, 1, 0, "description = x "},
        {"<d><service><description> a\n b</description></service></d>", true, 0, 0, "description =  a\n b "},
        {"<d><service><publisherSupportsRecap> TRUE </publisherSupportsRecap></service></d>", true, 0, 0,
         "publisherSupportsRecap = true"},
        {"<d><service><isMetered>yes</isMetered></service></d>", false, 0, 0, "Unable to parse"},
        {"<d><service><event status='active'/></service></d>", false, 0, 0,
         "Unable to parse \"active\" (for 'status' attribute)"},
        {"<d><service>abc</service></d>", false, 0, 0, "Unexpected characters: \"abc\"."},
        {"<d schema='x'/>", false, 1, 0, "Unable to parse \"x\" (for 'schema' attribute)"},
        {"<d><schema><enumerationType><enumerator><value><Float32>2.5</Float32></value></enumerator></enumerationType>"
         "</schema></d>",
         true, 0, 0, "2.5"},
        {"<d><schema><enumerationType><enumerator><value><Int32>1</Int32><Int32>5000000000</Int32></value></enumerator>"
         "</enumerationType></schema></d>",
         true, 0, 0, "5000000000"},
        {"<d><schema><enumerationType><enumerator><value><Int32>1</Int32><String>x</String></value></enumerator>"
         "</enumerationType></schema></d>",
         false, 0, 0, "Only one selection is permitted inside choice."},
        {"<d><schema><enumerationType><enumerator><value> </value></enumerator></enumerationType></schema></d>", false,
         0, 0, "No elements selected in choice."},
    };
    for (const auto& [text, isRead, numWarnings, numSkipped, expected] : cases) {
        SCOPED_TRACE(text);
        // A new decoder for each case, so that counts and messages of one don't run into the next.
        qutxml::Decoder decoder;
        apisvsch::ServiceDefinition definition;
        const int rc = decoder.decode(std::string_view(text), &definition);
        EXPECT_EQ(rc == 0, isRead) << decoder.loggedMessages();
        // Warnings are compared for failing cases too: the schema attribute is warned about and
        // then can't be parsed.
        EXPECT_EQ(decoder.numWarnings(), numWarnings) << decoder.loggedMessages();
        EXPECT_EQ(decoder.numUnknownElementsSkipped(), numSkipped);
        std::ostringstream printed;
        printed << qenat::printed(definition);
        // A failed decoding is judged by its messages, as the definition may be only partly
        // filled.
        const std::string result = rc == 0 ? printed.str() : decoder.loggedMessages();
        EXPECT_NE(result.find(expected), std::string::npos) << result;
    }
}
