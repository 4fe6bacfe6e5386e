import { useCallback, useEffect, useState } from 'react'
import { isVSCodeWebView } from '../../runtime/platform'

// On a phone a page with a list comes in two steps: the list, then what was chosen from it. The second is an entry of the browser's
// history with the same address, so that the phone's Back leads to the list.

const readEntry = (): unknown => (history.state as { settingsDetail?: unknown } | null)?.settingsDetail

/** `isOpen`: what was chosen is shown, not the list. */
export function usePageDetail(page: string | null): { isOpen: boolean; open: (page: string) => void; close: () => void } {
  const [shown, setShown] = useState(readEntry)
  useEffect(() => {
    const follow = () => setShown(readEntry())
    window.addEventListener('popstate', follow)
    return () => window.removeEventListener('popstate', follow)
  }, [])
  const open = useCallback((next: string) => {
    setShown(next)
    // In an editor the history is the host's.
    if (!isVSCodeWebView() && readEntry() !== next) history.pushState({ settingsDetail: next }, '')
  }, [])
  const close = useCallback(() => (readEntry() ? history.back() : setShown(null)), [])
  return { isOpen: page !== null && shown === page, open, close }
}
