/*
 * Lets the user pick the browser for agents from the built-in one and the active guests that bring
 * their own. The guests are fetched once on mounting, joined with the built-in entry and matched
 * with the stored id. Until the answer comes, or if the call fails, the built-in browser is the
 * sole option and the select is disabled.
 */
import { useEffect, useState } from 'react'
import { type Guest, guestList, isGuestActive } from '../../../contract/extensions'
import { useI18n } from '../../../i18n/i18n-provider'
import { useSetting } from '../../../kit/preferences/setting-values'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { callServer } from '../../../runtime/call-server'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'

const builtin = 'builtin'

/** In which browser agents open pages. Without an extension that brings one along there is only the application's own. */
export function BrowserProviderRow() {
  const { t } = useI18n()
  const [isOn] = useSetting('agentWebToolEnabled')
  const [chosen, choose] = useSetting('browserProvider')
  const [guests, setGuests] = useState<readonly Guest[]>([])
  // The void keeps the promise out of the effect's return value, where React expects a cleanup
  // function or nothing. The empty handler leaves guests at [].
  useEffect(
    () =>
      void callServer('/api/guests', guestList).then(
        (list) => setGuests(list.guests),
        () => {},
      ),
    [],
  )
  const providers = guests.filter((guest) => guest.providesBrowser && isGuestActive(guest))
  const options = [{ id: builtin, name: t('settings.agentTools.browserProvider.builtin') }, ...providers]
  // A stored id that is not on offer, say of a guest since switched off, shows the built-in entry
  // but stays stored. The built-in one stands first, so options[0] exists.
  const current = options.find(({ id }) => id === chosen) ?? options[0]!
  const label = t('settings.agentTools.browserProvider.label')
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.agentTools.browserProvider.description')}
      settingsItem="sessions.browser-provider"
      settings={['browserProvider']}
      isMuted={!isOn}
    >
      <Select
        value={current.id}
        disabled={!isOn || providers.length === 0}
        onValueChange={(next) => typeof next === 'string' && choose(next)}
      >
        <SelectTrigger aria-label={label}>
          <SelectValue>{current.name}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          {options.map(({ id, name }) => (
            <SelectItem key={id} value={id}>
              {name}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingsCardRow>
  )
}
