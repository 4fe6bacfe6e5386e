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

/** `id`: of the message. */
export function noteSentChoice(sessionId: string, id: string, { agent, ...chosen }: Partial<SendChoice>): void {
  // In place of the automatic model the session reports a real one.
  const model = isAutoModel(chosen.providerID, chosen.modelID) ? undefined : (formatModelReference(chosen) ?? undefined)
  const { sessionFollowedAgents, sessionFollowedModels } = useSelectionStore.getState()
  change(sessionId, (sent) => {
    // The session will report nothing where this doesn't change it. A note left over would hide a later change from elsewhere.
    const unlessExpected = (field: 'agent' | 'model', followed: string | undefined, value: string | undefined) =>
      value === (sent.findLast((one) => one[field] !== undefined)?.[field] ?? followed) ? undefined : value
    const noted = {
      id,
      agent: unlessExpected('agent', sessionFollowedAgents.get(sessionId), agent),
      model: unlessExpected('model', sessionFollowedModels.get(sessionId), model),
    }
    return [...sent, noted]
  })
}

/** What a command itself names is no choice for the next message. `id`: of the message with this text. */
export function noteCommandChoice(sessionId: string, id: string, text: string, directory: string | null): void {
  const name = splitSlashInput(text)?.name
  if (!name) return
  const { getCommandByName, loadCommands } = useCommandsStore.getState()
  const note = () => {
    const { agent, model = '', subagent } = getCommandByName(name, directory) ?? {}
    if (!subagent) noteSentChoice(sessionId, id, { agent, ...parseModelReference(model) })
  }
  if (getCommandByName(name, directory)) note()
  // Sent before the window knows it, as on a slow line.
  else void loadCommands(directory).then(note)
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
      const place = sent.findIndex((one) => one[field] === value)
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
