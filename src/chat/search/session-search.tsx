import { useEffect, useState } from 'react'
import { useChatActions } from '../../sessions/chat-scope'
import { useChatShortcut } from '../../sessions/use-chat-shortcut'
import { enterPaletteCommands } from '../../shell/palette-commands'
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
  useChatShortcut('find_in_file', () => isEnabled && setOpenings(openSearch))
  useEffect(() => {
    if (!isEnabled || pinned) return undefined
    const run = () => setOpenings(openSearch)
    enterPaletteCommands('session-search', [
      { id: 'search-session', title: (t) => t('chat.search.placeholder'), icon: 'search', shortcutId: 'find_in_file', run },
    ])
    return () => enterPaletteCommands('session-search', [])
  }, [isEnabled, pinned])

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
