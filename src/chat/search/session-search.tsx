import { useEffect, useState } from 'react'
import { useChatActions } from '../../sessions/chat-scope'
import { enterPaletteCommands } from '../../shell/palette-commands'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { matchesShortcut } from '../../shell/shortcuts/matching'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { useUIStore } from '../../shell/ui-store'
import { focusForKeys } from '../../ui/finger-at-work'
// Not fetched on demand: what is typed right after the shortcut would land in the composer meanwhile.
import { ChatSearchBar } from './chat-search-bar'

const openSearch = (count: number) => count + 1

/** The search of a chat. The browser's own would find only the few messages that are drawn. */
export function SessionSearch({ sessionId, scrollNode }: { sessionId: string; scrollNode: HTMLElement | null }) {
  const { pinned, focusInput } = useChatActions()
  const isEnabled = useUIStore((state) => state.messageSearchEnabled)
  const [openings, setOpenings] = useState(0)
  useShortcutActions(isEnabled && !pinned ? { find_in_file: () => setOpenings(openSearch) } : {})
  useEffect(() => {
    if (!isEnabled || pinned) return undefined
    const run = () => setOpenings(openSearch)
    enterPaletteCommands('session-search', [
      { id: 'search-session', title: (t) => t('chat.search.placeholder'), icon: 'search', shortcutId: 'find_in_file', run },
    ])
    return () => enterPaletteCommands('session-search', [])
  }, [isEnabled, pinned])

  // A chat beside the main one takes the keys that are pressed in it. All others are for the main one.
  const column = isEnabled && pinned ? scrollNode?.closest<HTMLElement>('[data-chat-column]') : null
  useEffect(() => {
    const takeKey = (event: KeyboardEvent) => {
      const binding = getShortcutBinding('find_in_file', useUIStore.getState().shortcutOverrides)
      if (event.defaultPrevented || !matchesShortcut(event, binding)) return
      event.preventDefault()
      event.stopPropagation()
      setOpenings(openSearch)
    }
    column?.addEventListener('keydown', takeKey)
    return () => column?.removeEventListener('keydown', takeKey)
  }, [column])

  if (!isEnabled || openings === 0) return null
  const close = () => {
    setOpenings(0)
    // A chat without a composer keeps the keys, too.
    scrollNode?.focus({ preventScroll: true })
    focusForKeys({ focus: focusInput })
  }
  return (
    <div className="@container pointer-events-none absolute inset-x-4 top-2 z-20 flex justify-end">
      <ChatSearchBar sessionId={sessionId} scrollNode={scrollNode} focusRequest={openings} onClose={close} />
    </div>
  )
}
