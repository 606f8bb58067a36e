#include "ScreenReader.h"

#include "PlanText.h"
#include "Planner.h"
#include "ScreenAnswer.h"
#include "Topics.h"

#include "base/JsonText.h"
#include "memory/LooseComparison.h"

namespace {

constexpr std::size_t maximumImageText = 0x800000;

const ScreenAnswer unreadScreen{
    .text = "I could not read your screen: the program that reads it for me has failed.",
    .detail = "This local service reads the screen with the program tesseract and its English "
              "data. One of them is missing or broken."};

struct ScreenQuestion {
    QString text;
    QImage screen;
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
    const QByteArray bytes = QByteArray::fromBase64(image.toLatin1());
    const QImage screen = QImage::fromData(bytes, "jpeg");
    if (screen.isNull()) throw Unusable{"invalid_image_data", "The image can't be read"};
    return {text.simplified(), screen};
}

// What makes the one plan of the other. Steps that the program doesn't show stay as they are.
Json patchBetween(const PlanText& before, const PlanText& after)
{
    Json patch{{"action", "update"}, {"updated_steps", Json::array()},
        {"inserted_steps", Json::array()}, {"removed_step_ids", Json::array()}};
    Json previousID;
    for (const PlanText::Task& task : after.tasks) {
        const auto* const old = before.task(task.id);
        if (!old)
            patch["inserted_steps"].push_back(
                {{"step", task.stored()}, {"after_step_id", previousID}});
        else if (task != *old)
            patch["updated_steps"].push_back(task.stored());
        previousID = toJson(task.id);
    }
    for (const PlanText::Task& task : before.tasks)
        if (!after.task(task.id)) patch["removed_step_ids"].push_back(toJson(task.id));
    if (const auto* const current = after.current()) patch["active_step_id"] = toJson(current->id);
    return patch;
}

Json analysis(const ScreenAnswer& answer)
{
    return {{"model", "quillfern-local-screen"}, {"answer_text", toJson(answer.text)},
        {"detail_text", toJson(answer.detail)}, {"confidence", answer.isSure ? "medium" : "low"}};
}

QStringList answersIn(const Json& context)
{
    static const QString voice = "Quillfern: "; // before its lines, in an event that is a talk
    QStringList answers;
    for (const Json& event : context.value("recent_events", Json::array())) {
        const QString kind = textOf(event, "kind"), text = textOf(event, "text");
        if (kind == "assistant_answer") answers += text;
        if (kind != "context_update") continue;
        for (const QString& line : text.split('\n'))
            if (line.startsWith(voice)) answers += line.sliced(voice.size());
    }
    return answers;
}

// The answer to what is wished of the plan. None where the question is about the screen.
std::optional<Json> planTurn(const QString& text, const Json& context)
{
    const QStringList answersBefore = answersIn(context);
    const QString answerBefore = answersBefore.isEmpty() ? QString() : answersBefore.last();
    const Wish wish = Wish::in(text, answersBefore);
    const PlanText plan = PlanText::of(context.value("active_plan", Json()));
    PlanText changed = plan;
    std::optional<QString> answer = changed.grant(wish);
    Json turn = Json::object();
    if (changed != plan) turn["plan_patch"] = patchBetween(plan, changed);
    if (wish.kind == Wish::Kind::HidePlan) {
        turn["plan_patch"] = {{"action", "clear"}};
        answer = "The plan is gone.";
    }
    if (wish.kind == Wish::Kind::Steps && wish.subject.isEmpty()) {
        turn["plan_patch"] = patchBetween(plan, plan); // the program shows it
        answer = changed.grant({Wish::Kind::NextStep});
    }
    if (wish.kind == Wish::Kind::SayAgain && !answerBefore.isEmpty()) answer = answerBefore;
    const auto waysOn =
        wish.kind == Wish::Kind::Plan ? plan.answerTo(text, answerBefore) : std::nullopt;
    if (waysOn) {
        answer = waysOn;
    } else if (wish.kind == Wish::Kind::Plan) {
        answer = Wish::askingForGoal;
        if (!wish.subject.isEmpty()) {
            turn["plan_patch"] = planPatch(wish.subject);
            answer = "Here is a plan. It begins with: "
                + asSentence(textOf(turn["plan_patch"]["steps"][0], "label_text"));
        }
    }
    if (!answer) return std::nullopt;
    turn["screen_analysis"] = analysis({.text = *answer, .isSure = true});
    return turn;
}

Json contextTurn(const ScreenQuestion& question, ScreenAnswer answer, const Json& context)
{
    if (const auto turn = planTurn(question.text, context.is_object() ? context : Json::object()))
        return *turn;
    if (isChinese(question.text)) answer.text = knowsOnlyEnglish;
    return {
        {"context_patch",
            {{"recent_events", Json::array({toJson("Asked about the screen: " + question.text)})}}},
        {"screen_analysis", analysis(answer)}};
}

// The question in a prompt to the provider itself, with its picture.
ScreenQuestion directQuestion(const Json& request)
{
    QString prompt, type, image;
    for (const Json& content : request.value("contents", Json::array()))
        for (const Json& part : content.value("parts", Json::array())) {
            prompt += textOf(part, "text");
            const Json data = part.value("inline_data", Json::object());
            type += textOf(data, "mime_type");
            image += textOf(data, "data");
        }
    return screenQuestion(prompt.section("User question:", -1), type, image);
}

ScreenQuestion questionIn(const Json& body)
{
    const Json image = body.value("image", Json::object());
    return screenQuestion(
        textOf(body, "prompt"), textOf(image, "mime_type"), textOf(image, "data"));
}

// Looks at the picture and replies with what `reply` makes of it.
template <typename Question, typename Reply>
Task<ServiceReply> look(Question ask, Reply reply, ServiceRequest request, std::stop_token stop)
{
    const Json body = request.json();
    try {
        const ScreenQuestion question = ask(body);
        const auto lines = co_await readScreen(question.screen, stop);
        const ScreenAnswer answer = lines ? answerFrom(*lines, question.text) : unreadScreen;
        co_return ServiceReply::json(reply(question, answer, body));
    } catch (const Unusable& reason) {
        co_return ServiceReply::refusal(reason.error, reason.code);
    }
}

}

ScreenReader::ScreenReader(Api& api, HttpService& http)
{
    api.route("context-turn", [](const QString&, ServiceRequest request, std::stop_token stop) {
        const auto reply = [](const auto& question, const auto& answer, const Json& body) {
            return contextTurn(question, answer, body.value("working_context", Json()));
        };
        return look(questionIn, reply, std::move(request), stop);
    });
    // For sessions without an account, too
    api.openRoute("gemini-screen-analysis", [](ServiceRequest request, std::stop_token stop) {
        const auto reply = [](const auto&, const auto& answer, const Json&) {
            return analysis(answer);
        };
        return look(questionIn, reply, std::move(request), stop);
    });
    http.route("POST", "/v1beta/models/*", [](ServiceRequest request, std::stop_token stop) {
        const auto reply = [](const auto&, const auto& answer, const Json&) -> Json {
            const Json part{{"text", toJson(QString(jsonText(analysis(answer))))}};
            return {{"candidates",
                Json::array({{{"content", {{"role", "model"}, {"parts", Json::array({part})}}}}})}};
        };
        return look(directQuestion, reply, std::move(request), stop);
    });
}
