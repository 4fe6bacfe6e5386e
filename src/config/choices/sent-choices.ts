import { isAutoModel } from '../../contract/auto-model'
import { splitSlashInput } from '../../lib/slash-input'
import { parseModelReference } from '../../runtime/opencode/model-reference'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useCommandsStore } from '../catalogues/commands-store'
import { formatModelReference } from '../models/model-references'
import { useSelectionStore } from './selection-store'
import type { SendChoice } from './send-choice'
import type { SentChoice } from './stored-selections'

// A session reports the agent and model of a message when that is carried out, for a queued one minutes later. By then the user may
// have chosen others for the next message: what was sent from here is no news, and changes nothing in the composer.

function change(sessionId: string, update: (sent: readonly SentChoice[]) => readonly SentChoice[]): void {
  const { sessionSentChoices: all, saveSentChoices } = useSelectionStore.getState()
  const sent = all.get(sessionId) ?? []
  const changed = update(sent).filter(({ agent, model }) => agent !== undefined || model !== undefined)
  if (changed.length !== sent.length || changed.some((one, index) => one !== sent[index])) saveSentChoices(sessionId, changed)
}

/** In place of what a command names that the window doesn't know yet. */
const unknown = ''

/** `before`: what the session has yet to report until then. */
function toSentChoice(sessionId: string, before: readonly SentChoice[], id: string, { agent, ...chosen }: Partial<SendChoice>): SentChoice {
  // In place of the automatic model the session reports a real one.
  const model = isAutoModel(chosen.providerID, chosen.modelID) ? undefined : (formatModelReference(chosen) ?? undefined)
  const { sessionFollowedAgents, sessionFollowedModels } = useSelectionStore.getState()
  // The session will report nothing where this doesn't change it. A note left over would hide a later change from elsewhere.
  const unlessExpected = (field: 'agent' | 'model', followed: string | undefined, value: string | undefined) =>
    value === (before.findLast((one) => one[field] !== undefined)?.[field] ?? followed) ? undefined : value
  return {
    id,
    agent: unlessExpected('agent', sessionFollowedAgents.get(sessionId), agent),
    model: unlessExpected('model', sessionFollowedModels.get(sessionId), model),
  }
}

/** `id`: of the message. */
export function noteSentChoice(sessionId: string, id: string, choice: Partial<SendChoice>): void {
  change(sessionId, (sent) => [...sent, toSentChoice(sessionId, sent, id, choice)])
}

/** What a command itself names is no choice for the next message. `id`: of the message with this text. */
export function noteCommandChoice(sessionId: string, id: string, text: string, directory: string | null): void {
  const name = splitSlashInput(text)?.name
  if (!name) return
  const { getCommandByName, loadCommands } = useCommandsStore.getState()
  const read = () => {
    const { agent, model = '', subagent } = getCommandByName(name, directory) ?? {}
    return subagent ? {} : { agent, ...parseModelReference(model) }
  }
  if (getCommandByName(name, directory)) return noteSentChoice(sessionId, id, read())
  // Sent before the window knows it, as on a slow line. What the session reports until then comes from the command.
  change(sessionId, (sent) => [...sent, { id, agent: unknown, model: unknown }])
  void loadCommands(directory).then(() =>
    change(sessionId, (sent) =>
      sent.map((one, index) => {
        if (one.id !== id || (one.agent !== unknown && one.model !== unknown)) return one
        const { agent, model } = toSentChoice(sessionId, sent.slice(0, index), id, read())
        return { id, agent: one.agent === unknown ? agent : one.agent, model: one.model === unknown ? model : one.model }
      }),
    ),
  )
}

/** The message has failed or was taken back. */
export function forgetSentChoice(sessionId: string, id: string): void {
  change(sessionId, (sent) => sent.filter((one) => one.id !== id))
}

/** The session works with these now. What a message from here has brought is marked as followed. */
export function recognizeSentChoice(sessionId: string, reported: { agent?: string; model?: string }): void {
  const { sessionFollowedAgents, sessionFollowedModels, markSessionAgentFollowed, markSessionModelFollowed } = useSelectionStore.getState()
  const strike = (field: 'agent' | 'model', followed: string | undefined, mark: (sessionId: string, value: string) => void) => {
    const value = reported[field]
    if (value === undefined || value === followed) return
    change(sessionId, (sent) => {
      const exact = sent.findIndex((one) => one[field] === value)
      const place = exact < 0 ? sent.findIndex((one) => one[field] === unknown) : exact
      if (place < 0) return sent
      mark(sessionId, value)
      // An older message would have been reported before.
      return sent.map((one, index) => (index <= place ? { ...one, [field]: undefined } : one))
    })
  }
  strike('agent', sessionFollowedAgents.get(sessionId), markSessionAgentFollowed)
  strike('model', sessionFollowedModels.get(sessionId), markSessionModelFollowed)
}

/** For a session that begins with the past of another one. */
export function markChoiceFollowed({ id, agent, model }: Pick<SessionRecord, 'id' | 'agent' | 'model'>): void {
  const { markSessionAgentFollowed, markSessionModelFollowed } = useSelectionStore.getState()
  const reference = model && formatModelReference({ ...model, modelID: model.id })
  if (agent) markSessionAgentFollowed(id, agent)
  if (reference) markSessionModelFollowed(id, reference)
}
