#include "platform/ShortSound.h"

#include <QSoundEffect>

namespace {

class FileSound : public ShortSound {
public:
    FileSound(const QUrl& file, double volume) : m_file(file), m_volume(volume) { }

    void play() override
    {
        if (!m_effect) {
            m_effect = std::make_unique<QSoundEffect>();
            m_effect->setVolume(float(m_volume));
            m_effect->setSource(m_file);
        }
        m_effect->stop();
        m_effect->play();
    }

private:
    const QUrl m_file;
    const double m_volume;
    std::unique_ptr<QSoundEffect> m_effect; // made late: it connects to the sound server
};

}

std::unique_ptr<ShortSound> ShortSound::fromFile(const QUrl& file, double volume)
{
    return std::make_unique<FileSound>(file, volume);
}
