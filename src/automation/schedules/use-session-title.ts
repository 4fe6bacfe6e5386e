/*
 * Gives the title of a session from the global list, or asks the server when the list lacks it. A
 * session that is gone gets a message as its title; other failures leave it empty.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { opencodeClient } from '../../runtime/opencode/client'
import { isMissing } from '../../runtime/opencode/errors'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'

/** Also of one that is too old for the lists of the window. Empty while it is read. */
export function useSessionTitle(sessionId: string): string {
  const { t } = useI18n()
  const known = useGlobalSessions(({ entityById }) => entityById.get(sessionId)?.title)
  const [read, setRead] = useState<{ sessionId: string; title: string } | null>(null)
  const isUnknown = sessionId !== '' && known === undefined
  useEffect(() => {
    if (!isUnknown) return undefined
    let isCurrent = true
    // Drops an answer that arrives after the session has changed or the component has gone.
    const take = (title: string) => isCurrent && setRead({ sessionId, title })
    opencodeClient.getSession(sessionId).then(
      ({ title }) => take(title),
      (error: unknown) => isMissing(error) && take(t('chat.toast.sessionGone')),
    )
    return () => {
      isCurrent = false
    }
  }, [isUnknown, sessionId, t])
  // The id is compared because the state outlives a change of session.
  const title = known ?? (read?.sessionId === sessionId ? read.title : undefined)
  return title === undefined ? '' : title.trim() || t('commandPalette.session.untitled')
}
