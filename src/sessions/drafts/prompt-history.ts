import { z } from 'zod'
import { settings } from '../../contract/settings'
import { readText, removeText, writeText } from '../../runtime/browser-storage'

// The prompts that were sent, as all windows of this browser keep them together.

const historyAttachment = z.object({
  key: z.string(),
  source: z.enum(['file-url', 'vscode-file', 'sent']),
  /** Where the file lies. "sent": in a message of the session of this key. */
  reference: z.string(),
  filename: z.string(),
  mimeType: z.string(),
  size: z.number(),
})
const historySubmission = z.object({ text: z.string(), attachments: z.array(historyAttachment), submittedAt: z.number() })

/** A file is kept by where it lies, never by its content. */
export type HistoryAttachment = z.output<typeof historyAttachment>
export type HistorySubmission = z.output<typeof historySubmission>

/** `entries`: the oldest first. */
export type PromptHistoryBucket = { touchedAt: number; entries: HistorySubmission[] }
export type PromptHistoryBuckets = Readonly<Record<string, PromptHistoryBucket>>

export type PromptHistory = {
  entryLimit: number
  /** Which buckets the arrow keys go through. */
  scope: 'global' | 'session'
  /** By server. */
  globalBuckets: PromptHistoryBuckets
  sessionBuckets: PromptHistoryBuckets
}

export const promptHistoryStorageKey = 'morvalen.promptHistory.v1'

const keptBuckets = 50
/** Drafts share the browser's storage, and matter more. */
const longestRecord = 1_000_000

const entries = z.array(z.unknown()).transform((list) => list.flatMap((entry) => historySubmission.safeParse(entry).data ?? []))
const buckets = z.record(z.string(), z.object({ touchedAt: z.number(), entries }).catch({ touchedAt: 0, entries: [] })).default({})
const storedHistory = z.object({
  version: z.literal(1),
  entryLimit: settings.inputHistoryLimit.schema.catch(settings.inputHistoryLimit.initial),
  scope: z.enum(['global', 'session']).catch(settings.inputHistoryScope.initial),
  global: buckets,
  session: buckets,
})

export function loadPromptHistory(): PromptHistory {
  const { entryLimit, scope, global, session } = storedHistory.safeParse(readStored()).data ?? storedHistory.parse({ version: 1 })
  return limitHistory({ entryLimit, scope, globalBuckets: global, sessionBuckets: session }, entryLimit)
}

function readStored(): unknown {
  try {
    return JSON.parse(readText(promptHistoryStorageKey) ?? 'null')
  } catch {
    removeText(promptHistoryStorageKey)
    return null
  }
}

/** Answers the history as it was stored: shorter where the storage is full. Null when the storage takes nothing at all. */
export function savePromptHistory(history: PromptHistory): PromptHistory | null {
  const whole = limitHistory(history, history.entryLimit)
  if (write(whole)) return whole
  for (let room = longestRecord; room > 0; room = Math.floor(room / 2)) {
    const shorter = fitInto(room, whole)
    if (write(shorter)) return shorter
  }
  return null
}

function write({ entryLimit, scope, globalBuckets: global, sessionBuckets: session }: PromptHistory): boolean {
  const text = JSON.stringify({ version: 1, entryLimit, scope, global, session })
  return text.length <= longestRecord && writeText(promptHistoryStorageKey, text)
}

/** The oldest prompts go first, and before them those of the lists that the arrow keys don't go through. */
function fitInto(room: number, history: PromptHistory): PromptHistory {
  const kinds = ['globalBuckets', 'sessionBuckets'] as const
  const inUse = history.scope === 'global' ? 'globalBuckets' : 'sessionBuckets'
  const all = kinds.flatMap((kind) =>
    Object.entries(history[kind]).flatMap(([key, { touchedAt, entries: list }]) => list.map((entry) => ({ kind, key, touchedAt, entry }))),
  )
  // Of those that were sent in the same moment, too, the last comes first.
  all
    .reverse()
    .sort((one, other) => Number(other.kind === inUse) - Number(one.kind === inUse) || other.entry.submittedAt - one.entry.submittedAt)
  const kept: Record<(typeof kinds)[number], Record<string, PromptHistoryBucket>> = { globalBuckets: {}, sessionBuckets: {} }
  // What stands around the lists.
  let length = 100
  for (const { kind, key, touchedAt, entry } of all) {
    length += JSON.stringify(entry).length + 1
    // A new list costs its key, its time and some signs, too.
    if (!kept[kind][key]) length += JSON.stringify(key).length + 50
    if (length > room) break
    const list = (kept[kind][key] ??= { touchedAt, entries: [] })
    list.entries.unshift(entry)
  }
  return { ...history, ...kept }
}

function limitHistory(history: PromptHistory, limit: number): PromptHistory {
  const cut = (all: PromptHistoryBuckets) => {
    const kept = Object.entries(all)
      .filter(([, bucket]) => limit > 0 && bucket.entries.length > 0)
      .sort(([, one], [, other]) => other.touchedAt - one.touchedAt)
      .slice(0, keptBuckets)
    return Object.fromEntries(kept.map(([key, bucket]) => [key, { ...bucket, entries: bucket.entries.slice(-limit) }]))
  }
  return { ...history, globalBuckets: cut(history.globalBuckets), sessionBuckets: cut(history.sessionBuckets) }
}

/** Joins this window's buckets with those that are stored now. `base`: what this window last knew to be stored. */
export function mergePromptHistoryBuckets(
  local: PromptHistoryBuckets,
  base: PromptHistoryBuckets,
  incoming: PromptHistoryBuckets,
): PromptHistoryBuckets {
  const merged = { ...local }
  const textsOf = (list: HistorySubmission[] = []) => new Set(list.map((entry) => JSON.stringify(entry)))
  for (const key of new Set([...Object.keys(base), ...Object.keys(incoming)])) {
    const [own, known, stored] = [local[key], base[key], incoming[key]]
    if (JSON.stringify(known) === JSON.stringify(stored)) continue
    if (!stored) {
      delete merged[key]
      continue
    }
    const [knownTexts, storedTexts] = [textsOf(known?.entries), textsOf(stored.entries)]
    const kept = (own?.entries ?? []).filter((entry) => !knownTexts.has(JSON.stringify(entry)) || storedTexts.has(JSON.stringify(entry)))
    const keptTexts = textsOf(kept)
    const added = stored.entries.filter((entry) => !knownTexts.has(JSON.stringify(entry)) && !keptTexts.has(JSON.stringify(entry)))
    const joined = [...kept, ...added].sort((one, other) => one.submittedAt - other.submittedAt)
    merged[key] = { touchedAt: Math.max(stored.touchedAt, own?.touchedAt ?? 0), entries: joined }
  }
  return merged
}
