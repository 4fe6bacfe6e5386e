import { isRecord } from '../lib/is-record'
import { captureRuntime } from '../runtime/runtime-guard'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { requestConfig } from './config-requests'
import { gitPrompts } from './magic-prompts/git'
import { planningPrompts } from './magic-prompts/planning'
import { sessionPrompts } from './magic-prompts/sessions'

// The texts with which the application asks agents and small models for work. The user can replace each; the server keeps
// these overrides.

const prompts = { ...gitPrompts, ...planningPrompts, ...sessionPrompts }

export type MagicPromptId = keyof typeof prompts

export type MagicPromptDefinition = {
  id: MagicPromptId
  /** The built-in text. `{{name}}` stands for a value. */
  template: string
  placeholders: { key: string }[]
}

type Overrides = Readonly<Record<string, string>>
export type MagicPromptOverrides = { version: number; overrides: Overrides }

function isMagicPromptId(id: string): id is MagicPromptId {
  return Object.hasOwn(prompts, id)
}

export function getMagicPromptDefinition(id: string): MagicPromptDefinition {
  if (!isMagicPromptId(id)) throw new Error(`Unknown magic prompt id: ${id}`)
  const { template, placeholders } = prompts[id]
  return { id, template, placeholders: placeholders.map((key) => ({ key })) }
}

export function getMagicPromptDefaultTemplate(id: string): string {
  return getMagicPromptDefinition(id).template
}

// ---- the user's texts

/** Null: not read from this server yet. */
let overrides: Overrides | null = null
let loading: Promise<Overrides> | null = null

/** Asks the server once. */
function loadMagicPromptOverrides(): Promise<Overrides> {
  if (overrides) return Promise.resolve(overrides)
  const load =
    loading ??
    readMagicPromptOverrides()
      .then((answer) => overrides ?? answer.overrides)
      .finally(() => {
        if (loading === load) loading = null
      })
  loading = load
  return load
}

/** As they are now: other windows change them, too. */
export function readMagicPromptOverrides(): Promise<MagicPromptOverrides> {
  return request('GET', '')
}

export function saveMagicPromptOverride(id: MagicPromptId, text: string): Promise<MagicPromptOverrides> {
  return request('PUT', `/${encodeURIComponent(id)}`, { text })
}

export function resetMagicPromptOverride(id: MagicPromptId): Promise<MagicPromptOverrides> {
  return request('DELETE', `/${encodeURIComponent(id)}`)
}

export function resetAllMagicPrompts(): Promise<MagicPromptOverrides> {
  return request('DELETE', '')
}

let newestRequest = 0
let newestAnswer = 0

/** Every call answers all overrides. Those of an earlier call than the last one that was answered are outdated. */
async function request(method: string, path: string, body?: object): Promise<MagicPromptOverrides> {
  newestRequest += 1
  const number = newestRequest
  const answer = await requestConfig(`/api/magic-prompts${path}`, { method, body })
  const told = normalizeMagicPromptOverrides(answer)
  if (number > newestAnswer) {
    newestAnswer = number
    overrides = told
  }
  return { version: isRecord(answer) && typeof answer.version === 'number' ? answer.version : 1, overrides: told }
}

registerRuntimeReset('caches', () => {
  overrides = null
  loading = null
})

/** These prompts were one text once: its first line is what shows now, the rest are the instructions. */
const splitPrompts = ['git.commit.generate', 'git.pr.generate']

export function normalizeMagicPromptOverrides(answer: unknown): Overrides {
  const given = isRecord(answer) && isRecord(answer.overrides) ? answer.overrides : {}
  const texts: Record<string, string> = {}
  for (const [id, text] of Object.entries(given)) if (typeof text === 'string') texts[id] = text
  for (const id of splitPrompts) {
    const [first = '', ...rest] = texts[id]?.split('\n') ?? []
    const parts = { [`${id}.visible`]: first.trim(), [`${id}.instructions`]: rest.join('\n').trim() }
    for (const [part, text] of Object.entries(parts)) if (text) texts[part] ??= text
  }
  return texts
}

// ---- using them

/** The user's text, as far as it has been read; else the built-in one. */
function getMagicPromptText(id: MagicPromptId): string {
  return overrides?.[id] ?? getMagicPromptDefaultTemplate(id)
}

/** The text with its values. A value that nobody gives is empty. */
export async function renderMagicPrompt(id: MagicPromptId, values: Readonly<Record<string, string>> = {}): Promise<string> {
  const runtime = captureRuntime()
  // The built-in texts are better than none.
  await loadMagicPromptOverrides().catch((error: unknown) => {
    if (runtime.isCurrent()) console.warn('Failed to load magic prompts:', error)
  })
  return getMagicPromptText(id).replace(/\{\{\s*(\w+)\s*\}\}/g, (_placeholder, name: string) => {
    return Object.hasOwn(values, name) ? (values[name] ?? '') : ''
  })
}
