import { z } from 'zod'
import { storedChoice } from '../../config/choices/stored-choices'
import { changeDirectoryConfig, getDirectoryConfig, useConfigStore } from '../../config/config-store'
import { directoryKeyOf } from '../../config/directory-key'
import { permissionMode } from '../../contract/permissions'
import { readJson, writeText } from '../../runtime/browser-storage'
import { getRuntimeKey } from '../../runtime/endpoint'
import { registerPageHideFlush } from '../../runtime/storage'
import { chatsProjectId } from '../directories/chat-directories'
import { type NewSessionDraft, useSessionUiStore } from '../session-ui-store'
import { type DraftIdentity, draftIdentity, draftKey, isDraftWritten } from './composer-drafts'
import { isChosenByHand } from './draft-defaults'
import { isDraftStarting } from './started-sessions'

// The agent and model that were chosen for a new session, and what it may do unasked, come back with its half-written message. The folder's
// own choice is by then that of the sessions which were looked at meanwhile.

const storageKey = 'mv.sessions.draftChoices'
const mostChoices = 50

const draftChoice = z.object({ choice: storedChoice.optional(), permissionMode: permissionMode.optional() })
const stored = z.record(z.string(), draftChoice).catch({})

const readChoices = () => stored.parse(readJson(storageKey))

function identityOf({ target, directoryOverride }: NewSessionDraft) {
  return draftIdentity(getRuntimeKey(), target === 'chat' ? chatsProjectId : directoryOverride, null)
}

/** What was just sent may come back. */
function isInUse(draft: NewSessionDraft): boolean {
  return isDraftWritten(identityOf(draft), true) || isDraftStarting(({ draftId }) => draftId === draft.draftId)
}

/** Whoever opens another project has moved the window to its folder already when the draft is left. */
function configKeyOf({ target, directoryOverride }: NewSessionDraft): string {
  return (target === 'project' && directoryKeyOf(directoryOverride)) || useConfigStore.getState().activeDirectoryKey
}

type DraftChoice = z.output<typeof draftChoice>

/** Without a choice the former one is forgotten. */
function writeChoice(identity: DraftIdentity, choice?: DraftChoice): void {
  const { [draftKey(identity)]: former, ...others } = readChoices()
  if (!choice && !former) return
  const choices = Object.entries({ ...others, ...(choice && { [draftKey(identity)]: choice }) }).slice(-mostChoices)
  writeText(storageKey, JSON.stringify(Object.fromEntries(choices)))
}

/** To be called before the window leaves the draft. */
export function keepDraftChoice(): void {
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  const identity = draft.open ? identityOf(draft) : null
  if (!identity) return
  if (!isInUse(draft)) return writeChoice(identity)
  const chosen = getDirectoryConfig(configKeyOf(draft))
  const choice = isChosenByHand(chosen) ? storedChoice.parse(chosen) : undefined
  writeChoice(identity, { choice, permissionMode: draft.permissionMode })
}

registerPageHideFlush(keepDraftChoice)

/** For the draft that was just opened. */
export function restoreDraftChoice(): void {
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  const identity = identityOf(draft)
  const kept = identity && readChoices()[draftKey(identity)]
  if (!kept) return
  // It was sent, and what is written next has nothing to do with it.
  if (!isInUse(draft)) return writeChoice(identity)
  if (kept.choice) changeDirectoryConfig(configKeyOf(draft), kept.choice)
  useSessionUiStore.setState({ newSessionDraft: { ...draft, permissionMode: kept.permissionMode } })
}

/** To be called before the words move. What is written there already keeps its own choice. */
export function moveDraftChoice(from: DraftIdentity, to: DraftIdentity): void {
  if (isDraftWritten(from) && !isDraftWritten(to)) writeChoice(to, readChoices()[draftKey(from)])
}
