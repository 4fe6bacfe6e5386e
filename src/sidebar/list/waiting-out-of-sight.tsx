import { useEffect, useMemo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { Icon } from '../../ui/icons/icon'
import { showSession, titleOf } from '../rows/session-actions'
import { useSidebarOptions } from '../sidebar-options'
import { useHasRow } from './sessions-in-sight'

/**
 * With many projects, the row of a session that waits for the user may be far down the list, or folded away. Below the list this
 * says so for as long as it waits, and leads there.
 */
export function WaitingOutOfSight({ scrollElement }: { scrollElement: HTMLElement | null }) {
  const { t } = useI18n()
  const { mobileVariant, onSessionSelected } = useSidebarOptions()
  const { roots, shown } = useWaitingRoots()
  const hiddenIds = useHiddenRows(roots, scrollElement)
  const hidden = roots.filter((root) => root !== shown && hiddenIds.includes(root.id))
  // One press after the other leads through all of them, whether or not they get an answer.
  const next = hidden.find((root) => shown && roots.indexOf(root) > roots.indexOf(shown)) ?? hidden[0]
  if (!next) return null
  const open = () => {
    if (mobileVariant) useUIStore.getState().setSessionSwitcherOpen(false)
    showSession(next)
    onSessionSelected?.(next.id)
  }
  return (
    <button
      type="button"
      title={titleOf(next)}
      className="flex h-9 shrink-0 items-center gap-2 border-t px-4 text-start font-medium text-warning hover:bg-hover active:bg-active pointer-coarse:h-touch"
      onClick={open}
    >
      <Icon name="question" className="size-3.5 shrink-0" />
      <span className="grow truncate">{t('sessions.sidebar.waiting.elsewhere', { count: hidden.length })}</span>
      <Icon name="arrow-right-s" className="shrink-0 rtl:-scale-x-100" />
    </button>
  )
}

/** The sessions with a row of their own in which, or in whose subagents, the agent waits, and the one of them that is on screen. */
function useWaitingRoots(): { roots: readonly SessionRecord[]; shown?: SessionRecord } {
  const waiting = usePendingRequestsStore((state) => state.bySession)
  const sessions = useGlobalSessions((state) => state.entityById)
  const currentId = useSessionUiStore((state) => state.currentSessionId)
  const hasRow = useHasRow()
  return useMemo(() => {
    const rootOf = (id: string) => {
      const line = new Set<SessionRecord>()
      for (let session = sessions.get(id); session && !line.has(session); session = sessions.get(session.parentID ?? '')) line.add(session)
      return [...line].at(-1)
    }
    const roots = new Set([...waiting.keys()].map(rootOf).filter((root) => root !== undefined && hasRow(root)))
    return { roots: [...roots] as SessionRecord[], shown: currentId ? rootOf(currentId) : undefined }
  }, [waiting, sessions, currentId, hasRow])
}

/** The list only mounts the rows around those that show. */
function useHiddenRows(sessions: readonly SessionRecord[], scrollElement: HTMLElement | null): readonly string[] {
  const [hidden, setHidden] = useState<readonly string[]>([])
  useEffect(() => {
    if (!scrollElement || sessions.length === 0) return undefined
    let frame = 0
    const look = () => {
      frame = 0
      const { top, bottom } = scrollElement.getBoundingClientRect()
      const isInSight = ({ id }: SessionRecord) => {
        const row = scrollElement.querySelector(`[data-session-row="${CSS.escape(id)}"]`)?.getBoundingClientRect()
        const middle = row && (row.top + row.bottom) / 2
        return middle !== undefined && middle > top && middle < bottom
      }
      const next = sessions.filter((session) => !isInSight(session)).map(({ id }) => id)
      setHidden((held) => (held.join() === next.join() ? held : next))
    }
    const lookSoon = () => {
      frame ||= requestAnimationFrame(look)
    }
    lookSoon()
    const listening = new AbortController()
    scrollElement.addEventListener('scroll', lookSoon, { passive: true, signal: listening.signal })
    const rows = new MutationObserver(lookSoon)
    rows.observe(scrollElement, { childList: true, subtree: true, attributeFilter: ['data-sidebar-virtual-start'] })
    const size = new ResizeObserver(lookSoon)
    size.observe(scrollElement)
    return () => {
      cancelAnimationFrame(frame)
      listening.abort()
      rows.disconnect()
      size.disconnect()
    }
  }, [sessions, scrollElement])
  return hidden
}
