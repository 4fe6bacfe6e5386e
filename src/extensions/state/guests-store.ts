import { z } from 'zod'
import { create } from 'zustand'
import { guest, type Guest, guestList, isGuestActive, unreadableGuest, type UnreadableGuest } from '../../contract/extensions'
import { callServer } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { keepIfSame } from '../../sync/same-content'
import { clearDeviceStorage } from '../storage/device-storage'

type GuestsStore = {
  guests: readonly Guest[]
  /** Installed ones that this version can't read. */
  unreadable: readonly UnreadableGuest[]
  /** What was read last stays while it is read again, and when that fails. */
  status: 'idle' | 'ready' | 'failed'
}

const initial: GuestsStore = { guests: [], unreadable: [], status: 'idle' }

/** The extensions that are installed on the server. */
export const useGuestsStore = create<GuestsStore>()(() => initial)

registerRuntimeReset('caches', () => useGuestsStore.setState(initial))

/** One that a newer server describes otherwise takes none of the others along. */
const anyGuests = z
  .object({ guests: z.array(z.union([guest, unreadableGuest])), unreadable: guestList.shape.unreadable })
  .transform(({ guests, unreadable }) => {
    const isReadable = (one: (typeof guests)[number]): one is Guest => 'filesKey' in one
    return { guests: guests.filter(isReadable), unreadable: [...unreadable, ...guests.filter((one) => !isReadable(one))] }
  })

let lastReading = 0

export async function reloadGuests(): Promise<void> {
  const runtime = captureRuntime()
  const reading = ++lastReading
  const [runtimeKey, asOf] = [getRuntimeKey(), Date.now()]
  try {
    const answer = await callServer('/api/guests', anyGuests)
    if (!runtime.isCurrent() || reading !== lastReading) return
    const held = useGuestsStore.getState()
    useGuestsStore.setState({
      guests: keepIfSame(held.guests, answer.guests),
      unreadable: keepIfSame(held.unreadable, answer.unreadable),
      status: 'ready',
    })
    // Somebody may have removed one, here or on another device.
    const installed = [...answer.guests, ...answer.unreadable].map(({ storageId }) => storageId)
    clearDeviceStorage(runtimeKey, installed, asOf).catch((error: unknown) =>
      console.warn('Could not clear local extension preferences.', error),
    )
  } catch {
    if (runtime.isCurrent() && useGuestsStore.getState().status === 'idle') useGuestsStore.setState({ status: 'failed' })
  }
}

export function findGuest(id: string): Guest | undefined {
  return useGuestsStore.getState().guests.find((guest) => guest.id === id)
}

export function findActiveGuest(id: string): Guest | undefined {
  const guest = findGuest(id)
  return guest && isGuestActive(guest) ? guest : undefined
}

/** Where it may lead without a question: to what the user has approved, which is less than its manifest names before that. */
export function describeLinking({ name, granted, ask }: Guest): { name: string; origins: string[] } {
  const api = ask.apiOrigin === null ? [] : [ask.apiOrigin]
  return { name, origins: [...(granted.includes('origins') ? ask.origins : []), ...(granted.includes('network') ? api : [])] }
}
