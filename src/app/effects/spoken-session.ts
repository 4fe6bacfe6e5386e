import { translateNow } from '../../i18n/translate-now'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { prepareToSay, say } from '../../ui/say'
import { createProjectFinder } from '../palette/open-place'

/** A session that was begun just now (ms) is the one for which the user wrote its first message. */
const newFor = 5000

/** Says which session the window has turned to: the focus stays in the message field, which looks the same in all of them. */
export function speakOfSessions(): () => void {
  prepareToSay()
  return useSessionUiStore.subscribe(({ currentSessionId }, former) => {
    if (currentSessionId === former.currentSessionId) return
    if (currentSessionId === null) return say(translateNow('chat.announcement.newSession'))
    const session = useGlobalSessions.getState().entityById.get(currentSessionId)
    if (!session || Date.now() - session.time.created < newFor) return
    const title = session.title || translateNow('chat.announcement.newSession')
    const project = projectDisplayLabel(createProjectFinder()(session))
    say(project ? translateNow('chat.announcement.session', { title, project }) : title)
  })
}
