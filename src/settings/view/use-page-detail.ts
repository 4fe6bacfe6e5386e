import { useCallback, useEffect, useState } from 'react'
import { isVSCodeWebView } from '../../runtime/platform'
import { enterPlace } from '../../shell/history-places'
import { nextSettingsStep } from '../../shell/settings-steps'
import { leaveForms } from '../../shell/unsaved-forms'
import { normalizeSettingsPageSlug } from '../page-registry'

// On a phone a page with a list comes in two steps: the list, then what was chosen from it. The second is an entry of the browser's
// history with the same address, so that the phone's Back leads to the list.

const readEntry = (): unknown => (history.state as { settingsDetail?: unknown } | null)?.settingsDetail

function enterDetail(page: string): void {
  // In an editor the history is the host's.
  if (!isVSCodeWebView() && readEntry() !== page) enterPlace({ ...nextSettingsStep(), settingsDetail: page })
}

/** `isOpen`: what was chosen is shown, not the list. */
export function usePageDetail(
  page: string | null,
  hasOneColumn: boolean,
): { isOpen: boolean; open: (page: string) => void; close: () => void } {
  const [shown, setShown] = useState({ page, hasOneColumn, detail: readEntry() })
  if (shown.page !== page) setShown({ page, hasOneColumn, detail: shown.detail === page ? page : readEntry() })
  // In a window that has become narrow the page stays, with what is typed in it, and the list goes.
  else if (shown.hasOneColumn !== hasOneColumn) setShown({ page, hasOneColumn, detail: hasOneColumn ? page : readEntry() })
  const isOpen = page !== null && shown.detail === page

  useEffect(() => {
    const follow = async () => {
      // A step to another page: the window follows its address there.
      if (page === null || normalizeSettingsPageSlug(new URLSearchParams(location.search).get('settings') ?? '') !== page) return
      const detail = readEntry()
      if (!(await leaveForms(() => setShown((current) => ({ ...current, detail }))))) enterDetail(page)
    }
    const listen = () => void follow()
    window.addEventListener('popstate', listen)
    return () => window.removeEventListener('popstate', listen)
  }, [page])

  const open = useCallback((next: string) => {
    enterDetail(next)
    setShown((current) => ({ ...current, detail: next }))
  }, [])
  const close = useCallback(() => {
    if (readEntry()) history.back()
    else void leaveForms(() => setShown((current) => ({ ...current, detail: null })))
  }, [])
  return { isOpen, open, close }
}
