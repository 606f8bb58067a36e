#include "ScreenReader.h"

#include "Planner.h"
#include "Topics.h"

#include "base/JsonText.h"

#include <QBuffer>
#include <QImageReader>

namespace {

constexpr std::size_t maximumImageText = 0x800000;

struct ScreenQuestion {
    QString text;
    QSize screen;
};

// Throws a refusal where the question or its picture can't be used.
struct Unusable {
    const char* code;
    QString error;
};
ScreenQuestion screenQuestion(const QString& text, const QString& imageType, const QString& image)
{
    if (text.trimmed().isEmpty()) throw Unusable{"prompt_required", "A question is required"};
    if (imageType != "image/jpeg") throw Unusable{"unsupported_image_type", "The image is no JPEG"};
    if (image.isEmpty()) throw Unusable{"image_data_required", "An image is required"};
    if (std::size_t(image.size()) > maximumImageText)
        throw Unusable{"image_data_too_large", "The image is too large"};
    QByteArray bytes = QByteArray::fromBase64(image.toLatin1());
    QBuffer buffer(&bytes);
    const QSize size = QImageReader(&buffer, "jpeg").size();
    if (!size.isValid()) throw Unusable{"invalid_image_data", "The image can't be read"};
    return {text.simplified(), size};
}

// The step of the working plan that is under way, or null.
Json activeStep(const Json& plan)
{
    const QString id = textOf(plan, "active_step_id");
    if (!id.isEmpty())
        for (const Json& step : plan.value("steps", Json::array()))
            if (textOf(step, "id") == id) return step;
    return {};
}

Json analysis(const ScreenQuestion& question, const Json& plan)
{
    const Json step = activeStep(plan);
    const Topic& topic = Topic::of(question.text);
    QString answer;
    if (!step.is_null())
        answer = "You are at \"" + textOf(step, "label_text") + "\". Finish that first.";
    else if (!topic.name.isEmpty())
        answer =
            "Begin with this: " + topic.steps.front().label + ". " + topic.steps.front().detail;
    else
        answer = "I got your screen, but this local service can't read pictures.";
    const QString detail = answer
        + QString("\n\nThe screen has %1 by %2 pixels. Quillfern's local service answers by fixed "
                  "rules, from your question and your plan. What the picture shows only the hosted "
                  "service can tell.")
              .arg(question.screen.width())
              .arg(question.screen.height());
    return {{"model", "quillfern-local-screen"}, {"answer_text", toJson(answer)},
        {"detail_text", toJson(detail)}, {"confidence", step.is_null() ? "low" : "medium"}};
}

// Marks the active step as done and goes to the next that is open.
Json progressPatch(const Json& plan)
{
    Json done = activeStep(plan);
    if (done.is_null()) return {};
    done["status"] = "done";
    Json patch{{"action", "update"}, {"updated_steps", Json::array({done})}};
    for (Json step : plan["steps"]) {
        if (textOf(step, "status") != "pending") continue;
        step["status"] = "active";
        patch["active_step_id"] = step["id"];
        patch["updated_steps"].push_back(step);
        return patch;
    }
    patch["action"] = "complete";
    return patch;
}

Json contextTurn(const ScreenQuestion& question, const Json& context)
{
    const Json plan = context.is_object() ? context.value("active_plan", Json()) : Json();
    Json turn{{"screen_analysis", analysis(question, plan)},
        {"context_patch",
            {{"recent_events",
                Json::array({toJson("Asked about the screen: " + question.text)})}}}};
    if (question.text.contains(anyCase("\\bplan (for|to)\\b")))
        turn["plan_patch"] = planPatch(question.text);
    else if (question.text.contains(anyCase("\\b(done|finished|completed)\\b")))
        turn["plan_patch"] = progressPatch(plan);
    return turn;
}

// The question in a prompt to the provider itself, with its picture.
Json directAnswer(const Json& request)
{
    QString prompt, type, image;
    for (const Json& content : request.value("contents", Json::array()))
        for (const Json& part : content.value("parts", Json::array())) {
            prompt += textOf(part, "text");
            const Json data = part.value("inline_data", Json::object());
            type += textOf(data, "mime_type");
            image += textOf(data, "data");
        }
    const Json answer =
        analysis(screenQuestion(prompt.section("User question:", -1), type, image), {});
    return {{"candidates",
        Json::array({{{"content",
            {{"role", "model"},
                {"parts", Json::array({{{"text", toJson(QString(jsonText(answer)))}}})}}}}})}};
}

}

ScreenReader::ScreenReader(Api& api, HttpService& http)
{
    const auto orRefusal = [](auto answer) {
        try {
            return ServiceReply::json(answer());
        } catch (const Unusable& reason) {
            return ServiceReply::refusal(reason.error, reason.code);
        }
    };
    const auto questionIn = [](const Json& body) {
        const Json image = body.value("image", Json::object());
        return screenQuestion(
            textOf(body, "prompt"), textOf(image, "mime_type"), textOf(image, "data"));
    };
    api.route("context-turn", [=](const QString&, const ServiceRequest& request) {
        const Json body = request.json();
        return orRefusal(
            [&] { return contextTurn(questionIn(body), body.value("working_context", Json())); });
    });
    // For sessions without an account, too
    api.openRoute("gemini-screen-analysis", [=](const ServiceRequest& request) {
        return orRefusal([&] { return analysis(questionIn(request.json()), {}); });
    });
    http.route("POST", "/v1beta/models/*", [=](const ServiceRequest& request) {
        return orRefusal([&] { return directAnswer(request.json()); });
    });
}
