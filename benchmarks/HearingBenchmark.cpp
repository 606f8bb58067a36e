// How well the local service understands speech, in voices of flite. The error output, which
// ./bench hides, tells what was heard.

#include "Measuring.h"
#include "base/Clock.h"
#include "service/answers/Topics.h"
#include "service/live/Ear.h"
#include "service/live/LiveModel.h"
#include "support/RoomSounds.h"
#include "support/RunTask.h"
#include "support/SpokenWords.h"

#include <cstdio>
#include <random>

using namespace std::chrono_literals;

namespace {

const QStringList commands{"hello", "what can you do", "help", "make a plan for a website",
    "make a plan for a blog", "i need a plan for my holiday", "make a plan to learn spanish",
    "help me plan a birthday party", "split the plan into smaller steps", "change the plan",
    "hide the plan", "show me the steps for a video", "what are the steps for a presentation",
    "make me a checklist for the trip", "done", "i'm done", "that's done", "what's next",
    "what should i do next", "show me a guide for a website", "hide the guide",
    "how can i build an app", "what's on my screen", "what does this error say",
    "look at my screen", "what do you see", "compare two databases", "research coffee machines",
    "show me some chips", "hide the chips", "start a challenge to learn piano",
    "i have done a step of the challenge", "search the web for a garden shop", "thank you"};

// Not in these words among the phrases
const QStringList freeWordings{"could you maybe draw up a plan for our new online shop",
    "i would love to have a plan for writing a novel", "please plan my summer trip to norway",
    "let's make a plan for the school play", "can we break the kitchen renovation down",
    "give me the plan for a small podcast", "i think i am finished with this one",
    "okay that part is completed now", "alright this is done", "so what comes next for me",
    "tell me the next thing to do", "what is the next step here",
    "can you tell me what is on the screen right now", "there is an error on my screen",
    "can you explain this error to me", "please have a look at the screen",
    "what does that error message mean", "which steps do i need for a good presentation",
    "write a checklist for moving to another flat", "how do i start my own newsletter",
    "i want to start a challenge to get up early", "please take the plan away and hide the steps",
    "can you close that card for me", "search for the latest football results",
    "look up the opening hours of the museum", "please compare a laptop with a tablet for me",
    "hey there who are you", "thanks a lot for your help",
    "i'd like to build a small website for my bakery", "where do i even start",
    "can you give me the very first step", "i don't understand this step can you explain it",
    "that's too complicated can you make it simpler", "how much is left to do",
    "can you read this message for me", "that was helpful let's stop for today"};

const QStringList chatter{"did you feed the cat this morning", "the weather is really nice outside",
    "we are having pasta for dinner tonight", "my sister called me yesterday evening",
    "he said the train was late again", "put the milk back in the fridge please",
    "i never liked that movie very much", "where did you leave the car keys",
    "they moved to a smaller house last year", "it costs about twenty dollars",
    "the kids are playing in the garden", "could you open the window a little",
    "she works at the hospital on weekends", "that restaurant was far too loud",
    "i have to pick up the children at four", "the dog wants to go out",
    "we should visit your parents soon", "there was a lot of traffic on the bridge",
    "this coffee tastes a bit strange", "he bought a red bicycle for his son",
    "turn the music down a little", "my back hurts since monday",
    "the neighbors are having a party", "it will probably rain tomorrow",
    "the football game ended two to one", "she was born in a small village",
    "do we have any bread left", "i forgot my umbrella on the bus",
    "the soup needs a bit more salt", "he always talks about money",
    "the concert starts at half past seven", "please take off your shoes",
    "i slept very badly last night", "the old man walked slowly to the river",
    "you look tired are you all right", "the president gave an interview on television"};

const QStringList subjects{"a website", "a wedding", "my garden", "a bakery", "a science fair",
    "a robot", "a tree house", "a cooking class", "my master thesis", "a family reunion",
    "a vegetable garden", "a christmas market", "a chess club", "a short film", "a mobile game",
    "a road trip", "a new kitchen", "a charity run", "a bird house", "a photo exhibition",
    "a language school", "a piano concert", "a coffee shop", "an electric guitar",
    "a mountain hike"};

const QStringList voices{"awb", "rms", "slt"};

struct Case {
    QString said;
    QString heard;
};

// In parts of the voice's amplitude
void addNoise(QByteArray& sound, double part)
{
    std::mt19937 random(1);
    auto* samples = reinterpret_cast<qint16*>(sound.data());
    const auto count = std::size_t(sound.size()) / 2;
    double power = 0;
    for (std::size_t index = 0; index < count; ++index) power += samples[index] * samples[index];
    const double amplitude = part * std::sqrt(3 * power / double(count));
    for (std::size_t index = 0; index < count; ++index) {
        const double noise = (double(random()) / double(std::mt19937::max()) * 2 - 1) * amplitude;
        samples[index] = qint16(std::clamp(samples[index] + noise, -32768., 32767.));
    }
}

// What the model does for a text, in words.
QString deedFor(const QString& text)
{
    LiveModel model;
    model.prepare({},
        {"update_live_todo_plan", "update_live_guide_overlay", "init_challenge",
            "set_adaptive_bar_quick_actions", "update_challenge_progress", "draft_or_update_plan",
            "analyze_screen_in_detail", "web_search", "think_in_detail"});
    const LiveTurn turn = model.answerSpeech(text);
    QString deed = turn.speech;
    for (const LiveToolCall& call : turn.calls) deed += " " + call.name;
    return deed;
}

// Each voice says all of them, to a recognizer of its own.
std::vector<std::vector<Case>> listen(const QStringList& texts, double noise = 0)
{
    std::vector<std::vector<Case>> cases(std::size_t(voices.size()));
    runTask([&](std::stop_token stop) -> Task<> {
        static std::deque<SpeechRecognizer> recognizers;
        std::vector<Task<QString>> heard;
        for (qsizetype voice = 0; voice < voices.size(); ++voice) {
            if (recognizers.size() <= std::size_t(voice))
                recognizers.emplace_back(LiveModel::phrases());
            for (const QString& text : texts) {
                QByteArray sound = spokenWords(text, 16000, voices[voice]);
                addNoise(sound, noise);
                const auto utterance = recognizers[std::size_t(voice)].begin(16000);
                utterance.hear(sound);
                heard.push_back(utterance.words(stop));
            }
        }
        auto next = heard.begin();
        for (std::vector<Case>& ofVoice : cases)
            for (const QString& text : texts) ofVoice.push_back({text, co_await *next++});
    });
    return cases;
}

// The same at a quiet microphone in a quiet room. The service has to notice that somebody speaks.
std::vector<std::vector<Case>> listenQuietly(const QStringList& texts, float decibels)
{
    constexpr float noise = -72; // decibels
    std::vector<std::vector<Case>> cases;
    unsigned seed = 0;
    for (const QString& voice : voices) {
        SpeechRecognizer recognizer(LiveModel::phrases());
        Ear ear(recognizer, 16000);
        std::optional<SpeechRecognizer::Utterance> last;
        ear.onStart = [&] { ear.begin(); };
        ear.onEnd = [&] { last = ear.end(); };
        cases.emplace_back();
        for (const QString& text : texts) {
            last.reset();
            const Samples words = atLoudness(samplesOf(spokenWords(text, 16000, voice)), decibels);
            ear.hear(pcm16Of(inRoom(words, 16000, noise, ++seed)));
            const auto wordsOfLast = [&](std::stop_token stop) { return last->words(stop); };
            cases.back().push_back({text, last ? runTask(wordsOfLast) : QString()});
        }
    }
    return cases;
}

void tellPercentage(const char* what, const std::vector<std::vector<Case>>& cases,
    const std::function<bool(const Case&)>& isCounted)
{
    int count = 0;
    int all = 0;
    for (const auto& ofVoice : cases)
        for (const Case& each : ofVoice) {
            ++all;
            const bool counts = isCounted(each);
            count += counts;
            std::fprintf(stderr, "%s, %s: %s -> %s\n", what, counts ? "yes" : "no",
                qPrintable(each.said), qPrintable(each.heard));
        }
    std::printf("%s: %.0f %%\n", what, 100. * count / all);
    std::fflush(stdout); // the next takes a while
}

bool isUnderstood(const Case& each) { return deedFor(each.heard) == deedFor(each.said); }

bool isTakenForCommand(const Case& each)
{
    return deedFor(each.heard) != deedFor({}) && deedFor(each.heard) != deedFor("xyz");
}

// From the end of the speech, which comes as fast as somebody speaks.
void measureDelay()
{
    SpeechRecognizer recognizer(LiveModel::phrases());
    std::vector<double> delays;
    runTask([&](std::stop_token stop) -> Task<> {
        SystemClock clock;
        const auto first = recognizer.begin(16000); // loads the models
        first.hear(QByteArray(3200, 0));
        co_await first.words(stop);
        for (const QString& text : commands.mid(3, 7)) {
            const QByteArray sound = spokenWords(text, 16000, "slt") + QByteArray(22400, 0);
            const auto utterance = recognizer.begin(16000);
            for (qsizetype start = 0; start < sound.size(); start += 640) {
                utterance.hear(sound.mid(start, 640));
                co_await clock.sleep(20ms, stop);
            }
            const auto end = std::chrono::steady_clock::now();
            co_await utterance.words(stop);
            delays.push_back(inMilliseconds(std::chrono::steady_clock::now() - end));
        }
    });
    std::printf("delay of the answer: %.0f ms\n", medianOf(delays));
}

}

void measure(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    tellPercentage("commands understood", listen(commands), isUnderstood);
    tellPercentage(
        "commands understood, with a little noise", listen(commands, 0.03), isUnderstood);
    tellPercentage("commands understood, with more noise", listen(commands, 0.1), isUnderstood);
    tellPercentage("free wordings understood", listen(freeWordings), isUnderstood);
    tellPercentage("chatter taken for a command", listen(chatter), isTakenForCommand);
    tellPercentage("commands understood at -30 dBFS", listenQuietly(commands, -30), isUnderstood);
    tellPercentage("commands understood at -42 dBFS", listenQuietly(commands, -42), isUnderstood);
    tellPercentage(
        "chatter taken for a command at -42 dBFS", listenQuietly(chatter, -42), isTakenForCommand);
    QStringList plans;
    for (const QString& subject : subjects) plans += "make a plan for " + subject;
    const auto planned = listen(plans);
    tellPercentage("plans for anything understood", planned, isUnderstood);
    tellPercentage("with their exact subject", planned, [](const Case& each) {
        return titleOf(each.heard).compare(titleOf(each.said), Qt::CaseInsensitive) == 0;
    });
    measureDelay();
}
