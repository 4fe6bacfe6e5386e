import { changeComposerText, getComposerText } from '../../chat/composer/content/composer-texts'
import { type OutgoingMessage, runKeyOf, useOutbox } from '../../chat/outbox/outbox'
import { readJson, readText, writeText } from '../../runtime/browser-storage'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { getOpenMainSurface } from '../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../shell/ui-store'
import type { ParallelDraft } from './parallel-draft'
import { forgetStart, getParallelDraft, setParallelDraft } from './parallel-store'

// What was typed and chosen for attempts of which none has begun. Like their messages it outlives the page.

type Launch = { runKey: string; identity: DraftIdentity; draft: ParallelDraft }

const [launchesKey, shownRunKey] = ['morvalen.launchedDrafts', 'morvalen.shownRun']

let launches = (readJson(launchesKey, 'sessionStorage') ?? []) as readonly Launch[]

function setLaunches(next: readonly Launch[]): void {
  launches = next
  writeText(launchesKey, JSON.stringify(next), 'sessionStorage')
}

export function followLaunch(launch: Launch): void {
  setLaunches([...launches, launch])
}

type Messages = readonly OutgoingMessage[]

function settleLaunches(now: Messages, before: Messages): void {
  for (const launch of launches) {
    const isOfRun = (message: OutgoingMessage) => runKeyOf(message) === launch.runKey
    const ids = before.filter(isOfRun).map(({ id }) => id)
    if (ids.length === 0) continue
    // The draft of a message goes when there is a session in its place.
    const hasBegun = now.some(({ id, draft }) => draft === null && ids.includes(id))
    if (!hasBegun && now.some(isOfRun)) continue
    setLaunches(launches.filter((other) => other !== launch))
    if (!hasBegun) comeBack(launch)
  }
}

/** None of them could begin, or all were called off. */
function comeBack({ identity, draft }: Launch): void {
  if (getParallelDraft(identity)) return
  setParallelDraft(identity, draft)
  // The prompts have come back one below the other. Whatever else was written meanwhile stays with them.
  const { text } = getComposerText(identity)
  const rest = draft.variants.reduce((left, variant) => left.replace(variant.text, ''), text)
  if (!rest.trim()) changeComposerText(identity, { text: draft.variants[draft.active]!.text })
}

/** Until the first of them has a session, attempts show nowhere but in their comparison: a reload must not lead away from it. */
let runBeforeReload = readText(shownRunKey, 'sessionStorage')
globalThis.window?.addEventListener('pagehide', () => writeText(shownRunKey, useUIStore.getState().runOverviewKey ?? '', 'sessionStorage'))

function showAgain(messages: Messages): void {
  const launch = runBeforeReload && launches.find(({ runKey }) => runKey === runBeforeReload)
  if (!launch || !messages.some((message) => runKeyOf(message) === launch.runKey)) return
  runBeforeReload = null
  const isElsewhere = useSessionUiStore.getState().currentSessionId !== null || getOpenMainSurface(useUIStore.getState()) !== null
  if (!isElsewhere && !getComposerText(launch.identity).text) useUIStore.getState().setRunOverviewKey(launch.runKey)
}

/** What the page before has not got done goes on here, and was written before the draft that is there now. */
const loadedAt = Date.now()

useOutbox.subscribe(({ messages }, before) => {
  for (const { id, target, sentAt } of messages) {
    const isSent = sentAt >= loadedAt && !before.messages.some((other) => other.id === id)
    if (isSent && target.identity.sessionId === null) forgetStart(target.identity)
  }
  settleLaunches(messages, before.messages)
  showAgain(messages)
})
showAgain(useOutbox.getState().messages)
