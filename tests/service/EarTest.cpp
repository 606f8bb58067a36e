#include "service/live/Ear.h"
#include "service/live/LiveModel.h"
#include "support/RoomSounds.h"
#include "support/RunTask.h"
#include "support/SpokenWords.h"

#include <gtest/gtest.h>

namespace {

constexpr int rate = 16000;

Samples words(float decibels, const QString& voice = "slt")
{
    return atLoudness(samplesOf(spokenWords("Make a plan for a website", rate, voice)), decibels);
}

Samples chime(float decibels)
{
    QFile file(":/sounds/session-connected.wav");
    if (!file.open(QFile::ReadOnly)) throw std::runtime_error("There is no chime");
    return atLoudness(samplesOf(soundOfWav(file.readAll(), rate)), decibels);
}

}

TEST(SpeechDetector, FindsVoicesAgainstTheRoomsNoise)
{
    Samples hum(5 * rate);
    for (size_t i = 0; i < hum.size(); ++i) hum[i] = 0.004f * std::sin(float(i) * 628 / rate);
    const struct {
        const char* name;
        std::vector<Samples> sounds;
        int utterances;
    } cases[] = {
        {"usual", {inRoom(words(-20), rate, -66, 1)}, 1},
        {"quiet", {inRoom(words(-42), rate, -66, 2), inRoom(words(-42, "rms"), rate, -66, 3)}, 2},
        {"from the first sample", {words(-30), roomNoise(rate, -66, 4)}, 1},
        {"at a fan", {roomNoise(4 * rate, -33, 5), inRoom(words(-18), rate, -33, 6)}, 1},
        {"others far behind the user",
            {inRoom(words(-20), rate, -66, 7), inRoom(words(-46, "rms"), rate, -66, 8)}, 1},
        {"a fan is switched on", {roomNoise(rate, -66, 9), roomNoise(5 * rate, -40, 10)}, 0},
        {"hum", {hum}, 0},
        {"typing", {inRoom(typing(rate, 10, -36, 11), rate, -66, 12)}, 0},
        {"the chime", {inRoom(chime(-18), rate, -66, 13), inRoom(chime(-40), rate, -66, 14)}, 0},
    };
    for (const auto& [name, sounds, utterances] : cases) {
        SpeechDetector detector(rate);
        int starts = 0;
        int ends = 0;
        detector.onStart = [&] { ++starts; };
        detector.onEnd = [&] { ++ends; };
        for (const Samples& sound : sounds) detector.hear(pcm16Of(sound));
        EXPECT_EQ(starts, utterances) << name;
        EXPECT_EQ(ends, utterances) << name;
    }
}

TEST(Ear, UnderstandsQuietAndLoudVoicesInTurn)
{
    SpeechRecognizer recognizer(LiveModel::phrases());
    for (const float decibels : {-46.0f, -16.0f, -42.0f}) {
        Ear ear(recognizer, rate);
        ear.detectsSpeech = false; // as with the talk key: it begins with the room alone
        ear.begin();
        ear.hear(pcm16Of(inRoom(words(decibels, "rms"), rate, -72, 1)));
        const auto utterance = ear.end();
        EXPECT_EQ(
            runTask([&](std::stop_token stop) { return utterance.words(stop); }).toStdString(),
            "Make a plan for a website")
            << decibels;
    }
}

TEST(Ear, HearsWhileTheTemporaryFolderIsFull)
{
    const QTemporaryDir runtimeFolder;
    const QByteArray sound = pcm16Of(inRoom(words(-30), rate, -72, 1));
    qputenv("XDG_RUNTIME_DIR", runtimeFolder.path().toUtf8());
    qputenv("TMPDIR", "/proc"); // nothing can be written there
    SpeechRecognizer recognizer(LiveModel::phrases());
    const auto utterance = recognizer.begin(rate);
    utterance.hear(sound);
    const QString heard = runTask([&](std::stop_token stop) { return utterance.words(stop); });
    qunsetenv("TMPDIR");
    qunsetenv("XDG_RUNTIME_DIR");
    EXPECT_FALSE(heard.isEmpty());
}
