#include "network_referencedata.h"

#include "network_metadata.h"
#include "network_securities.h"

namespace Tarnwell::network {
namespace {

constexpr std::string_view PROFILE_SCHEMA = R"(
    <ServiceDefinition name="profile" version="1"><schema>
      <sequenceType name="Company">
        <element name="symbol" type="String"/>
        <element name="name" type="String"/>
      </sequenceType>
    </schema></ServiceDefinition>)";

struct Company {
    std::string symbol;
    std::optional<std::string> name;

    ATTRIBUTES(Company) = {ATTRIBUTE(symbol), ATTRIBUTE(name)};
};

void echo(const Packet& packet, const EchoRequest& request) {
    const Payload response = EchoResponse{request.text};
    for (int i = 0; i < request.numPartials.value_or(0); ++i) {
        packet.answer(MessageType::RESPONSE, response, Packet::PARTIAL);
    }
    packet.answer(MessageType::RESPONSE, response);
}

void search(const Packet& packet, const DirectoryRequest& request) {
    if (request.selectionId() != DirectoryRequest::search) return packet.fail();
    const std::string& prefix = request.get<DirectoryRequest::search>().prefix;
    DirectoryResponse response;
    auto& symbols = response.make<DirectoryResponse::matches>().symbols;
    for (const Security& security : SECURITIES) {
        if (security.symbol.starts_with(prefix)) symbols.emplace_back(security.symbol);
    }
    if (symbols.empty()) response.make<DirectoryResponse::searchError>({"No symbol begins with " + prefix});
    packet.answer(MessageType::RESPONSE, response);
}

void closingPrices(const Packet& packet, const PricesRequest& request) {
    PricesResponse response;
    for (const std::string& symbol : request.symbols) {
        const Security* const security = findSecurity(symbol);
        response.prices.push_back({symbol, security ? std::optional(security->close) : std::nullopt, request.currency});
    }
    packet.answer(MessageType::RESPONSE, response);
}

void profile(const Packet& packet, const ProfileRequest& request) {
    Company company{request.symbol, {}};
    if (const Security* const security = findSecurity(request.symbol)) company.name = security->name;
    packet.answer(MessageType::RESPONSE, selfDescribed(readDefinition(PROFILE_SCHEMA).schema, "Company", company));
}

template <class Request>
void serve(Server* server, int code, void (*operation)(const Packet&, const Request&)) {
    server->serve({MessageType::REQUEST, code}, decoding<Request>(operation));
}

}  // namespace

ReferenceData::ReferenceData(Server* server) {
    server->subject<Metadata>().define(definitionOf("refdata"), CATALOG_ID);
    serve(server, ECHO_CODE, echo);
    serve(server, SEARCH_CODE, search);
    serve(server, PRICES_CODE, closingPrices);
    serve(server, PROFILE_CODE, profile);
}

Payload selfDescribed(const apisvsch::Schema& schema, const std::string& typeName, const Payload& value) {
    constexpr char SCHEMA_FOLLOWS = 0x20;
    const char nameLength = static_cast<char>(typeName.size()), headerLength = static_cast<char>(6 + nameLength);
    const std::string header{0, headerLength, 0, 0, SCHEMA_FOLLOWS, nameLength};
    return {header + typeName + Payload(schema).bytes + value.bytes, Encoding::e_API_SELFDESC_ENC};
}

}  // namespace Tarnwell::network
