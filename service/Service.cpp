#include "Service.h"

Service::Service(const QString& storePath) : m_store(storePath)
{
    m_http.route("GET", "/", [](ServiceRequest, std::stop_token) -> Task<ServiceReply> {
        co_return ServiceReply::html("<!doctype html><title>Quillfern's local service</title>"
                                     "<p>Quillfern's local service is running.</p>");
    });
}
