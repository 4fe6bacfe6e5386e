/*
 * Keeps, for each session, the last measured token usage and the edit modes chosen for its agents,
 * and writes both tables to the window's storage. Usage is derived from the newest assistant
 * message: getContextUsage answers a drawing view and stores afterwards, while
 * updateSessionContextUsage stores at once and also serves the initial measurement and the
 * polling. Both tables are replaced rather than changed, with the session written last at the end,
 * and that order decides which sessions are kept in storage. Calls about models, agents and
 * variants go to the selection store.
 */
import { z } from 'zod'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { joinPairs } from '../config/join-pairs'
import { useSelectionStore } from '../config/choices/selection-store'
import type { MessageWithParts } from '../runtime/opencode/records'
import { createWindowStorage } from '../shell/window-storage'
import { countTokens } from './messages/message-context'
import { isSameContent } from './same-content'

// How full the context of each session is, and what its agents may do. Which model, agent and variant were chosen lies in
// the selection store alone: the actions of these names pass on to it.

/** Whether an agent may change files. */
export type EditMode = 'ask' | 'allow' | 'deny'

export type SessionContextUsage = {
  totalTokens: number
  percentage: number
  contextLimit: number
  outputLimit?: number
  /** The part of the context that an answer may need. */
  normalizedOutput?: number
  thresholdLimit: number
  lastMessageId: string
}

type Messages = ReadonlyMap<string, readonly MessageWithParts[]>
type Selections = ReturnType<typeof useSelectionStore.getState>

export type ContextState = {
  sessionContextUsage: ReadonlyMap<string, SessionContextUsage>
  /** By session, then agent; only modes that differ from the agent's own. */
  sessionAgentEditModes: ReadonlyMap<string, ReadonlyMap<string, EditMode>>
  /** What the last visit left is there. */
  hasHydrated: boolean

  saveSessionModelSelection: Selections['saveSessionModelSelection']
  getSessionModelSelection: Selections['getSessionModelSelection']
  saveSessionAgentSelection: Selections['saveSessionAgentSelection']
  getSessionAgentSelection: Selections['getSessionAgentSelection']
  saveAgentModelForSession: Selections['saveAgentModelForSession']
  getAgentModelForSession: Selections['getAgentModelForSession']
  saveAgentModelVariantForSession: Selections['saveAgentModelVariantForSession']
  getAgentModelVariantForSession: Selections['getAgentModelVariantForSession']
  getCurrentAgent: Selections['getSessionAgentSelection']

  /** May be called while a view is drawn: what it finds out is stored a moment later. */
  getContextUsage(sessionId: string, contextLimit: number, outputLimit: number, messages: Messages): SessionContextUsage | null
  updateSessionContextUsage(sessionId: string, contextLimit: number, outputLimit: number, messages: Messages): void
  /** Only when nothing was measured yet. */
  initializeSessionContextUsage(sessionId: string, contextLimit: number, outputLimit: number, messages: Messages): void
  /** Looks for the tokens of an answer, which may come later than its end. */
  pollForTokenUpdates(sessionId: string, messageId: string, messages: Messages, attempts?: number): void

  getSessionAgentEditMode(sessionId: string, agentName: string, agentMode?: EditMode): EditMode
  setSessionAgentEditMode(sessionId: string, agentName: string, mode: EditMode, agentMode?: EditMode): void
  toggleSessionAgentEditMode(sessionId: string, agentName: string, agentMode?: EditMode): void
}

// ---- measuring

function deriveUsage(tokens: number, contextLimit: number, outputLimit: number): Omit<SessionContextUsage, 'lastMessageId'> {
  // Kept between 0 and the context limit: an output limit of 8,000 in a context of 1,000 counts as
  // 1,000.
  const normalizedOutput = Math.min(Math.max(0, outputLimit), contextLimit)
  // Polling passes a limit of 0, which must give 0 here and not a division by zero.
  const percentage = contextLimit > 0 ? Math.min((tokens / contextLimit) * 100, 100) : 0
  const limits = { contextLimit, thresholdLimit: contextLimit, ...(outputLimit > 0 && { outputLimit, normalizedOutput }) }
  return { totalTokens: tokens, percentage, ...limits }
}

/**
 * Takes the newest assistant message even when it has no tokens yet, so 0 means that the answer is
 * still to be counted, and null that there is none. The second look at the role narrows the type.
 */
