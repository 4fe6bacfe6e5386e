import { useEffect } from 'react'
import { type Guest, isGuestActive } from '../../contract/extensions'
import { enterPaletteCommands } from '../../shell/palette-commands'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { reloadGuests, useGuestsStore } from '../state/guests-store'
import { enterCommands, enterContributions } from './contributions'

/** Keeps the list of extensions as the server has it, and enters what they add to the window. */
export function ExtensionFollower() {
  useEffect(() => {
    const entered = new Map<string, { key: string; leave: () => void }>()
    let leaveCommands: (() => void) | undefined
    const enter = (guests: readonly Guest[]) => {
      const active = new Map(guests.filter(isGuestActive).map((guest) => [guest.id, guest]))
      for (const [id, { key, leave }] of entered) {
        const guest = active.get(id)
        if (guest && keyOf(guest) === key) continue
        entered.delete(id)
        // What a new version replaces stays until that is ready: an open page would end in between.
        if (guest) entered.set(id, { key: keyOf(guest), leave: enterContributions(guest, leave) })
        else leave()
      }
      for (const [id, guest] of active) if (!entered.has(id)) entered.set(id, { key: keyOf(guest), leave: enterContributions(guest) })
      leaveCommands = enterCommands([...active.values()], leaveCommands)
      enterPages([...active.values()])
    }
    enter(useGuestsStore.getState().guests)
    void reloadGuests()
    const stops = [
      useGuestsStore.subscribe(({ guests }, before) => guests !== before.guests && enter(guests)),
      subscribeAppEvents(({ type }) => type === 'extensions-changed' && void reloadGuests()),
      followStream(({ type }) => type === 'connected' && void reloadGuests()),
    ]
    return () => {
      stops.forEach((stop) => stop())
      for (const { leave } of entered.values()) leave()
      leaveCommands?.()
    }
  }, [])
  return null
}

/** Enters the pages that extensions show in the place of the chat. One that is gone closes. */
function enterPages(guests: readonly Guest[]): void {
  const withPage = guests.filter(({ pageEntry }) => pageEntry)
  const { openGuestPageId, setOpenGuestPage } = useUIStore.getState()
  enterPaletteCommands(
    'extensions',
    withPage.map(({ id, name }) => ({
      id: `open-extension-${id}`,
      title: (t) => t('contextPanel.plugin.openPage', { name }),
      icon: 'puzzle',
      run: () => setOpenGuestPage(id),
    })),
  )
  if (openGuestPageId && useGuestsStore.getState().status === 'ready' && !withPage.some(({ id }) => id === openGuestPageId))
    setOpenGuestPage(null)
}

function keyOf({ filesKey, askKey }: Guest): string {
  return `${filesKey} ${askKey}`
}
