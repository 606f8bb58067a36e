#pragma once

#include "UserDefaultsKeyCatalog.h"
#include "base/Settings.h"
#include "platform/ShortSound.h"

// The sounds that mark the start and the end of a live session, unless they are switched off.
class GeminiLiveSessionSounds {
public:
    explicit GeminiLiveSessionSounds(const Settings& settings,
        std::unique_ptr<ShortSound> connectedSound = ShortSound::fromFile(
            ":/sounds/session-connected.wav", 0.42),
        std::unique_ptr<ShortSound> endedSound = ShortSound::fromFile(
            ":/sounds/session-ended.wav", 0.35))
        : m_settings(settings)
        , m_connectedSound(std::move(connectedSound))
        , m_endedSound(std::move(endedSound))
    {
    }

    bool isEnabled() const
    {
        return m_settings.flag(UserDefaultsKeyCatalog::geminiLiveSessionSoundsEnabled, true);
    }
    void playConnectedSound() const { play(*m_connectedSound); }
    void playEndedSound() const { play(*m_endedSound); }

private:
    void play(ShortSound& sound) const
    {
        if (isEnabled()) sound.play();
    }

    const Settings& m_settings;
    const std::unique_ptr<ShortSound> m_connectedSound;
    const std::unique_ptr<ShortSound> m_endedSound;
};
