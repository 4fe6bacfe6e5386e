/*
 * Holds the sent prompts of this window and keeps them in step with a stored record that other
 * windows write, too. Reading and changing both begin with a merge of the window's state, `base`
 * and what is stored now; a change then applies its update, saves, and takes over what was really
 * saved. The setting bindings touch the store alone, so a new scope or limit gets into this record
 * with the next change.
 */
import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import { registerSettingBinding } from '../../runtime/settings/settings-record'
import { registerSessionForgetting } from '../../sync/forget-session'
import {
  type HistoryAttachment,
  type HistorySubmission,
  loadPromptHistory,
  mergePromptHistoryBuckets,
  type PromptHistory,
  type PromptHistoryBuckets,
  savePromptHistory,
} from './prompt-history'

type PromptHistoryActions = {
  appendSubmissions(sessionKey: string, submissions: readonly HistorySubmission[]): void
  clearSession(sessionKey: string): void
  /** What the arrow keys go through in a composer, the oldest first; also what other windows sent. */
  readEntries(runtimeKey: string, sessionKey: string | null): readonly HistorySubmission[]
}

/** A pasted log would push everything else out. */
const longestEntry = 50_000

/** What this window last knew to be stored. */
let base = loadPromptHistory()

export const usePromptHistoryStore = create<PromptHistory & PromptHistoryActions>()(() => ({
  ...base,

  appendSubmissions(sessionKey, submissions) {
    const kept = submissions
      .filter(({ text, attachments }) => (text.trim() || attachments.length > 0) && text.length <= longestEntry)
      .map((submission) => ({ ...submission, attachments: submission.attachments.map((file) => withSession(file, sessionKey)) }))
    if (kept.length === 0) return
    // The key is a JSON array that starts with the runtime key: `["local","/work","a"]` puts the
    // prompts under "local" in the global buckets and under the whole key in the session's. Any
    // other form of key throws here.
    const [runtimeKey] = JSON.parse(sessionKey) as [string]
    change(({ globalBuckets, sessionBuckets }) => ({
      globalBuckets: withEntries(globalBuckets, runtimeKey, kept),
      sessionBuckets: withEntries(sessionBuckets, sessionKey, kept),
    }))
  },

  // The same prompts stay in the global bucket, so they still turn up while the scope is "global".
  clearSession: (sessionKey) => change(({ sessionBuckets: { [sessionKey]: _cleared, ...sessionBuckets } }) => ({ sessionBuckets })),

  readEntries(runtimeKey, sessionKey): readonly HistorySubmission[] {
    const { scope, globalBuckets, sessionBuckets } = catchUp()
    return (scope === 'global' ? globalBuckets[runtimeKey] : sessionBuckets[sessionKey ?? ''])?.entries ?? []
  },
}))

function catchUp(): PromptHistory {
  const { entryLimit, scope, globalBuckets, sessionBuckets } = usePromptHistoryStore.getState()
  const stored = loadPromptHistory()
  const merged = {
    entryLimit,
    scope,
    globalBuckets: mergePromptHistoryBuckets(globalBuckets, base.globalBuckets, stored.globalBuckets),
    sessionBuckets: mergePromptHistoryBuckets(sessionBuckets, base.sessionBuckets, stored.sessionBuckets),
  }
  // Must follow the merge, which needs the former `base` to tell a prompt that another window
  // removed from one that this window has not stored yet.
  base = stored
  usePromptHistoryStore.setState(merged)
  return merged
}

/** What could not be written stays in this window, and goes out with the next change. */
function change(update: (history: PromptHistory) => Partial<PromptHistory>): void {
  const current = catchUp()
  const changed = { ...current, ...update(current) }
  const saved = savePromptHistory(changed)
  // After a failed save `base` lacks the unsaved prompts, so the next merge takes them for this
  // window's own and keeps them.
  if (saved) base = saved
  usePromptHistoryStore.setState(saved ?? changed)
}

/**
 * `findSentFiles` parses this reference to find the session whose messages hold the file, so it
 * must name the session the prompt goes to now.
 */
function withSession(attachment: HistoryAttachment, sessionKey: string): HistoryAttachment {
  return attachment.source === 'sent' ? { ...attachment, reference: sessionKey } : attachment
}

/** A prompt that is sent again moves to the end. */
function withEntries(buckets: PromptHistoryBuckets, key: string, added: HistorySubmission[]): PromptHistoryBuckets {
  // Only the text is compared: the same words with other attachments replace the earlier entry.
  const earlier = (buckets[key]?.entries ?? []).filter((entry) => !added.some(({ text }) => text === entry.text))
  return { ...buckets, [key]: { touchedAt: Date.now(), entries: [...earlier, ...added] } }
}

export function promptHistorySessionKey(runtimeKey: string, directory: string | null | undefined, sessionId: string | null): string | null {
  const folder = normalizePath(directory)
  return runtimeKey && folder && sessionId ? JSON.stringify([runtimeKey, folder, sessionId]) : null
}

registerSessionForgetting('prompt-history', ({ runtimeKey, directory, sessionId }) => {
  const key = promptHistorySessionKey(runtimeKey, directory, sessionId)
  if (key) usePromptHistoryStore.getState().clearSession(key)
})

registerSettingBinding('inputHistoryScope', {
  read: () => usePromptHistoryStore.getState().scope,
  write: (scope) => usePromptHistoryStore.setState({ scope }),
})

registerSettingBinding('inputHistoryLimit', {
  read: () => usePromptHistoryStore.getState().entryLimit,
  write: (entryLimit) => usePromptHistoryStore.setState({ entryLimit }),
})