function lastAnswer(messages: Messages, sessionId: string): { id: string; tokens: number } | null {
  const info = messages.get(sessionId)?.findLast((entry) => entry.info.role === 'assistant')?.info
  return info?.role === 'assistant' ? { id: info.id, tokens: countTokens(info.tokens) } : null
}

/**
 * With the ten attempts of the default, checks run from 2 to 11 seconds after the call.
 */
const firstTokenCheck = 2_000
const tokenCheckInterval = 1_000

// ---- edit modes

const selectableModes: readonly EditMode[] = ['ask', 'allow']
/** Modes under this key hold for every session that has none of its own. */
export const allSessionsKey = '*'

// ---- storage

function map<Value extends z.ZodType>(value: Value) {
  // One pair that doesn't fit empties the list it stands in. For the nested table of modes that is
  // the list of one session, unless the outer pair itself is broken.
  const pairs = z.array(z.tuple([z.string(), value])).catch([])
  return pairs.transform((read): ReadonlyMap<string, z.output<Value>> => new Map(read as [string, z.output<Value>][]))
}

const usage = z.object({
  totalTokens: z.number(),
  percentage: z.number(),
  contextLimit: z.number(),
  outputLimit: z.number().optional(),
  normalizedOutput: z.number().optional(),
  thresholdLimit: z.number(),
  lastMessageId: z.string(),
})
const storedContext = z.object({
  sessionContextUsage: map(usage),
  sessionAgentEditModes: map(map(z.enum(['ask', 'allow', 'deny']))),
})

type StoredContext = Record<keyof z.output<typeof storedContext>, unknown[]>

const keptSessions = 150

/**
 * A map lists its keys in the order of insertion and withNewest puts the latest at the end, so the
 * slice keeps the 150 sessions written last: of 151 the first is dropped. Inner maps become pairs,
 * too, one level deep.
 */
function toPairs(from: ReadonlyMap<string, unknown>): unknown[] {
  return [...from].slice(-keptSessions).map(([key, value]) => [key, value instanceof Map ? [...value] : value])
}

// ---- the store

