#pragma once

#include "companion/CompanionStorage.h"
#include "service/HttpService.h"
#include "support/RunTask.h"

#include <QScopeGuard>

#include <random>

// Between one program and the service: nothing moves but what the test moves, one request or reply
// at a time, and the program comes to rest after each. So neither real time nor the order of
// threads has a say in what happens.
class SteppedNetwork {
public:
    struct Program {
        HttpClient& http;
        ManualClock& clock;
        CompanionStorage& storage;
    };

    explicit SteppedNetwork(QUrl service) : m_service(std::move(service))
    {
        m_server.route("POST", "/*",
            [this](ServiceRequest request, std::stop_token stop) { return keep(request, stop); });
    }

    const QUrl& address() const { return m_address; }

    enum class State { Up, Down, LosesReplies, ShowsPage };
    State state = State::Up;
    QString refusedRoute; // such as "projects/list"
    std::map<QString, ServiceReply> answeredRoutes; // in the service's place

    // Moves so many requests and replies, if there are any. False when none was open.
    bool flow(const Program& program, std::mt19937& random, std::size_t moves = 100'000)
    {
        settle(program);
        const bool isAnyOpen = !m_open.empty();
        for (; moves > 0 && !m_open.empty(); --moves) {
            const std::size_t at = random() % m_open.size();
            random() % 4 ? deliverReply(at, program) : deliverRequest(at);
        }
        return isAnyOpen;
    }

    // Until the program asks nothing for a minute.
    void awaitQuiet(const Program& program, std::mt19937& random)
    {
        for (int minute = 0; minute < 20; ++minute) {
            flow(program, random);
            program.clock.advance(std::chrono::minutes(1));
            if (!flow(program, random)) return;
        }
        throw std::runtime_error("the program goes on asking");
    }

    // Until the program waits for nothing but its clock and this network.
    void settle(const Program& program)
    {
        constexpr qint64 connections = 6; // further requests wait in the client
        const auto isAtRest = [&] {
            program.clock.advance({});
            return !program.storage.disk().isBusy()
                && program.http.endedRequests() == m_endedRequests
                && std::min(program.http.openRequests(), connections) == std::ssize(m_open);
        };
        runUntil([&] {
            program.clock.advance({});
            if (program.http.endedRequests() != m_endedRequests) { // it has given one up
                awaitEarlierEvents(program.http);
                m_endedRequests = program.http.endedRequests();
            }
            if (!isAtRest()) return false;
            program.storage.worker().runBlocking([] { }); // it may be reading the last reply
            return isAtRest();
        });
        // What is asked at the same time arrives in any order.
        std::ranges::stable_sort(m_open, {},
            [](const Exchange* each) { return std::tie(each->round, each->route, each->person); });
        ++m_round;
    }
    // For a program that has ended.
    void awaitHangUp()
    {
        awaitEarlierEvents(m_http);
        runUntil([this] { return m_open.empty(); });
        m_endedRequests = 0;
    }

private:
    struct Exchange {
        ServiceRequest request;
        int round = 0;
        QString route;
        QString person;
        std::optional<ServiceReply> reply;
        Promise<ServiceReply> answer;
    };

    // The request reaches the service, if it has not yet.
    void deliverRequest(std::size_t at)
    {
        Exchange& exchange = *m_open[at];
        if (!exchange.reply) exchange.reply = replyTo(exchange);
    }
    void deliverReply(std::size_t at, const Program& program)
    {
        deliverRequest(at);
        m_open[at]->answer.resolve(
            state == State::LosesReplies ? ServiceReply{.status = 504} : *m_open[at]->reply);
        ++m_endedRequests;
        runUntil([&] { return program.http.endedRequests() >= m_endedRequests; });
        settle(program);
    }

    Task<ServiceReply> keep(ServiceRequest request, std::stop_token stop)
    {
        // A sign-in is no part of the trial.
        if (request.path.startsWith("/rest/")) co_return co_await ask(request, stop);
        // The token's middle part begins with the user's id.
        Exchange exchange{request, m_round, request.path.section('/', -2),
            request.header("Authorization").split('.').value(1).left(40)};
        m_open.push_back(&exchange);
        const auto end = qScopeGuard([&] { std::erase(m_open, &exchange); });
        co_return co_await exchange.answer.result(stop);
    }

    ServiceReply replyTo(const Exchange& exchange)
    {
        if (state == State::Down) return {.status = 503};
        if (state == State::ShowsPage) return ServiceReply::html("<h1>Welcome to the hotel</h1>");
        if (exchange.route == refusedRoute) return {.status = 500};
        if (answeredRoutes.contains(exchange.route)) return answeredRoutes.at(exchange.route);
        return runTask([&](std::stop_token stop) { return ask(exchange.request, stop); });
    }
    Task<ServiceReply> ask(ServiceRequest request, std::stop_token stop)
    {
        HttpRequest passed{.url = QUrl(m_service.toString() + request.path), .body = request.body};
        for (const char* name : {"Authorization", "Content-Type", "Accept"})
            passed.headers.emplace_back(name, request.header(name));
        const HttpReply reply = co_await m_http.send(passed, stop);
        co_return ServiceReply{
            .status = reply.status, .body = reply.body, .contentType = reply.contentType};
    }

    // A client's thread works in order: once it has been to the service and back, it has closed
    // what it was told to close. During a second trip this side hears of it.
    void awaitEarlierEvents(HttpClient& client)
    {
        for (int trip = 0; trip < 2; ++trip)
            runTask([&](std::stop_token stop) { return client.send({.url = m_service}, stop); });
    }

    static void runUntil(const std::function<bool()>& condition)
    {
        const QDeadlineTimer deadline(50'000);
        QTimer waking;
        waking.start(20);
        while (!condition()) {
            if (deadline.hasExpired()) throw std::runtime_error("the program doesn't come to rest");
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        }
    }

    const QUrl m_service;
    HttpClient m_http;
    std::vector<Exchange*> m_open;
    int m_round = 0;
    qint64 m_endedRequests = 0; // of the program, as far as is known here
    HttpService m_server;
    const QUrl m_address{QString("http://127.0.0.1:%1").arg(m_server.listen(0))};
};
