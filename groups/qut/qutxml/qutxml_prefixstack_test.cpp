/*
 * Checks the numbering of URIs and the hiding of prefixes, with a fresh registry for each test.
 * Numbers are mostly compared with literals, so a change in the order of the presets or in how
 * numbers are given out shows here.
 */
#include "qutxml_prefixstack.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace Tarnwell::qutxml;

namespace {

TEST(NamespaceRegistry, NumbersUrisAsTheyCome) {
    NamespaceRegistry registry;
    EXPECT_EQ(registry.lookup("u"), -1);
    EXPECT_EQ(registry.lookupOrRegister("u"), 0);
    EXPECT_EQ(registry.lookupOrRegister("http://www.w3.org/2001/XMLSchema-instance"), 0x40000003);
    EXPECT_EQ(registry.lookupOrRegister(""), -1);
    // The preset and the empty URI used up no number, so the next one is 1.
    EXPECT_EQ(registry.lookupOrRegister("v"), 1);
    EXPECT_EQ(registry.lookupOrRegister("u"), 0);
    EXPECT_EQ(registry.lookup(0x40000002), "http://www.w3.org/2001/XMLSchema");
    // Below the first number, behind the last registered one and behind the last preset.
    for (const int id : {-1, 2, 0x40000007}) EXPECT_EQ(registry.lookup(id), "") << id;

    std::ostringstream text;
    registry.print(text);
    EXPECT_EQ(text.str(), "0 => u\n1 => v\n");
}

TEST(PrefixStack, LetsTheLastDeclarationHideTheOthers) {
    NamespaceRegistry registry;
    PrefixStack prefixes(&registry);
    EXPECT_EQ(prefixes.pushPrefix("p", "u"), 0);
    EXPECT_EQ(prefixes.pushPrefix("xsi", "v"), 1);
    EXPECT_EQ(prefixes.pushPrefix("p", "w"), 2);
    EXPECT_EQ(prefixes.lookupNamespaceUri("p"), "w");
    EXPECT_EQ(prefixes.lookupNamespaceId("xsi"), 1);
    EXPECT_EQ(prefixes.namespaceUriAt(0), "u");
    EXPECT_EQ(prefixes.namespaceUriAt(-1), "w");

    prefixes.popPrefixes(1);
    EXPECT_EQ(prefixes.lookupNamespaceId("p"), 0);
    std::ostringstream text;
    prefixes.print(text, true);
    EXPECT_EQ(text.str(), "p => 0 (u)\nxsi => 1 (v)\n");

    // More than the two that are left: both go, and xsi falls back to its preset.
    prefixes.popPrefixes(5);
    EXPECT_EQ(prefixes.lookupNamespaceId("p"), -1);
    EXPECT_EQ(prefixes.lookupNamespacePrefix("p"), "");
    EXPECT_EQ(prefixes.lookupNamespaceId("xsi"), NamespaceRegistry::e_XML_SCHEMA_INSTANCE);
}

}  // namespace
