/*
 * Shows a settings card with connection fields for each active extension that works with a
 * service. Everything is read from the guests store, so cards come and go with it. accountCardOf
 * gives each card the settingsItem by which it is known.
 */
import { isGuestActive } from '../../contract/extensions'
import { SettingsCard } from '../../kit/settings/settings-card'
import { ExtensionIcon } from '../places/extension-icon'
import { useGuestsStore } from '../state/guests-store'
import { ConnectionFields } from './connection-fields'
import { accountCardOf } from './open-account'

/** Where the user signs in for extensions: at the services that these work with. */
export function ExtensionAccounts() {
  const guests = useGuestsStore((state) => state.guests)
  // A guest without an integration gives a value that React renders as nothing.
  return guests.filter(isGuestActive).map(
    (guest) =>
      guest.integration && (
        <SettingsCard
          key={guest.storageId}
          settingsItem={accountCardOf(guest.id)}
          title={
            <span className="flex items-center gap-2">
              <ExtensionIcon guest={guest} />
              <bdi>{guest.integration.name}</bdi>
            </span>
          }
          description={guest.integration.description}
        >
          <ConnectionFields guestId={guest.id} integration={guest.integration} />
        </SettingsCard>
      ),
  )
}
