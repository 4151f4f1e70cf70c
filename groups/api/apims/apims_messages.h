// Messages of the metadata service, which knows the current schema of every service.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "qenat_type.h"

namespace Tarnwell::apims {

struct DownloadRequest {
    std::string objectName;
    std::optional<std::string> baseVersion;
    std::optional<std::string> targetVersion;
    std::optional<bool> acceptPatches;

    CAPITALIZED_ATTRIBUTES(DownloadRequest) = {ATTRIBUTE(objectName), ATTRIBUTE(baseVersion), ATTRIBUTE(targetVersion),
                                               ATTRIBUTE(acceptPatches)};
};

struct ResolveRequest {  // which schema describes this service?
    std::string name;
    std::string userAgent;
    std::optional<bool> latest;

    CAPITALIZED_ATTRIBUTES(ResolveRequest) = {ATTRIBUTE(name), ATTRIBUTE(userAgent), ATTRIBUTE(latest)};
};

struct ResolveServiceIdentifier {
    std::string name;
    std::optional<bool> latest;

    CAPITALIZED_ATTRIBUTES(ResolveServiceIdentifier) = {ATTRIBUTE(name), ATTRIBUTE(latest)};
};

struct ResolveMultipleServicesRequest {
    std::vector<ResolveServiceIdentifier> serviceIdentifiers;
    std::string userAgent;

    CAPITALIZED_ATTRIBUTES(ResolveMultipleServicesRequest) = {ATTRIBUTE(serviceIdentifiers), ATTRIBUTE(userAgent)};
};

struct Request : qenat::Choice<DownloadRequest, ResolveRequest, ResolveMultipleServicesRequest> {
    enum { downloadRequest, resolveRequest, resolveMultipleServicesRequest };

    CAPITALIZED_SELECTIONS(Request) = {SELECTION(downloadRequest), SELECTION(resolveRequest),
                                       SELECTION(resolveMultipleServicesRequest)};
};

struct FileData {
    int fileTotalNumber = 0;
    int fileNumber = 0;
    int chunkTotalNumber = 0;
    int chunkNumber = 0;
    std::vector<char> data;

    CAPITALIZED_ATTRIBUTES(FileData) = {ATTRIBUTE(fileTotalNumber), ATTRIBUTE(fileNumber), ATTRIBUTE(chunkTotalNumber),
                                        ATTRIBUTE(chunkNumber), ATTRIBUTE(data)};
};

struct DownloadResponse {  // one packet of a schema
    std::string objectName;
    std::string version;
    std::optional<std::string> baseVersion;
    FileData fileData;

    CAPITALIZED_ATTRIBUTES(DownloadResponse) = {ATTRIBUTE(objectName), ATTRIBUTE(version), ATTRIBUTE(baseVersion),
                                                ATTRIBUTE(fileData)};
};

struct ResolveInformation {
    std::string objectName;
    std::string version;
    int checksum = 0;
    std::optional<int> serviceCatalogId;

    CAPITALIZED_ATTRIBUTES(ResolveInformation) = {ATTRIBUTE(objectName), ATTRIBUTE(version), ATTRIBUTE(checksum),
                                                  ATTRIBUTE(serviceCatalogId)};
};

struct ResolveResponse {
    std::vector<ResolveInformation> resolveInformation;

    CAPITALIZED_ATTRIBUTES(ResolveResponse) = {ATTRIBUTE(resolveInformation)};
};

struct ErrorInfo {
    int errorCode = 0;
    std::string errorMessage;

    CAPITALIZED_ATTRIBUTES(ErrorInfo) = {ATTRIBUTE(errorCode), ATTRIBUTE(errorMessage)};
};

struct ResolveResultChoice : qenat::Choice<ResolveInformation, ErrorInfo> {
    enum { resolveInformation, errorInfo };

    CAPITALIZED_SELECTIONS(ResolveResultChoice) = {SELECTION(resolveInformation), SELECTION(errorInfo)};
};

struct ResolveResult {
    std::string name;
    ResolveResultChoice choice;

    CAPITALIZED_ATTRIBUTES(ResolveResult) = {ATTRIBUTE(name), ATTRIBUTE(choice, "Choice", e_UNTAGGED)};
};

struct ResolveMultipleServicesResponse {
    std::vector<ResolveResult> resolveResults;

    CAPITALIZED_ATTRIBUTES(ResolveMultipleServicesResponse) = {ATTRIBUTE(resolveResults)};
};

struct Response : qenat::Choice<DownloadResponse, ResolveResponse, ErrorInfo, ResolveMultipleServicesResponse> {
    enum { downloadResponse, resolveResponse, errorResponse, resolveMultipleServicesResponse };

    CAPITALIZED_SELECTIONS(Response) = {SELECTION(downloadResponse), SELECTION(resolveResponse),
                                        SELECTION(errorResponse), SELECTION(resolveMultipleServicesResponse)};
};

}  // namespace Tarnwell::apims
