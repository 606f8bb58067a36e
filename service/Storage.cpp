#include "Storage.h"

#include "base/Dates.h"

namespace {

const Json& member(const Json& object, const char* key)
{
    const auto found = object.find(key);
    if (found == object.end() || found->is_null()) throw JsonError("missing", key);
    return *found;
}

QString idIn(const Json& object, const char* key = "id")
{
    const QString id = textOf(object, key);
    if (id.isEmpty()) throw JsonError("no id", key);
    return id;
}

// The collections of one person. What belongs to a project or session has a collection of its own,
// named after it.
struct Account {
    Store& store;
    QString id;

    Json put(const QString& collection, const Json& record, const char* idKey = "id") const
    {
        store.put(id, collection, idIn(record, idKey), record);
        return record;
    }
    Json putAll(const QString& collection, const Json& records, const char* idKey = "id") const
    {
        if (!records.is_array()) throw JsonError("expected a list");
        for (const Json& record : records) put(collection, record, idKey);
        return records;
    }
    Json list(const QString& collection) const { return store.list(id, collection); }
    void clear(const QString& collection) const { store.clear(id, collection); }
    bool remove(const QString& collection, const Json& body) const
    {
        return store.remove(id, collection, idIn(body));
    }
    Json any(const QString& collection) const
    {
        const Json records = list(collection);
        return records.empty() ? Json() : records.back();
    }
};

QString sessionsOf(const QString& project) { return "sessions of " + project; }
QString planOf(const QString& project) { return "plan of " + project; }
QString runsOf(const QString& project) { return "live runs of " + project; }
QString messagesOf(const QString& session) { return "messages of " + session; }

Json allOfProjects(const Account& account, QString (*collection)(const QString&))
{
    Json all = Json::array();
    for (const Json& project : account.list("projects"))
        for (const Json& record : account.list(collection(idIn(project)))) all.push_back(record);
    return all;
}

Json keepLiveRun(const Account& account, const Json& body)
{
    const Json& run = member(body, "live_run");
    return {{"live_run", account.put(runsOf(idIn(run, "project_id")), run)}};
}

using Answer = Json (*)(const Account&, const Json& body);

const std::pair<const char*, Answer> routes[] = {
    {"user-data/clear",
        [](const Account& account, const Json&) -> Json {
            account.store.clearAccount(account.id);
            return {{"cleared", true}};
        }},

    {"projects/list",
        [](const Account& account, const Json&) -> Json {
            return {{"projects", account.list("projects")},
                {"sessions", allOfProjects(account, sessionsOf)},
                {"plan_items", allOfProjects(account, planOf)},
                {"live_runs", allOfProjects(account, runsOf)}};
        }},
    // Comes again and again for the same project, as a rule without its messages: it only adds.
    {"projects/create",
        [](const Account& account, const Json& body) -> Json {
            const Json& project = member(body, "project");
            const Json& session = member(body, "session");
            const QString id = idIn(project);
            account.putAll(planOf(id), member(body, "plan_items"));
            return {{"project", account.put("projects", project)},
                {"session", account.put(sessionsOf(id), session)},
                {"plan_items", account.list(planOf(id))},
                {"messages", account.putAll(messagesOf(idIn(session)), member(body, "messages"))}};
        }},
    {"projects/update",
        [](const Account& account, const Json& body) -> Json {
            return {{"project", account.put("projects", member(body, "project"))}};
        }},
    {"projects/delete",
        [](const Account& account, const Json& body) -> Json {
            const QString id = idIn(body);
            for (const Json& session : account.list(sessionsOf(id)))
                account.clear(messagesOf(idIn(session)));
            for (const QString& collection : {sessionsOf(id), planOf(id), runsOf(id)})
                account.clear(collection);
            return {{"deleted", account.remove("projects", body)}};
        }},
    {"project-sessions/create",
        [](const Account& account, const Json& body) -> Json {
            const Json& session = member(body, "session");
            return {{"session", account.put(sessionsOf(idIn(session, "project_id")), session)}};
        }},
    {"project-sessions/list",
        [](const Account& account, const Json& body) -> Json {
            return {{"sessions", account.list(sessionsOf(idIn(body, "project_id")))}};
        }},
    {"project-messages/list",
        [](const Account& account, const Json& body) -> Json {
            return {{"messages", account.list(messagesOf(idIn(body, "session_id")))}};
        }},
    {"project-messages/append",
        [](const Account& account, const Json& body) -> Json {
            const QString session = idIn(body, "session_id");
            return {{"messages", account.putAll(messagesOf(session), member(body, "messages"))}};
        }},
    {"project-plan/update",
        [](const Account& account, const Json& body) -> Json {
            const QString plan = planOf(idIn(body, "project_id"));
            account.clear(plan);
            return {{"plan_items", account.putAll(plan, member(body, "plan_items"))}};
        }},
    {"project-live-runs/start", keepLiveRun},
    {"project-live-runs/end", keepLiveRun},

    {"challenge/list",
        [](const Account& account, const Json&) -> Json {
            return {{"records", account.list("challenges")}};
        }},
    {"challenge/load",
        [](const Account& account, const Json&) -> Json {
            return {{"record", account.any("challenges")}};
        }},
    {"challenge/sync",
        [](const Account& account, const Json& body) -> Json {
            return {{"record", account.put("challenges", member(body, "record"))}};
        }},
    {"challenge/clear",
        [](const Account& account, const Json& body) -> Json {
            account.remove("challenges", body);
            return {{"record", nullptr}};
        }},
};

// Lists that the program sends and gets whole.
struct EntriesRoutes {
    QString path;
    const char* idKey;
    const char* dateKey; // newest first
};
const EntriesRoutes entriesRoutes[] = {{"session-history", "id", "endedAt"},
    {"screen-question-history", "id", "asked_at"}, {"workflow-memory", "workflowID", "updatedAt"}};

Json newestFirst(const Json& entries, const char* dateKey)
{
    std::multimap<QDateTime, const Json*, std::greater<>> byDate;
    for (const Json& entry : entries)
        byDate.emplace(parseDate(textOf(entry, dateKey)).value_or(QDateTime()), &entry);
    Json sorted = Json::array();
    for (const auto& [date, entry] : byDate) sorted.push_back(*entry);
    return {{"entries", sorted}};
}

// Values of which a person has one.
struct ValueRoutes {
    QString path;
    const char* key;
};
const ValueRoutes valueRoutes[] = {{"working-context", "context"}, {"user-profile", "profile"}};

}

