#pragma once

#include "QuillfernLiveClient.h"

// The model of a provider that the program knows, and the next one once that was switched off. One
// for all connections of this run. A model that the user has named stays as it is.
class BuiltInModel {
public:
    explicit BuiltInModel(QuillfernLiveProvider provider) : m_traits(traitsOf(provider)) { }

    // Whether the setup gets another model.
    bool adapt(QuillfernLiveClientSetup& setup) const
    {
        if (!m_isGone || setup.modelName != m_traits.modelName) return false;
        setup.modelName = m_traits.nextModelName;
        return true;
    }
    // The provider doesn't know the model of this setup. Tells whether there is another.
    bool noteMissing(const QuillfernLiveClientSetup& setup)
    {
        const bool isBuiltIn = setup.modelName == m_traits.modelName;
        if (isBuiltIn && !m_isGone)
            qInfo("⚠️ The model %s is gone. %s takes its place.", m_traits.modelName,
                m_traits.nextModelName);
        m_isGone |= isBuiltIn;
        return isBuiltIn;
    }

private:
    const LiveProviderTraits& m_traits;
    bool m_isGone = false;
};