export const useContextStore = create<ContextState>()(
  persist<ContextState, [], [], StoredContext>(
    (set, get) => {
      const selections = () => useSelectionStore.getState()
      const store = (sessionId: string, measured: SessionContextUsage) => {
        // An equal measurement isn't written, which spares subscribers an update and leaves the
        // session's place in the order as it is.
        if (isSameContent(get().sessionContextUsage.get(sessionId), measured)) return
        set(({ sessionContextUsage }) => ({ sessionContextUsage: withNewest(sessionContextUsage, sessionId, measured) }))
      }
      return {
        sessionContextUsage: new Map(),
        sessionAgentEditModes: new Map(),
        hasHydrated: typeof window === 'undefined',

        saveSessionModelSelection: (...choice) => selections().saveSessionModelSelection(...choice),
        getSessionModelSelection: (sessionId) => selections().getSessionModelSelection(sessionId),
        saveSessionAgentSelection: (sessionId, agentName) => selections().saveSessionAgentSelection(sessionId, agentName),
        getSessionAgentSelection: (sessionId) => selections().getSessionAgentSelection(sessionId),
        saveAgentModelForSession: (...choice) => selections().saveAgentModelForSession(...choice),
        getAgentModelForSession: (...agent) => selections().getAgentModelForSession(...agent),
        saveAgentModelVariantForSession: (...choice) => selections().saveAgentModelVariantForSession(...choice),
        getAgentModelVariantForSession: (...model) => selections().getAgentModelVariantForSession(...model),
        getCurrentAgent: (sessionId) => selections().getSessionAgentSelection(sessionId),

        // With 100 tokens held for an answer whose own count is now 0, a limit of 50 gives 100
        // percent, and a limit of 1,000 gives 10.
        getContextUsage(sessionId, contextLimit, outputLimit, messages) {
          const answer = sessionId && contextLimit > 0 ? lastAnswer(messages, sessionId) : null
          if (!answer) return null
          const held = get().sessionContextUsage.get(sessionId) ?? null
          // What was counted for the same answer counts on, under the present limits.
          const tokens = answer.tokens || (held?.lastMessageId === answer.id ? held.totalTokens : 0)
          // An answer without tokens leaves the last measurement standing, even one of an earlier
          // answer.
          if (tokens === 0) return held
          const measured = { ...deriveUsage(tokens, contextLimit, outputLimit), lastMessageId: answer.id }
          // Handing back the held object keeps its identity, so that a view that selects it isn't
          // drawn again for nothing.
          if (isSameContent(held, measured)) return held
          // Setting state during a draw would disturb the views being drawn, so the write waits
          // for a microtask. Several calls may queue the same measurement; `store` compares again
          // and writes it once.
          queueMicrotask(() => store(sessionId, measured))
          return measured
        },

        updateSessionContextUsage(sessionId, contextLimit, outputLimit, messages) {
          const answer = lastAnswer(messages, sessionId)
          if (!answer?.tokens) return
          store(sessionId, { ...deriveUsage(answer.tokens, contextLimit, outputLimit), lastMessageId: answer.id })
        },

        initializeSessionContextUsage(sessionId, ...facts) {
          if (!get().sessionContextUsage.get(sessionId)?.totalTokens) get().updateSessionContextUsage(sessionId, ...facts)
        },

        pollForTokenUpdates(sessionId, messageId, messages, attempts = 10) {
          const check = (left: number) => {
            const info = messages.get(sessionId)?.find((entry) => entry.info.id === messageId)?.info
            // The limits aren't known here, so 0 percent is stored with the tokens; the next
            // getContextUsage with real limits derives the rest.
            if (info?.role === 'assistant' && countTokens(info.tokens) > 0) get().updateSessionContextUsage(sessionId, 0, 0, messages)
            else if (left > 1) setTimeout(() => check(left - 1), tokenCheckInterval)
          }
          if (attempts > 0) setTimeout(() => check(attempts), firstTokenCheck)
        },

        getSessionAgentEditMode(sessionId, agentName, agentMode = 'ask') {
          if (!sessionId || !agentName) return agentMode
          const { sessionAgentEditModes: modes } = get()
          return modes.get(sessionId)?.get(agentName) ?? modes.get(allSessionsKey)?.get(agentName) ?? agentMode
        },

        setSessionAgentEditMode(sessionId, agentName, mode, agentMode = 'ask') {
          // An agent that denies by itself can't be given another mode, and "deny" is no mode to
          // choose.
          if (!sessionId || !agentName || agentMode === 'deny' || !selectableModes.includes(mode)) return
          const modes = new Map(get().sessionAgentEditModes.get(sessionId))
          // The agent's own mode is expressed by having no entry, and a session without entries
          // disappears from the table.
          if (mode === agentMode) modes.delete(agentName)
          else modes.set(agentName, mode)
          set(({ sessionAgentEditModes }) => ({
            sessionAgentEditModes: withNewest(sessionAgentEditModes, sessionId, modes.size > 0 ? modes : undefined),
          }))
        },

        toggleSessionAgentEditMode(sessionId, agentName, agentMode = 'ask') {
          if (agentMode === 'deny') return
          const current = get().getSessionAgentEditMode(sessionId, agentName, agentMode)
          // The current mode may be a stored "deny", which isn't selectable; then the agent's own
          // mode is the starting point. That can't be "deny" after the check above.
          const known = [current, agentMode, selectableModes[0]!].find((mode) => selectableModes.includes(mode))!
          // Wraps round: from "ask" (0) to "allow" (1), and from there, 2 % 2, back to "ask".
          const next = selectableModes[(selectableModes.indexOf(known) + 1) % selectableModes.length]!
          get().setSessionAgentEditMode(sessionId, agentName, next, agentMode)
        },
      }
    },
    {
      name: 'context-store',
      storage: createWindowStorage<StoredContext>({ sessionContextUsage: joinPairs, sessionAgentEditModes: joinPairs }),
      partialize: ({ sessionContextUsage, sessionAgentEditModes }) => ({
        sessionContextUsage: toPairs(sessionContextUsage),
        sessionAgentEditModes: toPairs(sessionAgentEditModes),
      }),
      // Runs also when nothing was stored, hence the empty object. Data that can't be read spreads
      // as undefined and leaves the initial tables, and hasHydrated becomes true in either case.
      merge: (stored, initial) => ({ ...initial, ...storedContext.safeParse(stored ?? {}).data, hasHydrated: true }),
    },
  ),
)

/** No value removes the entry. */
function withNewest<Value>(held: ReadonlyMap<string, Value>, key: string, value: Value | undefined): ReadonlyMap<string, Value> {
  // Setting a key that exists would leave it at its old place, so it is deleted first. The copy
  // gives subscribers a new reference to notice.
  const copy = new Map(held)
  copy.delete(key)
  if (value !== undefined) copy.set(key, value)
  return copy
}
