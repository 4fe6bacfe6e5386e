import { useState } from 'react'
import { CompactSearchField } from '../../chat/search/compact-search-field'
import { useI18n } from '../../i18n/i18n-provider'
import { isApplePlatform } from '../../shell/shortcuts/platform-keys'
import { IconButton } from '../../ui/icon-button'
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
  const find = (wanted: string, step: -1 | 0 | 1) => setFound(surface.find(wanted, step))
  const hasPlaces = found.count > 0
  const count = hasPlaces ? `${found.index + 1}/${found.count}` : text && t('terminalView.find.none')
  return (
    <div className="pointer-events-none absolute end-4 top-1 z-20 max-w-[calc(100%-2rem)]">
      <CompactSearchField
        query={text}
        placeholder={t('terminalView.find.placeholder')}
        onQueryChange={(next) => {
          setText(next)
          find(next, 0)
        }}
        onEnter={(isBackwards) => find(text, isBackwards ? 1 : -1)}
        focusRequest={focusRequest}
        onClose={onClose}
      >
        <span role="status" className="pe-1 text-meta whitespace-nowrap text-muted-foreground tabular-nums">{count}</span>
        <IconButton icon="arrow-up-s" label={t('terminalView.find.previous')} disabled={!hasPlaces} onClick={() => find(text, -1)} />
        <IconButton icon="arrow-down-s" label={t('terminalView.find.next')} disabled={!hasPlaces} onClick={() => find(text, 1)} />
      </CompactSearchField>
    </div>
  )
}
