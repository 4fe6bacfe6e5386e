import { useEffect, useMemo, useState } from 'react'
import { createSessionId } from '../../lib/message-id'
import type { SessionRecord } from '../../runtime/opencode/records'
import { usePinnedSessionsStore } from '../../sessions/lists/pinned-sessions-store'
import { sessionActivityTime } from '../../sync/session-records'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useSidebarViewStore } from '../../shell/sidebar-view-store'
import { useSidebarOrderStore, type SidebarRanks } from '../../sync/activity/sidebar-order-store'
import { isPinnedIn } from '../model/project-sections'
import type { SidebarStructure } from '../model/sidebar-structure'
import { useWaitingSessions } from './sessions-in-sight'

/** `places` is what `structure` and `ranks` came to, and what has come since. */
type Order = { structure: SidebarStructure; ranks: SidebarRanks; places: SidebarRanks }

/** Later than any time: who waits for the user stands on top. */
const waitingRank = Number.MAX_SAFE_INTEGER / 2

/** A session id from when the pointer last moved over the list. These ids sort from new to old: what was sent since then comes before it. */
let lastMove = '~'

/** What decides about the order of sessions. It stands still while the list is in use: nobody may press a row that has just moved there. */
export function useSteadyRanks(structure: SidebarStructure, isInUse: boolean): SidebarRanks {
  const ownRanks = useSidebarOrderStore((state) => state.rankById)
  const waiting = useWaitingSessions()
  const ranks = useMemo(() => {
    if (waiting.size === 0) return ownRanks
    return new Map([...ownRanks, ...[...waiting].map((id) => [id, waitingRank + (ownRanks.get(id) ?? 0)] as const)])
  }, [ownRanks, waiting])
  const ownId = useSessionUiStore((state) => state.materializedDraftSessionId)

  const [held, setHeld] = useState<Order | null>(null)
  if (isInUse !== (held !== null)) setHeld(isInUse ? { structure, ranks, places: fixRanks(structure, ranks) } : null)
  if (!isInUse || !held || (held.structure === structure && held.ranks === ranks)) return ranks
  const places = addNewcomers(held.places, structure, ownId && ownId < lastMove ? ownId : null)
  if (places !== held.places) setHeld({ ...held, places })
  return places
}

/** A rank for every session, also for those that stand where they were last used. */
function fixRanks({ sessionsByProject }: SidebarStructure, ranks: SidebarRanks): SidebarRanks {
  const { ids: pins } = usePinnedSessionsStore.getState()
  return new Map(
    [...sessionsByProject.values()].flat().map((session) => {
      return [session.id, ranks.get(session.id) ?? (isPinnedIn(pins, session) ? session.time.created : sessionActivityTime(session))]
    }),
  )
}

/**
 * Sessions that others begin come last for now, each below those that came before it, and push nothing down. `ownId`: what the user has
 * just begun here, which may have been listed before anybody knew whose it is, and comes on top. Null where the pointer has moved since
 * it was sent: the row that it goes to would slip away.
 */
function addNewcomers(places: SidebarRanks, { sessionsByProject }: SidebarStructure, ownId: string | null): SidebarRanks {
  const isNew = ({ id }: SessionRecord) => (id === ownId ? (places.get(id) ?? 0) <= 0 : !places.has(id))
  const newcomers = [...sessionsByProject.values()].flat().filter(isNew)
  if (newcomers.length === 0) return places
  return new Map([...places, ...newcomers.map(({ id, time }) => [id, id === ownId ? time.created : -places.size] as const)])
}

/** In milliseconds. Once a menu has closed, pointer and focus come back to the list. */
const untilBack = 300

/** The pointer is over it, the focus in it, or one of its menus open. Fingers leave nothing behind that could slip. */
export function useListInUse(scrollElement: HTMLElement | null): boolean {
  const [uses, setUses] = useState({ pointer: false, focus: false, menu: false })
  const hasMenu = useSidebarViewStore((view) => view.openSidebarMenuKey !== null)
  useEffect(() => {
    const note = () => setUses((held) => (held.menu === hasMenu ? held : { ...held, menu: hasMenu }))
    if (hasMenu) return note()
    const timer = setTimeout(note, untilBack)
    return () => clearTimeout(timer)
  }, [hasMenu])
  useEffect(() => {
    if (!scrollElement) return undefined
    const listeners = new AbortController()
    const follow = (event: string, use: keyof typeof uses, isUsed: boolean) => {
      scrollElement.addEventListener(
        event,
        (cause) => {
          if (cause instanceof PointerEvent && cause.pointerType !== 'mouse') return
          setUses((held) => (held[use] === isUsed ? held : { ...held, [use]: isUsed }))
        },
        { signal: listeners.signal },
      )
    }
    scrollElement.addEventListener('pointermove', () => (lastMove = createSessionId()), { signal: listeners.signal })
    follow('pointerenter', 'pointer', true)
    follow('pointerleave', 'pointer', false)
    follow('focusin', 'focus', true)
    follow('focusout', 'focus', false)
    return () => listeners.abort()
  }, [scrollElement])
  return uses.pointer || uses.focus || uses.menu
}
