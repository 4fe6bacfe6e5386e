/*
 * Builds the usage part of the menu from the limits store and keeps that store fresh. Refreshing
 * and showing are apart: a refresh loads the settings, the providers and their limits, and the
 * change in the store then tells the caller, who reads the groups anew. The display mode is the
 * only state held here. It comes from the loaded settings or from the event about synced ones.
 */
import type { SettingsRecord } from '../../contract/settings'
import { useI18nStore } from '../../i18n/i18n-store'
import { translateNow } from '../../i18n/translate-now'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import type { SettingsSyncedNotice } from '../../runtime/settings/setting-bindings'
import { loadSettings } from '../../runtime/settings/settings-record'
import { describeFailure } from '../../usage/limits/describe-failure'
import { describeLimitName, describeLimitValue } from '../../usage/limits/limit-texts'
import { isModelWatched, isWatched, listLimitProviders, refreshLimits, useLimitsStore } from '../../usage/limits/limits-store'
import type { TrayModel } from './tray-model'

type TrayUsage = TrayModel['usage']

/** The providers that the work status shows, too, as far as somebody has read their limits. */
export function buildTrayUsage(mode: TrayUsage['mode']): TrayUsage {
  const state = useLimitsStore.getState()
  const { locale } = useI18nStore.getState()
  // Before the providers have been listed there are none to show.
  const shown = state.providers?.filter(({ id, source }) => source !== null && isWatched(state, id)) ?? []
  return {
    mode,
    groups: shown.flatMap((provider) => {
      const { limits, failure } = state.entries[provider.id] ?? {}
      // Neither figures nor a failure: nobody has asked yet, so the provider is left out rather
      // than shown empty.
      if (!limits && !failure) return []
      // Limits without a model hold for the provider as a whole and are kept. Those of a model
      // need that model to be watched.
      const watched = limits?.limits.filter(({ model }) => model === null || isModelWatched(state, provider.id, model)) ?? []
      const rows = watched.map((limit) => ({
        label: describeLimitName(limit, translateNow, locale),
        value: describeLimitValue(limit, mode === 'remaining', translateNow, locale),
      }))
      const nothing = rows.length === 0 ? translateNow('settings.usage.limit.none', { provider: provider.name }) : null
      // A failure goes before the note about missing limits. Rows read earlier stay beside it, so
      // the user sees that they may be old.
      return [{ provider: provider.name, rows, status: failure ? describeFailure(failure, provider, translateNow) : nothing }]
    }),
  }
}

/** The menu is read while no window is seen, but nobody looks at it all the time. */
const refreshTime = 600_000

/** Keeps the figures current. Answers how to read them, and how to stop. */
export function followTrayUsage(onChange: () => void): { read: () => TrayUsage; stop: () => void } {
  let mode: TrayUsage['mode'] = 'usage'
  const takeMode = ({ usageDisplayMode }: SettingsRecord) => {
    // Settings without a mode keep the present one, and the same mode again doesn't trouble the
    // caller.
    if (!usageDisplayMode || usageDisplayMode === mode) return
    mode = usageDisplayMode
    onChange()
  }
  const refresh = async () => {
    // If the settings can't be loaded, the mode stays and the limits are refreshed all the same.
    takeMode((await loadSettings().catch(() => null)) ?? {})
    await listLimitProviders()
    // Read only after the list has been awaited, or a first run would find no providers. The
    // filter matches the one in buildTrayUsage, so limits that the menu wouldn't show aren't asked
    // for.
    const { providers, watched } = useLimitsStore.getState()
    const asked = providers?.filter(({ id, source }) => source !== null && isWatched({ watched }, id)) ?? []
    await refreshLimits(
      asked.map(({ id }) => id),
      false,
    )
  }
  const follow = (event: Event) => takeMode((event as CustomEvent<SettingsSyncedNotice>).detail.settings)
  const timer = setInterval(() => void refresh(), refreshTime)
  // The texts depend on the language, so a change of it counts like new figures. Another server
  // has other limits, which can't wait for the interval.
  const stops = [useLimitsStore.subscribe(onChange), useI18nStore.subscribe(onChange), onRuntimeEndpointChanged(() => void refresh())]
  window.addEventListener('morvalen:settings-synced', follow)
  void refresh()
  return {
    // Built at each call, with the mode of that moment.
    read: () => buildTrayUsage(mode),
    stop() {
      clearInterval(timer)
      for (const stop of stops) stop()
      window.removeEventListener('morvalen:settings-synced', follow)
    },
  }
}
