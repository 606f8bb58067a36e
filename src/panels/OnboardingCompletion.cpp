#include "OnboardingCompletion.h"

#include "PanelPlacement.h"
#include "bar/windows/AdaptiveBarDisplays.h"
#include "base/Localized.h"
#include "base/Text.h"

#include <QGuiApplication>
#include <QScreen>

using namespace std::chrono_literals;
using Handoff = OnboardingCompletionHandoff;

OnboardingCompletion::OnboardingCompletion(const PanelServices& services, Panel& panel,
    Published<OnboardingStep>& step, FirstProjectStart& firstProject)
    : m_services(services)
    , m_panel(panel)
    , m_step(step)
    , m_firstProject(firstProject)
    , m_liveHandoff(services.companion, services.clock)
    , m_compositorChanges(
          services.engine.compositor().isRunning.observeChanges([this](bool isRunning) {
              if (!isRunning) m_spotlight = nullptr; // it would be a black wall
          }))
{
}

void OnboardingCompletion::finishOnboarding(Handoff handoff)
{
    if (isRunning()) return;
    if (const auto step =
            stepOfMissingPermission(m_services.companion.permissions().permissionStatus())) {
        m_firstProject.cancel();
        return m_step.set(*step);
    }
    m_job.start([this, handoff](std::stop_token stop) -> Task<> {
        try {
            co_await run(handoff, stop);
        } catch (const LiveHandoffFailure& failure) {
            giveUp(failure);
        }
    });
}

Task<> OnboardingCompletion::run(Handoff handoff, std::stop_token stop)
{
    CompanionManager& companion = m_services.companion;
    const QString& hasShownBefore = UserDefaultsKeyCatalog::hasShownOnboardingAdaptivePanelReveal;
    const bool showsBar =
        handoff != Handoff::BrowseTemplates && !m_services.settings.flag(hasShownBefore);

    if (showsBar) co_await revealBar(stop);
    if (handoff == Handoff::QuickSession || handoff == Handoff::FirstProject)
        co_await m_liveHandoff.run(handoff, stop);
    companion.guidedProjects().completeOnboarding();
    m_firstProject.finish();
    if (showsBar) {
        co_await m_services.clock.sleep(220ms, stop);
        companion.bar().change(expand);
        m_services.settings.set(hasShownBefore, true);
        co_await fadeSpotlight(stop);
    }

    m_hasShownBar = false;
    m_spotlight = nullptr;
    onFinished();
    if (handoff == Handoff::BrowseTemplates) companion.openProjectsWebPage();
    if (handoff == Handoff::None) onCompleted();
}

// The panel gives way to the bar on the same screen.
Task<> OnboardingCompletion::revealBar(std::stop_token stop)
{
    const bool isComposed = m_services.engine.compositor().isRunning();
    const QRect panel = m_panel.geometry();
    if (isComposed) {
        const QScreen* screen = QGuiApplication::screenAt(panel.center());
        if (!screen) screen = QGuiApplication::primaryScreen();
        m_spotlight = std::make_unique<OnboardingSpotlight>(screen->geometry());
    } else {
        m_panel.hide();
    }
    m_hasShownBar = true;
    m_services.companion.bar().change(showMinimizedBar);
    m_services.companion.liveMode().showAdaptiveBar(screenBelow(panel, connectedBarScreens()));
    if (!isComposed) co_return;

    m_services.companion.barWindows().setOpacity(0);
    const auto show = [this](double progress) {
        if (m_spotlight) m_spotlight->setWindowOpacity(progress);
        if (m_panel.window()) m_panel.window()->setOpacity(1 - progress);
    };
    co_await m_services.clock.animate(280ms, show, stop);
    m_panel.hide(); // invisible, it would still take clicks
    co_await m_services.companion.barWindows().fade(1, 280ms, stop);
}

Task<> OnboardingCompletion::fadeSpotlight(std::stop_token stop)
{
    if (!m_spotlight) co_return;
    const auto show = [this](double progress) {
        if (m_spotlight) m_spotlight->setWindowOpacity(1 - progress);
    };
    co_await m_services.clock.animate(380ms, show, stop);
}

void OnboardingCompletion::giveUp(const LiveHandoffFailure& failure)
{
    if (failure.session == LiveHandoffFailure::Session::Stop) m_services.companion.stopSession();
    takeBack();
    m_step.set(OnboardingStep::FirstSession);
    m_firstProject.finish(QString::fromUtf8(failure.what())); // the page says it
    m_panel.show(m_panel.geometry());
}

void OnboardingCompletion::cancel()
{
    if (!isRunning()) return;
    m_job.cancel();
    m_services.companion.stopSession();
    takeBack();
}

void OnboardingCompletion::takeBack()
{
    m_spotlight = nullptr;
    if (m_panel.window()) m_panel.window()->setOpacity(1);
    if (!std::exchange(m_hasShownBar, false)) return;
    // In a later turn: the bar shows itself once more when it hears that the session has ended.
    m_barHiding.start([this](std::stop_token) -> Task<> {
        // Another session that runs meanwhile needs its bar.
        if (m_services.companion.session().state().isActive())
            m_services.companion.barWindows().setOpacity(1);
        else
            m_services.companion.guidedProjects().hideAdaptiveBarForOnboarding();
        co_return;
    });
}
