/*
 * Takes what was said to a shortcut from the phone and either starts a session with it or opens a
 * draft. `takeShortcut` runs at the start, when the phone signals a request and when the server
 * changes. Work begins by itself only with a text, a place and the server for which it was meant;
 * otherwise the text goes to a composer.
 */
import { startWork, type WorkPlace } from '../../chat/outbox/start-work'
import { translateNow as t } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { disconnectedRuntimeKey, getRuntimeKey, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { callPhone, followPhone } from '../../runtime/phone-plugins'
import { captureRuntime } from '../../runtime/runtime-guard'
import { type Attention, openSessionFor } from '../../sessions/attention'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { findDraftTarget, identityOfNewSession, wishOfNewSession } from '../../sessions/drafts/session-draft'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { returnToChat } from '../../shell/show-chat'
import { hasProjects, untilKnownToUser } from './until-known'

/** Only iPhones have shortcuts. The phone keeps what somebody said to one until there is a server. Answers how to stop. */
export function followShortcuts(): () => void {
  const stops = [
    followPhone('ShortcutRequests', 'pending', () => void takeShortcut(true)),
    onRuntimeEndpointChanged(() => void takeShortcut(false)),
  ]
  // A request may have been waiting before the listeners were there.
  void takeShortcut(true)
  return () => {
    for (const stop of stops) stop()
  }
}

/** `isForThisServer`: it was the window's when the shortcut was used. Else the text goes nowhere by itself. */
async function takeShortcut(isForThisServer: boolean): Promise<void> {
  // Leaving before `takePending` keeps the request with the phone; the next endpoint change asks
  // again.
  if (getRuntimeKey() === disconnectedRuntimeKey) return
  // Captured before the first wait, so a change of server during any later one is noticed.
  const runtime = captureRuntime()
  const answer = await callPhone('ShortcutRequests', 'takePending').catch(() => null)
  const request = isRecord(answer) && isRecord(answer.request) ? answer.request : null
  if (!request) return
  const projectId = typeof request.projectId === 'string' ? request.projectId.trim() : ''
  const text = typeof request.text === 'string' ? request.text.trim() : ''
  const findProject = () => useProjectsStore.getState().projects.find(({ id }) => id === projectId)
  const { isTold, attention } = await untilKnownToUser(() =>
    projectId ? useProjectsStore.getState().hasServerSnapshot || findProject() !== undefined : hasProjects(),
  )
  // A named project that is still not found gives null, even if the server has answered: the text
  // then becomes a draft and isn't sent to another project.
  const place = projectId ? placeOf(findProject()) : isTold ? placeOfNewSession() : null
  if (text && place && isForThisServer && runtime.isCurrent()) return begin(place, text, attention)
  // Looked up again after the wait. An unknown id gives undefined, and the draft falls back to the
  // usual wish for a new session.
  const selectedProjectId = findProject()?.id
  // The text is handed over before the event below, so that it is there when the draft opens.
  if (text)
    useComposerInputStore
      .getState()
      .handOver(identityOfNewSession(selectedProjectId ? { selectedProjectId } : wishOfNewSession()), { text })
  window.dispatchEvent(new CustomEvent('morvalen:open-draft-session', { detail: { projectId: selectedProjectId ?? null } }))
}

function placeOf(project: ProjectRecord | null | undefined): WorkPlace | null {
  return project ? { directory: project.path, selectedProjectId: project.id } : null
}

/** Outside of all projects the agent finds no code: only who works there already begins there. */
function placeOfNewSession(): WorkPlace | null {
  const { target, project, directory } = findDraftTarget(wishOfNewSession())
  if (target === 'chat') return { target, directory: chatsProjectId }
  // Without a directory the project's own path serves; without a project the answer is null and
  // nothing begins by itself.
  return project && directory ? { directory, selectedProjectId: project.id } : placeOf(project)
}

/**
 * `attention` dates from before the wait for the projects, so `openSessionFor` gets the user's
 * state from then and not from when the session was placed.
 */
async function begin(place: WorkPlace, text: string, attention: Attention): Promise<void> {
  const { sessionId, placed } = startWork({ place, choice: null, prompt: { text, isVerbatim: true } })
  const directory = await placed
  // Else the text is back in a composer, and the user knows.
  if (directory !== null && (await returnToChat()))
    openSessionFor(attention, { id: sessionId, directory }, t('chat.messageBody.toast.newSessionStarted'))
}
