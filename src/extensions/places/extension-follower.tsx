import { useEffect } from 'react'
import { type Guest, isGuestActive } from '../../contract/extensions'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { reloadGuests, useGuestsStore } from '../state/guests-store'
import { enterContributions } from './contributions'

/** Keeps the list of extensions as the server has it, and enters what they add to the window. */
export function ExtensionFollower() {
  useEffect(() => {
    const entered = new Map<string, { key: string; leave: () => void }>()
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
    }
  }, [])
  return null
}

function keyOf({ filesKey, askKey }: Guest): string {
  return `${filesKey} ${askKey}`
}
