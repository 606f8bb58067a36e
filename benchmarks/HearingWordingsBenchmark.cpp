// How much of what people say who don't know its rules the local service serves, typed and in
// voices of flite, and whether it keeps still at denials. The error output, which ./bench hides,
// tells what went wrong. Arguments name other files of wordings.

#include "Measuring.h"
#include "service/live/SpeechRecognizer.h"
#include "support/RunTask.h"
#include "support/SpokenWords.h"
#include "support/Wordings.h"

#include <cstdio>

namespace {

class Tally {
public:
    void add(const SaidWording& wording, const QString& heard)
    {
        const QString deed = deedAfter(heard);
        Count& count = m_counts[!wording.wantsNothing() ? "requests served"
                : wording.deed == "denial"              ? "denials that did nothing"
                                                        : "chatter that did nothing"];
        ++count.all;
        if (wording.isMetBy(deed))
            ++count.met;
        else
            std::fprintf(stderr, "%s: %s -> %s: %s\n", qPrintable(wording.deed),
                qPrintable(wording.text), qPrintable(heard), qPrintable(deed));
    }

    void tell(const QString& how) const
    {
        for (const auto& [what, count] : m_counts)
            std::printf("%s, %s: %d of %d, %.0f %%\n", qPrintable(how), qPrintable(what), count.met,
                count.all, 100. * count.met / count.all);
        std::fflush(stdout); // the next takes a while
    }

private:
    struct Count {
        int met = 0;
        int all = 0;
    };
    std::map<QString, Count> m_counts;
};

void measure(const QString& name)
{
    const auto wordings = wordingsIn(name);
    Tally typed;
    for (const SaidWording& wording : wordings) typed.add(wording, wording.text);
    typed.tell(name + ", typed");

    Tally spoken;
    for (const char* voice : {"awb", "rms", "slt"}) {
        SpeechRecognizer recognizer(LiveModel::phrases());
        for (const SaidWording& wording : wordings) {
            const auto utterance = recognizer.begin(16000);
            utterance.hear(spokenWords(wording.text, 16000, voice));
            spoken.add(
                wording, runTask([&](std::stop_token stop) { return utterance.words(stop); }));
        }
    }
    spoken.tell(name + ", spoken");
}

}

void measure(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    const QStringList names = QCoreApplication::arguments().mid(1);
    for (const QString& name : names.isEmpty() ? QStringList{"aside"} : names) measure(name);
}
