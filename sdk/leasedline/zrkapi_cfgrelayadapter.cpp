#include "zrkapi_cfgrelayadapter.h"

#include <algorithm>

#include "apimsg_payloadutil.h"
#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qenbb_blobstreambuf.h"
#include "qutl_log.h"
#include "qutxml_decoder.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_useragentinfo.h"

namespace Tarnwell {

using a_cfgrelaymsg::Request;
using a_cfgrelaymsg::Response;
using Status = CfgrelayAdapter::CallbackStatus;

namespace {

ZRK_LOG_CATEGORY("CfgrelayAdapter.cfgrelayResponseCb");

constexpr int SERVICE_CODE = 126;

Status giveUp(const std::string& text) {
    fail(ZRKAPI_ERROR_INTERNAL_ERROR, "%s", text.c_str());
    return Status::unrecoverableFailure;
}

Status logAndGiveUp(const std::string& text) {
    ZRK_LOG(ERROR) << text;
    return giveUp(text);
}

Status readPlaylist(std::vector<ServerAddress>* servers, const std::string& document) {
    a_cfgrelaymsg::Configuration configuration;
    if (qutxml::Decoder decoder; decoder.decode(document, &configuration) != 0) {
        ZRK_LOG(ERROR) << "Failed to decode the playlist response XML. [ Error: \"" << decoder.worstError().message
                       << "\", XML: \"" << document << "\" ]";
        return giveUp("Failed to decode the playlist response contents.");
    }
    ZRK_LOG(INFO) << "Playlist [ Id: " << configuration.playlistId << ", Source: " << configuration.source << " ]";
    CfgrelayAdapter::collectServerAddresses(servers, configuration);
    return servers->empty() ? logAndGiveUp("Failed to get WYV options. Error: No usable WYV options found")
                            : Status::success;
}

}  // namespace

int CfgrelayAdapter::makeDownloadRequest(apimsg::MessageProlog* header, qenbb::Blob* payload,
                                         const std::string& taskName) {
    ZRK_LOG_CATEGORY("CfgrelayAdapter.makeDownloadRequestPayload");
    header->setMessageType(apimsg::MessageType::CLIENTREQUEST);
    header->setServiceCode(SERVICE_CODE);
    header->setEncoding(apimsg::Encoding::e_BER);
    (void)header->addOption(apimsg::OptionType::PROTOCOL_OPTION_ADD_TRACE, 0u);

    Request request;
    auto& wanted = request.make<Request::getPlatformConfig>();
    wanted.taskname = taskName;
    wanted.hostinfo = "swtype = 8\nprofile = areaa";
    wanted.platfver = UserAgentInfo::libraryVersion();
    if (apimsg::PayloadUtil::encodeMessage(payload, header, request) == 0) return 0;
    constexpr const char* text = "Failed to create download request";
    ZRK_LOG(ERROR) << text;
    return fail(ZRKAPI_ERROR_INTERNAL_ERROR, "%s", text);
}

Status CfgrelayAdapter::cfgrelayResponseCb(std::vector<ServerAddress>* servers, RequestResult::Type result,
                                           const apimsg::MessageProlog& header, const qenbb::Blob& payload) {
    if (result == RequestResult::TIMEOUT) return Status::recoverableFailure;
    if (result != RequestResult::FINAL_RESPONSE) {
        ZRK_LOG(ERROR) << "Unexpected response type: " << result;
        return giveUp("Unexpected response type: " + std::to_string(result));
    }
    Response response;
    qenbb::InBlobStreamBuf bytes(&payload);
    if (apimsg::PayloadUtil::decodePayload(&response, header.encoding(), &bytes) != 0) {
        return logAndGiveUp("Failed to decode config response");
    }
    if (response.selectionId() == Response::error) {
        std::string text = "Error response to config request: ";
        qutl::appendText(&text, qenat::printed(response.get<Response::error>()));
        return logAndGiveUp(text);
    }
    ZRK_LOG(INFO) << "Successfully downloaded configuration";
    ZRK_LOG(DEBUG) << qenat::printed(response);
    if (response.selectionId() != Response::platformConfig || response.get<Response::platformConfig>().files.empty()) {
        ZRK_LOG(ERROR) << "Cfgrelay response does not provide a config file";
        return giveUp("Failed to get configuration file.");
    }
    return readPlaylist(servers, response.get<Response::platformConfig>().files.front().body);
}

void CfgrelayAdapter::collectServerAddresses(std::vector<ServerAddress>* servers,
                                             const a_cfgrelaymsg::Configuration& configuration) {
    using a_cfgrelaymsg::Host;
    for (auto [hosts, limit] : configuration.playlist) {
        std::erase_if(hosts, [](const Host& host) { return *host.hostname.c_str() == '\0'; });
        std::ranges::stable_sort(hosts, {}, &Host::priority);
        if (limit >= 0 && limit < std::ssize(hosts)) hosts.resize(limit);
        for (const Host& host : hosts) servers->push_back({host.hostname, host.port});
    }
}

std::ostream& operator<<(std::ostream& stream, Status status) {
    return stream << (status == Status::success              ? "success"
                      : status == Status::recoverableFailure ? "recoverableFailure"
                                                             : "unrecoverableFailure");
}

}  // namespace Tarnwell
