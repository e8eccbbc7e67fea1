// The maker's software catalogue, played by a web service. It knows this system.
//
//   serveCatalogue(service, R"([{"version": "2.0", "p_category_s": "180"}])");
#pragma once
#include "tests/harness/web.h"

namespace vc::harness {

inline constexpr char catalogueScript[] = "/software/software_api.php";

// `releases` answers what the program asks about the releases for this system.
inline void serveCatalogue(WebService& service, WebService::Handler releases)
{
    service.on(catalogueScript, [releases = std::move(releases)](const WebService::Request& request) {
        return request.field("os") == "show"
                   ? WebService::Reply{.body = R"([{"id": "9", "os": "Debian 12 13"}])"}
                   : releases(request);
    });
}

inline void serveCatalogue(WebService& service, std::string releases)
{
    serveCatalogue(service, [releases = std::move(releases)](const WebService::Request&) {
        return WebService::Reply{.body = releases};
    });
}

} // namespace vc::harness
