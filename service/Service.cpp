#include "Service.h"

#include "base/Ids.h"

Service::Service(const QString& storePath) : m_store(storePath)
{
    m_http.route("GET", "/", [](ServiceRequest, std::stop_token) -> Task<ServiceReply> {
        co_return ServiceReply::html("<!doctype html><title>Quillfern's local service</title>"
                                     "<p>Quillfern's local service is running.</p>");
    });

    // Keeps what the program reports, so that one can look at it.
    for (const char* kind : {"events", "persons"}) {
        const QString path = QString("/analytics/") + kind;
        m_http.route("POST", path,
            [this, path](ServiceRequest request, std::stop_token) -> Task<ServiceReply> {
                m_store.put("service", path, newUuidText(), request.json());
                co_return ServiceReply::json(Json::object());
            });
        m_http.route(
            "GET", path, [this, path](ServiceRequest, std::stop_token) -> Task<ServiceReply> {
                co_return ServiceReply::json(m_store.list("service", path));
            });
    }
}
