#include "Website.h"

#include "base/Ids.h"
#include "base/JsonText.h"

#include <QDir>

namespace {

const QString projectFolder = ":/website/projects/";

// None when there is no such project. Texts for people are translated, where the file has them.
std::optional<Json> project(const QString& slug, const QString& locale = {})
{
    if (!QDir(projectFolder).entryList().contains(slug + ".json")) return std::nullopt;
    QFile file(projectFolder + slug + ".json");
    if (!file.open(QFile::ReadOnly)) return std::nullopt;
    Json project = parseJson(file.readAll());
    const Json translations = project["translations"];
    project.erase("translations");
    if (const auto found = translations.find(locale.toStdString()); found != translations.end())
        project.update(*found);
    return project;
}

QString linkTo(const QString& address, const QString& title, const QString& text = {})
{
    return "<p><a href=\"" + address.toHtmlEscaped() + "\">" + title.toHtmlEscaped() + "</a><br>"
        + text.toHtmlEscaped();
}

QString projectsPage()
{
    QString list = "<p>Each opens in Quillfern.";
    for (const QString& file : QDir(projectFolder).entryList()) {
        const QString slug = file.chopped(5);
        const Json shown = *project(slug);
        list += linkTo("quillfern://projects/" + slug + "?launch_id=website", textOf(shown, "name"),
            textOf(shown, "summary"));
    }
    list += "<h2>Challenges</h2>";
    for (const auto& [slug, title] : {std::pair("vibe-code-launch-saas", "Launch a product"),
             {"hands-on-ai-for-leaders", "Hands-On Agentic AI for Leaders"},
             {"ai-prototyping-for-designers", "AI Prototyping for Designers"}})
        list += linkTo(QString("quillfern://challenges/") + slug, title);
    return webPage("Guided projects", list);
}

}

QString webPage(const QString& title, const QString& content)
{
    return "<!doctype html><html lang=en><meta charset=utf-8><title>" + title
        + "</title><style>body{font:16px Lato,sans-serif;max-width:24em;margin:12vh auto;"
          "padding:0 1em;color:#2c2f28;background:#f6f4ec}button,input,textarea{font:inherit;"
          "padding:.5em .8em;margin:.25em 0;width:100%;box-sizing:border-box}a{color:inherit}"
          "</style><h1>"
        + title + "</h1>" + content;
}

Website::Website(HttpService& http, Store& store)
{
    http.route("GET", "/", [](const ServiceRequest&) {
        return ServiceReply::html(webPage("Quillfern's local service",
            "<p>It is running." + linkTo("/projects", "Guided projects")
                + linkTo("/feedback", "Feedback")));
    });
    http.route("GET", "/projects",
        [](const ServiceRequest&) { return ServiceReply::html(projectsPage()); });
    http.route("GET", "/projects/*", [](const ServiceRequest& request) {
        const QString file = request.path.section('/', -1);
        const auto found = file.endsWith(".json")
            ? project(file.chopped(5), request.query.queryItemValue("locale"))
            : std::nullopt;
        if (found) return ServiceReply::json(*found);
        return ServiceReply::html(webPage("There is no such project", ""), 404);
    });

    http.route("GET", "/feedback", [](const ServiceRequest&) {
        return ServiceReply::html(webPage("Feedback",
            "<form method=post><textarea name=text rows=8 aria-label=Feedback required></textarea>"
            "<button>Send</button></form>"));
    });
    http.route("POST", "/feedback", [&store](const ServiceRequest& request) {
        store.put("service", "feedback", newUuidText(),
            {{"text", toJson(request.form().queryItemValue("text", QUrl::FullyDecoded))}});
        return ServiceReply::html(webPage("Thank you", "<p>Your feedback is kept."));
    });
}
