import { startWork } from '../../chat/outbox/start-work'
import { translateNow as t } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { pause } from '../../lib/pause'
import { disconnectedRuntimeKey, getRuntimeKey, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { callPhone, followPhone } from '../../runtime/phone-plugins'
import { captureRuntime } from '../../runtime/runtime-guard'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { returnToChat } from '../../shell/show-chat'

/** Whoever has waited for so long has put the phone away, and sends the text when they come back. */
const patience = 60_000

/** Only iPhones have shortcuts. The phone keeps what somebody said to one until there is a server. Answers how to stop. */
export function followShortcuts(): () => void {
  const stops = [
    followPhone('ShortcutRequests', 'pending', () => void takeShortcut(true)),
    onRuntimeEndpointChanged(() => void takeShortcut(false)),
  ]
  void takeShortcut(true)
  return () => {
    for (const stop of stops) stop()
  }
}

/** `isForThisServer`: it was the window's when the shortcut was used. Else the text goes nowhere by itself. */
async function takeShortcut(isForThisServer: boolean): Promise<void> {
  if (getRuntimeKey() === disconnectedRuntimeKey) return
  const runtime = captureRuntime()
  const answer = await callPhone('ShortcutRequests', 'takePending').catch(() => null)
  const request = isRecord(answer) && isRecord(answer.request) ? answer.request : null
  if (!request) return
  const projectId = typeof request.projectId === 'string' ? request.projectId.trim() : ''
  const text = typeof request.text === 'string' ? request.text.trim() : ''
  const project = projectId ? await findProject(projectId) : null
  if (text && project !== undefined && isForThisServer && runtime.isCurrent()) return begin(project, text)
  window.dispatchEvent(new CustomEvent('morvalen:open-draft-session', { detail: { projectId: project?.id ?? null } }))
  if (text) useComposerInputStore.getState().setPendingInputText(text, 'append')
}

/** The server may not have named its projects yet. Undefined: it has no such one. */
async function findProject(projectId: string): Promise<ProjectRecord | undefined> {
  const find = () => useProjectsStore.getState().projects.find(({ id }) => id === projectId)
  if (find() || useProjectsStore.getState().hasServerSnapshot) return find()
  let stop = () => {}
  const told = new Promise((resolve) => {
    stop = useProjectsStore.subscribe(({ hasServerSnapshot }) => hasServerSnapshot && resolve(null))
  })
  await Promise.race([told, pause(patience)])
  stop()
  return find()
}

/** Null: in no project. */
async function begin(project: ProjectRecord | null, text: string): Promise<void> {
  const attention = noteAttention()
  const { sessionId, placed } = startWork({
    place: project ? { directory: project.path, selectedProjectId: project.id } : { target: 'chat', directory: chatsProjectId },
    choice: null,
    prompt: { text, isVerbatim: true },
  })
  const directory = await placed
  // Else the text is back in a composer, and the user knows.
  if (directory !== null && (await returnToChat())) openSessionFor(attention, { id: sessionId, directory }, t('chat.messageBody.toast.newSessionStarted'))
}
