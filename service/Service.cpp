#include "Service.h"

#include "base/Ids.h"

Service::Service(const QString& storePath, const std::optional<ProviderKey>& key)
    : m_store(storePath)
    , m_providerRoutes(m_api, m_store, m_clock, key)
{
    // Keeps what the program reports, so that one can look at it.
    for (const char* kind : {"events", "persons"}) {
        const QString path = QString("/analytics/") + kind;
        m_http.route("POST", path, [this, path](const ServiceRequest& request) {
            m_store.put("service", path, newUuidText(), request.json());
            return ServiceReply::json(Json::object());
        });
        m_http.route("GET", path, [this, path](const ServiceRequest&) {
            return ServiceReply::json(m_store.list("service", path));
        });
    }
}
