// The orders in which the real providers send their events, each played over a whole session.

#include "ScriptedTalk.h"

namespace {

using namespace std::chrono_literals;
using Talk = ScriptedTalk;
using Step = std::function<void(Talk&)>;

Step all(std::vector<Step> steps)
{
    return [=](Talk& talk) {
        for (const Step& step : steps) step(talk);
    };
}
Step wait(std::chrono::milliseconds time)
{
    return [=](Talk& talk) { talk.wait(time); };
}
Step act(std::function<void(LiveSessionManager&)> action)
{
    return [=](Talk& talk) {
        action(*talk.session);
        talk.wait(20ms);
    };
}

// The providers

Step event(const char* type, Json members = Json::object())
{
    members["type"] = type;
    return [=](Talk& talk) { talk.send(members); };
}
Step content(Json content)
{
    return [=](Talk& talk) { talk.send({{"serverContent", content}}); };
}
Step either(Step openAI, Step gemini)
{
    return [=](Talk& talk) { (talk.isOpenAI ? openAI : gemini)(talk); };
}
const Step nothing = all({});
Json utterance(int number) { return {{"item_id", "utterance-" + std::to_string(number)}}; }

// Of the last utterance, unless another is named.
Step words(const char* text, int number = 0)
{
    return [=](Talk& talk) {
        Json members = utterance(number > 0 ? number : talk.utteranceCount);
        members["transcript"] = text;
        either(event("conversation.item.input_audio_transcription.completed", members),
            content({{"inputTranscription", {{"text", text}}}}))(talk);
    };
}

const Step created = all({[](Talk& talk) { ++talk.responseCount; }, event("response.created")});
const Step thinks = either(created, content({{"modelTurn", {{"parts", {{{"text", "Hm"}}}}}}}));

Step says(const char* text, std::chrono::milliseconds length = 400ms, const char* item = "answer")
{
    const std::string sound = QByteArray(length.count() * 48, 'x').toBase64().toStdString();
    return [=](Talk& talk) {
        const std::string id = item + std::to_string(talk.responseCount);
        either(all({event("response.output_audio_transcript.delta",
                        {{"item_id", id}, {"delta", text}}),
                   event("response.output_audio.delta", {{"item_id", id}, {"delta", sound}})}),
            all({content({{"outputTranscription", {{"text", text}}}}),
                content({{"modelTurn", {{"parts", {{{"inlineData", {{"data", sound}}}}}}}}})}))(
            talk);
    };
}

Step done(const char* status = "completed", std::vector<Json> output = {})
{
    return event("response.done", {{"response", {{"status", status}, {"output", output}}}});
}
const Step generated = content({{"generationComplete", true}});
const Step turnComplete = content({{"turnComplete", true}});
const Step interrupted = all({content({{"interrupted", true}}), turnComplete});
const Step ends = either(done(), all({generated, wait(600ms), turnComplete}));
const Step cutOff = either(done("cancelled"), interrupted);
Step answers(const char* text)
{
    return all({thinks, wait(300ms), says(text), ends, wait(1500ms)});
}

const Json card{{"titleText", "Open it"}, {"bodyText", "In the menu"}};
Json call(const char* name, const Json& arguments, const char* status = "completed")
{
    return {{"type", "function_call"}, {"call_id", name}, {"name", name}, {"status", status},
        {"arguments", arguments.dump()}};
}
const Json showCard = call("update_live_guide_overlay", card);
const Json hideNothing = call("set_adaptive_bar_quick_actions", Json::object()); // is refused
Json spoken(const char* phase) { return {{"type", "message"}, {"phase", phase}}; }
const Json search = call("web_search", {{"query", "news"}});
Step item(const Json& call) { return event("response.output_item.done", {{"item", call}}); }
Step calls(const Json& call) { return all({item(call), done("completed", {call})}); }
const Step searches = all({[](Talk& talk) { talk.peer.holdsReplies = true; }, calls(search)});
const Step searchEnds = [](Talk& talk) {
    talk.peer.heldReplies.resolve(true);
    EXPECT_TRUE(waitUntil([&] { return talk.received("function_call_output") > 0; }));
    talk.settle();
};

// Of the request with this number.
Step refused(int number)
{
    return [=](Talk& talk) {
        std::vector<Json> requests;
        for (const Json& message : talk.peer.received)
            if (message.value("type", "") == "response.create") requests.push_back(message);
        const Json& request =
            requests.at(std::size_t(number - 1 + talk.hasTalkKey * talk.utteranceCount));
        event("error",
            {{"error",
                {{"code", "conversation_already_has_active_response"},
                    {"event_id", request["event_id"]}}}})(talk);
    };
}

Step toolCall(const char* id, const char* name, const Json& arguments)
{
    return [=](Talk& talk) {
        talk.send({{"toolCall",
            {{"functionCalls", {{{"id", id}, {"name", name}, {"args", arguments}}}}}}});
    };
}
const Step takenBack =
    all({[](Talk& talk) { talk.send({{"toolCallCancellation", {{"ids", {"1"}}}}}); }, interrupted});

// The person

const Step presses = act([](auto& session) { session.setMicrophoneMuted(false); });
const Step letsGo = act([](auto& session) { session.setMicrophoneMuted(true); });
const Step beginsToSpeak = [](Talk& talk) {
    if (talk.hasTalkKey) presses(talk);
    talk.isPersonSpeaking = true;
    talk.wait(400ms);
    if (talk.isOpenAI && !talk.hasTalkKey) event("input_audio_buffer.speech_started")(talk);
};
const Step stopsSpeaking = [](Talk& talk) {
    talk.wait(400ms);
    talk.isPersonSpeaking = false;
    if (talk.hasTalkKey) letsGo(talk);
    const Json named = utterance(++talk.utteranceCount);
    if (!talk.isOpenAI) return;
    if (!talk.hasTalkKey) event("input_audio_buffer.speech_stopped", named)(talk);
    event("input_audio_buffer.committed", named)(talk);
};
const Step speaks = all({beginsToSpeak, stopsSpeaking});
Step types(const char* text)
{
    return act([=](auto& session) { EXPECT_TRUE(session.requests().sendTypedPrompt(text)); });
}
const Step pauses = act([](auto& session) { session.setLivePaused(true); });
const Step resumes = act([](auto& session) { session.setLivePaused(false); });
const Step pressesEnd = act([](auto& session) { session.endSessionWithSummary(); });

// Work that was handed on
const Step result = act([](auto& session) { session.screenAnalysis().sendResult("It says 42"); });
const Step twoFailures = act([](auto& session) {
    session.screenAnalysis().sendStatus("The screen failed");
    session.deepThinking().sendStatus("The plan failed");
});

// What holds on the way

Step asked(int count)
{
    return [=](Talk& talk) { EXPECT_EQ(talk.answersAskedFor(), count); };
}
Step received(const char* text, int count)
{
    return [=](Talk& talk) { EXPECT_EQ(talk.received(text), count) << text; };
}
Step showsCard(bool isShown)
{
    return [=](Talk& talk) { EXPECT_EQ(talk.display.card.has_value(), isShown); };
}
Step notice(const char* text)
{
    return [=](Talk& talk) {
        EXPECT_EQ(talk.session->state().lastErrorMessage().value_or("").toStdString(), text);
    };
}
Step kept(const char* text)
{
    return [=](Talk& talk) {
        talk.wait(6100ms);
        EXPECT_EQ(talk.session->state().status(), GeminiLiveSessionStatus::Disconnected);
        QString history;
        for (const auto& entry : talk.companion.history) {
            history += transcriptText(entry.transcriptEntries);
            EXPECT_TRUE(entry.summary);
        }
        EXPECT_EQ(history.toStdString(), text);
    };
}

enum Where { OpenAI = 1, Gemini = 2, HandsFree = 4, TalkKey = 8 }; // both of a pair, unless named

struct Order {
    const char* name;
    int where;
    std::vector<Step> steps;
    std::string transcript;
    std::string phases; // after the first "Listening"
    int answersAskedFor = 0;
};

const std::string exchange = "You: Two and two? | Quillfern: Four.";
const std::string oneAnswer = "Thinking Speaking Listening";
const std::string twoAnswers = oneAnswer + " " + oneAnswer;
const Step question = words("Two and two?");

std::vector<Order> spokenTurns()
{
    return {{"WordsBeforeTheAnswer", 0, {speaks, question, answers("Four.")}, exchange, oneAnswer},
        {"WordsWhileTheModelThinks", 0,
            {speaks, thinks, wait(600ms), question, wait(400ms), says("Four."), ends}, exchange,
            oneAnswer},
        {"WordsWithinTheAnswer", 0,
            {speaks, thinks, says("It"), says(" is"), question, says(" four."), ends},
            "You: Two and two? | Quillfern: It is four.", oneAnswer},
        {"WordsBehindAShortAnswer", 0,
            {speaks, thinks, says("Four.", 200ms), ends, wait(400ms), question}, exchange,
            oneAnswer},
        {"WordsBehindTheGeneration", Gemini,
            {speaks, says("Four."), generated, question, wait(600ms), turnComplete}, exchange,
            "Speaking Listening"},
        {"WordsOnBothSidesOfTheAnswer", Gemini,
            {speaks, words("Two and"), thinks, says("Four."), words(" two"), generated, words("?"),
                turnComplete},
            exchange, oneAnswer},
        {"WordsAfterALongWait", Gemini | TalkKey,
            {speaks, wait(1s), question, wait(400ms), says("Four."), ends}, exchange, oneAnswer},
        {"WordsOfAVoiceTooQuietToNotice", Gemini | HandsFree, {says("Four."), question, ends},
            exchange, "Speaking Listening"},
        {"WordsComeLateEachTime", 0,
            {speaks, thinks, says("Yes."), words("One?"), ends, wait(1500ms), speaks, thinks,
                says("Yes."), words("Two?"), ends, wait(1500ms), speaks, thinks, says("No."), ends,
                words("Three?")},
            "You: One? | Quillfern: Yes. | You: Two? | Quillfern: Yes. | You: Three? | Quillfern: "
            "No.",
            twoAnswers + " " + oneAnswer},
        {"WordsOvertakeThoseBefore", OpenAI,
            {speaks, thinks, says("Yes?"), ends, speaks, thinks, question, says("Four."),
                words("Listen.", 1), ends},
            "You: Listen. | Quillfern: Yes? | " + exchange, twoAnswers},
        {"NoWordsComeOfACough", 0, {speaks, answers("Pardon?"), speaks, question, answers("Four.")},
            "Quillfern: Pardon? | " + exchange, twoAnswers},
        {"PersonSpeaksIntoAnAnswer", 0,
            {speaks, words("A story"), thinks, says("Once", 5s), wait(1s), beginsToSpeak,
                says(" upon"), cutOff, stopsSpeaking, thinks, says("Four."), question, ends},
            "You: A story | Quillfern: Once | " + exchange, twoAnswers},
        {"PersonSpeaksIntoAVoiceThatOutlastsItsTurn", 0,
            {speaks, words("A story"), thinks, says("Once", 5s), ends, speaks, question,
                answers("Four.")},
            "You: A story | Quillfern: Once | " + exchange, twoAnswers},
        {"WordsBehindAnAnswerThatSpeechCutsOff", Gemini,
            {speaks, thinks, says("Once", 5s), beginsToSpeak, generated, wait(200ms),
                words("A story"), interrupted, stopsSpeaking, question, answers("Four.")},
            "You: A story | Quillfern: Once | " + exchange, twoAnswers},
        {"AnswerInTwoParts", OpenAI,
            {speaks, question, thinks, says("Wait a mo", 400ms, "commentary"),
                says("ment.", 400ms, "commentary"), says("Four."), ends},
            "You: Two and two? | Quillfern: Wait a moment. Four.", oneAnswer},
        {"Chinese", Gemini,
            {speaks, words("这 是 什么"), words(" ？"), thinks, says("你手里"), says(" 拿的"),
                says(" 是"), says(" USB"), says(" 线"), says("。"), ends},
            "You: 这是什么？ | Quillfern: 你手里拿的是 USB 线。", oneAnswer}};
}

std::vector<Order> requests()
{
    const Step story = all({types("A story"), thinks, says("Once", 5s)});
    return {
        {"TypedWhileAnAnswerRuns", 0,
            {story, types("Two and two?"), says(" upon"), ends, answers("Four.")},
            "You: A story | Quillfern: Once | " + exchange, "Thinking Speaking " + oneAnswer, 2},
        {"TypedAsThePersonStopsSpeaking", OpenAI | HandsFree,
            {speaks, types("And three?"), thinks, says("Four."), question, ends, wait(840ms),
                refused(1), asked(2), answers("Seven."), types("Thanks"), answers("Welcome.")},
            "You: Two and two? | You: And three? | Quillfern: Four. | Quillfern: Seven. | You: "
            "Thanks | Quillfern: Welcome.",
            twoAnswers + " " + oneAnswer, 3},
        {"TwoResultsAtOnce", OpenAI,
            {result, result, thinks, says("One."), ends, wait(840ms), refused(2), asked(3),
                answers("Two."), speaks, question, answers("Four.")},
            "Quillfern: One. | Quillfern: Two. | " + exchange, twoAnswers + " " + oneAnswer, 3},
        {"RefusalWhileTheFirstRuns", OpenAI,
            {result, result, thinks, refused(2), asked(2), says("One."), ends, wait(1s),
                answers("Two.")},
            "Quillfern: One. | Quillfern: Two.", twoAnswers, 3},
        {"RefusalWhenAnotherAnswerServes", OpenAI,
            {result, result, thinks, calls(showCard), refused(2), answers("Both.")},
            "Quillfern: Both.", oneAnswer, 3},
        {"ResultWhileThePersonSpeaks", OpenAI,
            {beginsToSpeak, result, wait(1s), asked(0), stopsSpeaking, question, answers("Four.")},
            exchange, oneAnswer},
        {"ResultWhileTheKeyIsHeldForSpeech", TalkKey,
            {presses, result, wait(1s), asked(0), speaks, question, answers("Four."),
                received("It says 42", 1)},
            exchange, oneAnswer},
        {"ResultWhileTheKeyIsHeldInSilence", TalkKey,
            {presses, result, wait(1s), asked(0), letsGo, answers("42.")}, "Quillfern: 42.",
            oneAnswer, 1},
        {"ResultWhileTheyMakeANoiseThatGetsNoAnswer", OpenAI | HandsFree,
            {beginsToSpeak, result, stopsSpeaking, wait(900ms), asked(0), wait(200ms),
                answers("42.")},
            "Quillfern: 42.", oneAnswer, 1},
        {"ResultJustBeforeThePersonSpeaks", OpenAI,
            {result, beginsToSpeak, created, says("It"), cutOff, asked(1), stopsSpeaking, question,
                answers("Four.")},
            exchange, "Thinking Listening " + oneAnswer, 1},
        {"EachPressCancels", OpenAI | TalkKey,
            {presses, received("response.cancel", 1), letsGo, speaks,
                received("response.cancel", 2), question, answers("Four.")},
            exchange, oneAnswer},
        {"AnswerBeginsUnderTheKey", Gemini | TalkKey,
            {types("A story"), presses, thinks, says("Once", 5s), beginsToSpeak, cutOff,
                stopsSpeaking, wait(4s), question, answers("Four.")},
            "You: A story | " + exchange, "Thinking Listening " + oneAnswer, 1},
        {"TypedWithTheMicrophoneLeftOpen", TalkKey,
            {presses, types("Two and two?"), answers("Four.")}, exchange, oneAnswer, 1},
        {"TypedAfterSpeechIntoTheOpenMicrophone", OpenAI | TalkKey,
            {beginsToSpeak, types("And three?"), received("input_audio_buffer.commit", 1),
                [](Talk& talk) { EXPECT_TRUE(talk.session->state().isMicrophoneMuted()); },
                stopsSpeaking, thinks, says("Four."), question, ends, wait(840ms), refused(1),
                answers("Seven.")},
            "You: Two and two? | You: And three? | Quillfern: Four. | Quillfern: Seven.",
            twoAnswers, 2},
        {"WordsBehindAnAnswerThatAResultCutsOff", Gemini,
            {speaks, thinks, says("Four.", 5s), result, generated, wait(600ms), question,
                turnComplete, answers("42.")},
            exchange + " | Quillfern: 42.", "Thinking Speaking " + oneAnswer, 1},
        {"EmptyTurn", Gemini,
            {types("Hello"), wait(500ms), turnComplete, notice("No answer came. Try again."),
                types("Two and two?"), answers("Four."), notice("")},
            "You: Hello | " + exchange, "Thinking Listening " + oneAnswer, 2},
        {"EmptyTurnBehindAnOpenOne", Gemini,
            {story, generated, types("Hello"), turnComplete, notice(""), wait(500ms), turnComplete,
                notice("No answer came. Try again.")},
            "You: A story | Quillfern: Once | You: Hello", "Thinking Speaking Thinking Listening",
            2},
        {"EmptyTurnAfterSpeech", Gemini, {speaks, words("Hm"), wait(1s), turnComplete, notice("")},
            "You: Hm", "Thinking Listening"},
        {"TwoFailuresInOneAnswer", Gemini | TalkKey,
            {speaks, question, thinks, says("Four."), twoFailures, asked(0), ends,
                received("The screen failed", 1), received("The plan failed", 1)},
            exchange, oneAnswer, 1}};
}

std::vector<Order> tools()
{
    const Step asks = all({speaks, question, thinks});
    const Json half{{"type", "function_call"}, {"call_id", "1"}, {"name", "think_in_detail"},
        {"status", "incomplete"}, {"arguments", R"({"quest)"}};
    const Json whole = call("update_live_guide_overlay", card, "incomplete");
    const Json thinking{{"question", "Why?"}};
    return {{"CallThenTheAnswer", OpenAI,
                {asks, calls(showCard), showsCard(true), answers("Four.")}, exchange, oneAnswer, 1},
        {"CardBesideTheAnswer", OpenAI,
            {asks, says("Four."), item(showCard),
                done("completed", {spoken("final_answer"), showCard}), showsCard(true)},
            exchange, oneAnswer},
        {"CardBesideACommentary", OpenAI,
            {asks, says("One moment."), done("completed", {spoken("commentary"), showCard}),
                answers("Four.")},
            "You: Two and two? | Quillfern: One moment. Four.", oneAnswer, 1},
        {"RefusedCallBesideTheAnswer", OpenAI,
            {asks, says("Press one."),
                done("completed", {spoken("final_answer"), showCard, hideNothing}),
                answers("Four.")},
            "You: Two and two? | Quillfern: Press one. Four.", oneAnswer, 1},
        {"WorkBesideTheAnswer", OpenAI,
            {asks, says("One moment."),
                done("completed", {spoken("final_answer"), call("think_in_detail", thinking)}),
                answers("Four.")},
            "You: Two and two? | Quillfern: One moment. Four.", oneAnswer, 1},
        {"CallsThatWereCutOff", OpenAI,
            {speaks, thinks, beginsToSpeak, item(half), item(whole),
                done("cancelled", {half, whole}), stopsSpeaking, question, answers("Four."),
                showsCard(false), received("function_call_output", 0)},
            exchange, "Thinking Listening " + oneAnswer},
        {"SearchOutlastsItsAnnouncement", OpenAI,
            {asks, says("One moment."), item(showCard), searches, wait(2s), asked(0), searchEnds,
                answers("Four.")},
            "You: Two and two? | Quillfern: One moment. Four.",
            "Thinking Speaking Searching " + oneAnswer, 1},
        {"TypedDuringASearch", OpenAI,
            {speaks, words("Look it up"), thinks, searches, wait(1s), types("Two and two?"),
                answers("Four."), searchEnds, answers("Found it.")},
            "You: Look it up | " + exchange + " | Quillfern: Found it.",
            "Thinking Searching " + twoAnswers, 2},
        {"SearchEndsWhileThePersonSpeaks", OpenAI,
            {speaks, words("Look it up"), thinks, searches, wait(4s), beginsToSpeak, searchEnds,
                asked(0), stopsSpeaking, question, answers("Four.")},
            "You: Look it up | " + exchange, "Thinking Searching Listening " + oneAnswer},
        {"LateWordsOfAQuestionDuringASearch", OpenAI,
            {speaks, words("Look it up"), thinks, says("One moment."), searches, wait(1s), speaks,
                thinks, says("It is"), question, says(" four."), ends},
            "You: Look it up | Quillfern: One moment. | You: Two and two? | Quillfern: It is four.",
            "Thinking Speaking Searching Listening " + oneAnswer},
        {"ResultBeforeTheEndOfItsCall", OpenAI,
            {asks, item(call("think_in_detail", thinking)), result,
                done("completed", {call("think_in_detail", thinking)}), answers("Four.")},
            exchange, oneAnswer, 1},
        {"WorkIsTakenBackAndAskedForAgain", Gemini,
            {speaks, question, toolCall("1", "think_in_detail", thinking), takenBack,
                toolCall("2", "think_in_detail", thinking), says("Four."), ends,
                [](Talk& talk) { EXPECT_EQ(talk.companion.workBegun, 1); }},
            exchange, "Thinking Listening " + oneAnswer},
        {"CardOfAnAnswerThatWasCutOffComesAgain", Gemini,
            {types("A story"), thinks, says("Once", 5s), beginsToSpeak,
                toolCall("1", "update_live_guide_overlay", card), takenBack, showsCard(false),
                stopsSpeaking, toolCall("2", "update_live_guide_overlay", card), showsCard(true),
                says("Four."), question, ends},
            "You: A story | Quillfern: Once | " + exchange, twoAnswers, 1},
        {"SoundFollowsTheLastCall", Gemini,
            {asks, says("It is"), toolCall("1", "update_live_guide_overlay", card), says(" four."),
                ends, showsCard(true)},
            "You: Two and two? | Quillfern: It is four.", oneAnswer},
        {"WorkGoesOnAfterTheTurn", Gemini,
            {asks, says("One moment."), generated, wait(300ms),
                content({{"turnComplete", true}, {"interactionStatus", "IN_PROGRESS"}}), wait(5s),
                says("Four."), ends},
            "You: Two and two? | Quillfern: One moment. | Quillfern: Four.",
            "Thinking Speaking " + oneAnswer},
        {"WorkBeginsInSilence", Gemini,
            {types("Two and two?"),
                content({{"turnComplete", true}, {"interactionStatus", "IN_PROGRESS"}}), notice(""),
                wait(5s), says("Four."), ends},
            exchange, oneAnswer, 1}};
}

std::vector<Order> beginningsAndEnds()
{
    const Step isLost = [](Talk& talk) {
        talk.peer.sockets.back()->close(QWebSocketProtocol::CloseCodeGoingAway);
        EXPECT_TRUE(waitUntil([&] {
            return talk.peer.openSockets == 0 && talk.session->state().lastErrorMessage();
        }));
    };
    const Step expires = [isLost](Talk& talk) {
        event("error", {{"error", {{"code", "session_expired"}, {"message", "60 minutes"}}}})(talk);
        isLost(talk);
        talk.wait(3s);
        talk.acceptConnection(2);
    };
    const Step isToEndInASecond = [](Talk& talk) {
        talk.send({{"goAway", {{"timeLeft", "16s"}}}});
    };
    const Step givesHandle = [](Talk& talk) {
        talk.send({{"sessionResumptionUpdate", {{"newHandle", "newest"}, {"resumable", true}}}});
    };
    const Step isReplaced = [](Talk& talk) {
        talk.wait(1s);
        talk.acceptConnection(2);
        EXPECT_EQ(talk.received("newest"), talk.hasTalkKey) << "where it can be resumed";
    };
    return {
        {"OpeningWaitsForWhoSpeaks", 0,
            {wait(3500ms), speaks, wait(600ms), question, answers("Four.")}, exchange, oneAnswer},
        {"OpeningComesAfterAMereNoise", Gemini | HandsFree,
            {wait(3s), speaks, wait(1s), asked(0), wait(3s), answers("Your goal?")},
            "Quillfern: Your goal?", oneAnswer, 1},
        {"OpeningCrossesAQuietVoice", Gemini | HandsFree,
            {wait(4s), thinks, says("Your goal?"), question, ends, answers("Four.")},
            "Quillfern: Your goal? | " + exchange, twoAnswers, 1},
        {"OpeningGetsAnEmptyTurn", Gemini, {wait(4s), turnComplete, notice("")}, "",
            "Thinking Listening", 1},
        {"WordsComeInAPause", HandsFree,
            {speaks, pauses, question, thinks, says("Four."), ends, wait(2s), resumes},
            "You: Two and two?", ""},
        {"PauseInTheMiddleOfASentence", OpenAI | HandsFree,
            {beginsToSpeak, pauses, received("input_audio_buffer.commit", 1),
                [](Talk& talk) { talk.isPersonSpeaking = false; },
                event("input_audio_buffer.committed", utterance(1)), words("Two and", 1), thinks,
                ends, resumes, types("two?"), answers("Four.")},
            "You: Two and | You: two? | Quillfern: Four.", oneAnswer, 2},
        {"PauseWhileAnOldAnswerIsHeldBack", HandsFree,
            {types("A story"), thinks, types("No"), pauses, ends, thinks, ends, resumes, speaks,
                question, answers("Four.")},
            "You: A story | You: No | " + exchange, "Thinking Listening " + oneAnswer, 2},
        {"EndBeforeTheWords", 0,
            {speaks, pressesEnd, wait(1s), asked(0), question, kept("You: Two and two?")},
            "You: Two and two?", "Thinking Idle", 1},
        {"EndWithinTheAnswerBeforeTheWords", 0,
            {speaks, thinks, says("Four."), pressesEnd, question, ends,
                kept("You: Two and two?\nQuillfern: Four.")},
            exchange, "Thinking Speaking Thinking Idle", 1},
        {"EndInTheMiddleOfASentence", Gemini | HandsFree,
            {beginsToSpeak, pressesEnd, received("audioStreamEnd", 1), question,
                kept("You: Two and two?")},
            "You: Two and two?", "Thinking Idle", 1},
        {"EndBeforeTheSpeechIsNoticed", OpenAI | HandsFree,
            {[](Talk& talk) { talk.isPersonSpeaking = true; }, wait(400ms), pressesEnd,
                event("input_audio_buffer.speech_started"),
                received("input_audio_buffer.commit", 1),
                event("input_audio_buffer.committed", utterance(1)), words("Hi", 1),
                kept("You: Hi")},
            "You: Hi", "Thinking Idle", 2},
        {"EndAfterAMereNoise", 0, {speaks, pressesEnd, kept("")}, "", "Thinking Idle"},
        {"TheHourIsOver", OpenAI,
            {types("Hello"), thinks, expires, speaks, thinks, says("Four."), question, ends},
            "You: Hello | " + exchange, "Thinking Connecting Listening " + oneAnswer, 1},
        {"SpeechBetweenTwoConnections", Gemini | HandsFree,
            {isLost, speaks, wait(3s), [](Talk& talk) { talk.acceptConnection(2); },
                types("And three?"), question, answers("Six.")},
            "You: Two and two? | You: And three? | Quillfern: Six.",
            "Connecting Listening " + oneAnswer, 1},
        {"TheKeyIsHeldFromOneConnectionToTheNext", TalkKey,
            {presses, isLost, wait(3s), [](Talk& talk) { talk.acceptConnection(2); }, result,
                wait(1s), asked(0), speaks, question, answers("Four."), received("It says 42", 1)},
            exchange, "Connecting Listening " + oneAnswer},
        {"TheEndIsAnnouncedBeforeAQuestion", Gemini,
            {isToEndInASecond, speaks, wait(2s), thinks, wait(2s), says("Four."), generated,
                wait(600ms), question, turnComplete, givesHandle, wait(1s), isReplaced, speaks,
                words("And three?"), answers("Six.")},
            exchange + " | You: And three? | Quillfern: Six.",
            oneAnswer + " Connecting Listening " + oneAnswer},
        {"TheEndIsAnnouncedBeforeTypedWords", Gemini,
            {isToEndInASecond, types("Two and two?"), thinks, wait(2s), says("Four."), ends,
                wait(500ms), givesHandle, wait(1s), isReplaced},
            exchange, oneAnswer + " Connecting Listening", 1}};
}

struct Play {
    Order order;
    QuillfernLiveProvider provider;
    GeminiLiveListeningMode mode;

    friend void PrintTo(const Play& play, std::ostream* out) { *out << play.order.name; }
};

std::vector<Play> plays()
{
    std::vector<Play> plays;
    for (const auto& orders : {spokenTurns(), requests(), tools(), beginningsAndEnds()})
        for (const Order& order : orders)
            for (const Where provider : {OpenAI, Gemini})
                for (const Where mode : {HandsFree, TalkKey})
                    if ((order.where & ~(provider | mode)) == 0)
                        plays.push_back({order,
                            provider == OpenAI ? QuillfernLiveProvider::OpenAIRealtime
                                               : QuillfernLiveProvider::Gemini,
                            mode == TalkKey ? GeminiLiveListeningMode::PushToTalk
                                            : GeminiLiveListeningMode::HandsFree});
    return plays;
}

class OrdersTest : public testing::TestWithParam<Play> { };

TEST_P(OrdersTest, Holds)
{
    const auto& [order, provider, mode] = GetParam();
    Talk talk(provider, mode);
    talk.wait(200ms);
    all(order.steps)(talk);
    talk.wait(3s); // nothing may follow
    EXPECT_EQ(talk.transcript(), order.transcript);
    EXPECT_EQ(talk.phases.mid(1).join(' ').toStdString(), order.phases);
    EXPECT_EQ(talk.answersAskedFor(), order.answersAskedFor);
}

INSTANTIATE_TEST_SUITE_P(, OrdersTest, testing::ValuesIn(plays()), [](const auto& info) {
    const Play& play = info.param;
    return (play.order.name + ('_' + nameOf(play.provider) + '_' + nameOf(play.mode)))
        .toStdString();
});

}
