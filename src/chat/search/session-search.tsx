import { useEffect, useState } from 'react'
import { useChatActions } from '../../sessions/chat-scope'
import { enterPaletteCommands } from '../../shell/palette-commands'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { useUIStore } from '../../shell/ui-store'
// Not fetched on demand: what is typed right after the shortcut would land in the composer meanwhile.
import { ChatSearchBar } from './chat-search-bar'

/** The search of the main chat. The browser's own would find only the few messages that are drawn. */
export function SessionSearch({ sessionId, scrollNode }: { sessionId: string; scrollNode: HTMLElement | null }) {
  const { focusInput } = useChatActions()
  const isEnabled = useUIStore((state) => state.messageSearchEnabled)
  const [openings, setOpenings] = useState(0)
  useShortcutActions(isEnabled ? { find_in_file: () => setOpenings((count) => count + 1) } : {})
  useEffect(() => {
    if (!isEnabled) return undefined
    const run = () => setOpenings((count) => count + 1)
    enterPaletteCommands('session-search', [
      { id: 'search-session', title: (t) => t('chat.search.placeholder'), icon: 'search', shortcutId: 'find_in_file', run },
    ])
    return () => enterPaletteCommands('session-search', [])
  }, [isEnabled])
  if (!isEnabled || openings === 0) return null
  const close = () => {
    setOpenings(0)
    focusInput()
  }
  return (
    <div className="pointer-events-none absolute inset-x-4 top-2 z-20 flex justify-end">
      <ChatSearchBar sessionId={sessionId} scrollNode={scrollNode} focusRequest={openings} onClose={close} />
    </div>
  )
}
