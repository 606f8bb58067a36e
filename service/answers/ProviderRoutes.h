#pragma once

#include "AnswerProvider.h"
#include "service/Api.h"
#include "service/Store.h"

#include "base/Clock.h"

struct ProviderRoute;

// The routes that a provider answers when the user has a key for one. They take the place of those
// that answer by fixed rules, and cost money: all of them ask for an account.
class ProviderRoutes {
public:
    ProviderRoutes(
        Api& api, const Store& store, Clock& clock, const std::optional<ProviderKey>& key);

private:
    // What the person is known for, as a provider is told it.
    std::optional<QString> factsOf(const QString& account) const;
    Task<ServiceReply> answer(
        QString account, QString path, ServiceRequest request, std::stop_token stop);
    Task<Json> resultOf(const ProviderRoute* route, Json request, std::stop_token stop);
    Task<> streamPlan(
        const ProviderRoute* route, Json request, ServiceReply::Write write, std::stop_token stop);

    const Store& m_store;
    Clock& m_clock;
    std::unique_ptr<AnswerProvider> m_provider;
};
