// What every server knows. Where two subjects serve the same packets, the later one is asked first.
#include "network_authorization.h"
#include "network_cluster.h"
#include "network_configuration.h"
#include "network_contributions.h"
#include "network_exchange.h"
#include "network_marketdata.h"
#include "network_metadata.h"
#include "network_referencedata.h"
#include "network_requestrelay.h"
#include "network_resolvers.h"
#include "network_routes.h"
#include "network_server.h"
#include "network_tickrelay.h"

namespace Tarnwell::network {

void Server::addSubjects() {
    serve({MessageType::CANCEL}, ignore);  // whatever is answered at once needs none
    serve({MessageType::REQUEST}, [](const Packet& request) { request.fail(); });  // nobody has that service
    subject<Metadata>();
    subject<MarketData>();
    subject<ReferenceData>();
    subject<Authorization>();
    subject<Exchange>();
    subject<ConfigurationService>();
    subject<Contributions>();
    subject<Resolvers>();
    subject<RequestRelay>();
    subject<TickRelay>();
    subject<Cluster>();
    subject<Routes>();  // last, as it refuses what others would serve
}

}  // namespace Tarnwell::network
