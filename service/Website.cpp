#include "Website.h"

#include "app/Configuration.h"
#include "app/WebUILocale.h"
#include "base/Ids.h"
#include "base/JsonText.h"
#include "base/Localized.h"

#include <QDir>

namespace {

const QString projectFolder = ":/website/projects/";

// None when there is no such project. Texts for people are translated, where the file has them.
std::optional<Json> project(const QString& slug, const QString& locale)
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
    QString list = "<p>" + localized("Each opens in Quillfern.");
    const QString locale = preferredWebUILocale();
    for (const QString& file : QDir(projectFolder).entryList()) {
        const QString slug = file.chopped(5);
        const Json shown = *project(slug, locale);
        QString link = "quillfern://projects/" + slug + "?launch_id=website";
        if (locale != "en") link += "&locale=" + locale;
        list += linkTo(link, textOf(shown, "name"), textOf(shown, "summary"));
    }
    list += "<h2>" + localized("Challenges") + "</h2>";
    for (const auto& [slug, title] :
        {std::pair("vibe-code-launch-saas", localized("Launch a product")),
            {"hands-on-ai-for-leaders", localized("Hands-On Agentic AI for Leaders")},
            {"ai-prototyping-for-designers", localized("AI Prototyping for Designers")}})
        list += linkTo(QString("quillfern://challenges/") + slug, title);
    return webPage(localized("Guided projects"), list);
}

// "Look for updates" leads here, too.
QString homePage()
{
    return webPage("Quillfern " + Configuration().version,
        "<p>"
            + localized("This is the version on this computer. Quillfern doesn't update itself, "
                        "and its local service can't tell whether there is a newer one.")
            + "<p>"
            + localized("To update, get the newest version from where you got this one, quit "
                        "Quillfern and start it with ./run. Your projects and settings stay.")
            + linkTo("/projects", localized("Guided projects"))
            + linkTo("/feedback", localized("Feedback")));
}

QString whoReadsFeedback()
{
    return "<p>" + localized("Your feedback is kept on this computer, where nobody else reads it.");
}

}

QString webPage(const QString& title, const QString& content)
{
    // The colours of the program's panels
    static const QString head = R"(<meta charset=utf-8>
<meta name=viewport content="width=device-width"><meta name=color-scheme content="light dark">
<style>
:root { --ground: #e6e4da; --paper: #f1f0e9; --sheet: #faf9f5; --line: #d4d1c5; --ink: #393a34; --soft: #4e4f47; --leaf: #1c6b48; --on-leaf: #faf9f5; --water: #296aa3 }
@media (prefers-color-scheme: dark) { :root { --ground: #171717; --paper: #222; --sheet: #1a1a1a; --line: #41413f; --ink: #cecabe; --soft: #bfbaaa; --leaf: #7bbda0; --on-leaf: #1a1a1a; --water: #7fabd2 } }
* { box-sizing: border-box }
body { margin: 0; padding: 12vh 16px 16px; background: var(--ground); color: var(--ink); font: 16px/24px Lato, Carlito, "Noto Sans", sans-serif; overflow-wrap: break-word }
main { max-width: 400px; margin: auto; padding: 28px 32px 32px; border-radius: 14px; background: var(--paper); box-shadow: 0 1px 2px #0002, 0 5px 16px #0002 }
svg { width: 32px; margin-left: -4px; fill: none; stroke: var(--leaf); stroke-width: 2; stroke-linecap: round }
h1 { margin: 8px 0 4px; font-size: 22px; line-height: 30px; font-weight: 600 }
h2 { margin: 24px 0 0; font-size: 16px }
p { margin: 0 0 12px; color: var(--soft) }
a { color: var(--water) }
form { margin-top: 20px }
label { display: block; font-size: 14px }
input, textarea, button { width: 100%; margin: 4px 0 8px; padding: 9px 12px; border: 1px solid var(--line); border-radius: 8px; background: var(--sheet); color: inherit; font: inherit }
button { border-color: transparent; background: var(--leaf); color: var(--on-leaf); font-weight: 600; cursor: pointer }
button:hover { filter: brightness(1.1) }
:focus-visible { outline: 2px solid var(--water); outline-offset: 2px }
</style><title>)";
    return "<!doctype html><html lang=" + preferredWebUILocale() + ">" + head + title
        + "</title><main><svg viewBox=\"0 0 24 24\" aria-hidden=true><path d=\"M8.4 "
          "21.6c0-4.1-2.2-7.1"
          "-2.2-11.8a5.7 5.7 0 0 1 11.4 0 4 4 0 0 1-8 0 2.3 2.3 0 0 1 4.6 0\"/></svg><h1>"
        + title + "</h1>" + content;
}

Website::Website(HttpService& http, Store& store)
{
    http.route("GET", "/", [](const ServiceRequest&) { return ServiceReply::html(homePage()); });
    http.route("GET", "/projects",
        [](const ServiceRequest&) { return ServiceReply::html(projectsPage()); });
    http.route("GET", "/projects/*", [](const ServiceRequest& request) {
        const QString file = request.path.section('/', -1);
        const auto found = file.endsWith(".json")
            ? project(file.chopped(5), request.query.queryItemValue("locale"))
            : std::nullopt;
        if (found) return ServiceReply::json(*found);
        return ServiceReply::html(webPage(localized("There is no such project"), ""), 404);
    });

    http.route("GET", "/feedback", [](const ServiceRequest&) {
        return ServiceReply::html(webPage(localized("Feedback"),
            whoReadsFeedback() + "<form method=post><textarea name=text rows=8 aria-label=\""
                + localized("Feedback") + "\" required></textarea><button>" + localized("Send")
                + "</button></form>"));
    });
    http.route("POST", "/feedback", [&store](const ServiceRequest& request) {
        store.put("service", "feedback", newUuidText(),
            {{"text", toJson(request.form().queryItemValue("text", QUrl::FullyDecoded))}});
        return ServiceReply::html(webPage(localized("Thank you"), whoReadsFeedback()));
    });
}