Storage::Storage(Api& api, Store& store)
{
    const auto route = [&](const QString& path, auto answer) {
        api.route(path, [&store, answer](const QString& account, const ServiceRequest& request) {
            Json reply;
            store.together([&] { reply = answer(Account{store, account}, request.json()); });
            return ServiceReply::json(reply);
        });
    };
    for (const auto& [path, answer] : routes) route(path, answer);

    for (const auto& [path, idKey, dateKey] : entriesRoutes) {
        const auto list = [path, dateKey](const Account& account, const Json&) {
            return newestFirst(account.list(path), dateKey);
        };
        route(path + "/list", list);
        route(path + "/sync", [list, path, idKey](const Account& account, const Json& body) {
            account.putAll(path, member(body, "entries"), idKey);
            return list(account, body);
        });
        route(path + "/delete", [path](const Account& account, const Json& body) -> Json {
            return {{"deleted", account.remove(path, body)}};
        });
        route(path + "/clear", [list, path](const Account& account, const Json& body) {
            account.clear(path);
            return list(account, body);
        });
    }

    for (const auto& [path, key] : valueRoutes) {
        route(path + "/load", [path, key](const Account& account, const Json&) -> Json {
            return {{key, account.any(path)}};
        });
        route(path + "/sync", [path, key](const Account& account, const Json& body) -> Json {
            const Json& value = member(body, key);
            account.store.put(account.id, path, "current", value);
            return {{key, value}};
        });
    }
}
