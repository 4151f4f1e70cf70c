// The service "//zrk/refdata" of refdata.xml, which answers requests at once. It tells its operations by their codes.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "apisvsch_svcdefinition.h"
#include "network_server.h"

namespace Tarnwell::network {

class ReferenceData : public Subject {
public:
    static constexpr const char* NAME = "//zrk/refdata";
    static constexpr int CATALOG_ID = 77;
    enum Code { DEFAULT_CODE = 500, ECHO_CODE, SEARCH_CODE, PRICES_CODE, PROFILE_CODE };

    explicit ReferenceData(Server* server);
};

// A response that brings its own schema, with the value of one of its types in BER.
Payload selfDescribed(const apisvsch::Schema& schema, const std::string& typeName, const Payload& value);

struct EchoRequest {
    std::string text;
    std::optional<int> numPartials = {};

    ATTRIBUTES(EchoRequest) = {ATTRIBUTE(text), ATTRIBUTE(numPartials)};
};

struct EchoResponse {
    std::string text;

    ATTRIBUTES(EchoResponse) = {ATTRIBUTE(text)};
};

struct ProfileRequest {
    std::string symbol;

    ATTRIBUTES(ProfileRequest) = {ATTRIBUTE(symbol)};
};

struct SearchRequest {
    std::string prefix;

    ATTRIBUTES(SearchRequest) = {ATTRIBUTE(prefix)};
};

struct DirectoryRequest : qenat::Choice<ProfileRequest, SearchRequest> {
    enum { lookUp, search };

    SELECTIONS(DirectoryRequest) = {SELECTION(lookUp), SELECTION(search)};
};

struct Matches {
    std::vector<std::string> symbols;

    ATTRIBUTES(Matches) = {ATTRIBUTE(symbols)};
};

struct SearchError {
    std::string message;

    ATTRIBUTES(SearchError) = {ATTRIBUTE(message)};
};

struct DirectoryResponse : qenat::Choice<Matches, SearchError> {
    enum { matches, searchError };

    SELECTIONS(DirectoryResponse) = {SELECTION(matches), SELECTION(searchError)};
};

struct PricesRequest {
    std::vector<std::string> symbols;
    std::optional<std::string> currency = {};

    ATTRIBUTES(PricesRequest) = {ATTRIBUTE(symbols), ATTRIBUTE(currency)};
};

struct Price {
    std::string symbol;
    std::optional<double> close;
    std::optional<std::string> currency;

    ATTRIBUTES(Price) = {ATTRIBUTE(symbol), ATTRIBUTE(close), ATTRIBUTE(currency)};
};

struct PricesResponse {
    std::vector<Price> prices;

    ATTRIBUTES(PricesResponse) = {ATTRIBUTE(prices)};
};

}  // namespace Tarnwell::network
