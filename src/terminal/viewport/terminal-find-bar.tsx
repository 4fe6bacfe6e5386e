import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { isApplePlatform } from '../../shell/shortcuts/platform-keys'
import { FindBar } from '../../ui/find-bar'
import type { TerminalCanvas } from '../canvas/terminal-canvas'

type TerminalFindBarProps = { surface: TerminalCanvas; focusRequest: number; onClose: () => void }

/** As in other terminals. The field of the browser and the chat's own don't reach into a terminal. */
export function isFindKey({ key, metaKey, ctrlKey, shiftKey, altKey }: KeyboardEvent): boolean {
  return key.toLowerCase() === 'f' && !altKey && (isApplePlatform() ? metaKey && !ctrlKey && !shiftKey : ctrlKey && shiftKey && !metaKey)
}

/** Finds words in everything the terminal still has, from the newest to the oldest. */
export function TerminalFindBar({ surface, focusRequest, onClose }: TerminalFindBarProps) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const [found, setFound] = useState({ index: 0, count: 0 })
  useEffect(() => () => surface.endFind(), [surface])
  const find = (wanted: string, step: -1 | 0 | 1) => setFound(surface.find(wanted, step))
  return (
    <div className="@container pointer-events-none absolute inset-x-4 top-1 z-20 flex justify-end">
      <FindBar
        query={text}
        placeholder={t('terminalView.find.placeholder')}
        onQueryChange={(next) => {
          setText(next)
          find(next, 0)
        }}
        {...found}
        emptyText={text && t('terminalView.find.none')}
        onStep={(by) => find(text, by)}
        isFromEnd
        focusRequest={focusRequest}
        onClose={onClose}
      />
    </div>
  )
}
