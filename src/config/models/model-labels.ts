/*
 * Turns a model into a label for display and cuts it to a length on request. The provider's own
 * name wins; without one the id is split into words, each word gets its spelling, and only then
 * are family names joined to their versions and endings put in parentheses. That order matters,
 * because the later steps compare words in their finished spelling, such as GPT or Reasoning.
 */
import { capitalize } from '../../lib/capitalize'

// Readable names for models: the one the provider gives, else one made from the model's id.

type LabelOptions = { maxLength?: number; fallbackLabel?: string }
type NamedModel = { id?: string; modelID?: string; name?: string }
type ModelOwner = { models?: readonly NamedModel[] | Readonly<Record<string, NamedModel>> }

/**
 * A name or id of blanks counts as missing. The id of the found model goes before `fallbackId`,
 * and `maxLength` cuts the label but not `fallbackLabel`.
 */
export function formatModelLabel(model: NamedModel | null | undefined, fallbackId?: string, options: LabelOptions = {}): string {
  const name = model?.name?.trim()
  const id = model?.id?.trim() || fallbackId?.trim()
  const label = name || (id && formatModelId(id))
  return label ? truncateLabel(label, options.maxLength) : (options.fallbackLabel ?? '')
}

export function getModelDisplayName(provider: ModelOwner | undefined, modelId: string | undefined, options?: LabelOptions): string {
  const id = modelId?.trim()
  return formatModelLabel(id ? findNamedModel(provider?.models, id) : undefined, id, options)
}

export function getModelLabelOrFallback(provider: ModelOwner | undefined, modelId: string | undefined, fallbackLabel = ''): string {
  return getModelDisplayName(provider, modelId, { fallbackLabel })
}

function findNamedModel(models: ModelOwner['models'], id: string): NamedModel | undefined {
  // In a record the key is the id; `hasOwn` keeps an id such as "constructor" from finding an
  // inherited property.
  if (!isList(models)) return models && Object.hasOwn(models, id) ? models[id] : undefined
  // Two passes, so that a match by `id` further down the list still beats an earlier match by
  // `modelID`.
  return models.find((model) => model.id?.trim() === id) ?? models.find((model) => model.modelID?.trim() === id)
}

function isList(models: ModelOwner['models']): models is readonly NamedModel[] {
  return Array.isArray(models)
}

export function truncateLabel(text: string, maxLength?: number): string {
  // Zero, a negative number and no length at all mean no limit.
  if (!maxLength || maxLength < 0 || text.length <= maxLength) return text
  // The dots count towards the length: at 8, five characters and three dots remain. At 3 or less
  // there is no room for both.
  return maxLength <= 3 ? text.slice(0, maxLength) : `${text.slice(0, maxLength - 3)}...`
}

// ---- names made from ids

/** Words that are written in a way of their own. */
const spellings: Record<string, string> = {
  ai: 'AI',
  api: 'API',
  ernie: 'ERNIE',
  glm: 'GLM',
  gpt: 'GPT',
  it: 'IT',
  lfm: 'LFM',
  lm: 'LM',
  oss: 'OSS',
  pdf: 'PDF',
  rp: 'RP',
  slerp: 'SLERP',
  tars: 'TARS',
  ui: 'UI',
  vl: 'VL',
  vlm: 'VLM',
  aion: 'Aion',
  anthropic: 'Anthropic',
  chatgpt: 'ChatGPT',
  claude: 'Claude',
  codex: 'Codex',
  codestral: 'Codestral',
  command: 'Command',
  deepseek: 'DeepSeek',
  gemini: 'Gemini',
  gemma: 'Gemma',
  grok: 'Grok',
  hunyuan: 'Hunyuan',
  kimi: 'Kimi',
  llama: 'Llama',
  minimax: 'MiniMax',
  mistral: 'Mistral',
  mixtral: 'Mixtral',
  nemotron: 'Nemotron',
  openai: 'OpenAI',
  qwen: 'Qwen',
  rekaai: 'RekaAI',
}

/** "openai/gpt-oss-120b:free" reads "GPT-OSS 120B (free)". */
export function formatModelId(id: string): string {
  const name = id.trim().replace(/^~/, '').replace(/^.*\//s, '')
  const colon = name.lastIndexOf(':')
  const hasSuffix = colon > 0 && colon < name.length - 1
  const label = formatWords(splitWords(hasSuffix ? name.slice(0, colon) : name))
  const suffix = hasSuffix ? formatSuffix(name.slice(colon + 1)) : ''
  return suffix ? `${label} (${suffix})` : label
}

function formatSuffix(text: string): string {
  const suffix = text.trim().toLowerCase()
  // The suffix follows the last colon and so holds none itself, which ends this recursion after
  // one step.
  return suffix === 'free' || suffix === 'thinking' ? suffix : formatModelId(suffix)
}

function splitWords(name: string): string[] {
  const words = name
    .replace(/([a-z\d])(?=[A-Z])/g, '$1-')
    .split(/[-_\s]+/)
    .filter(Boolean)
  const joined: string[] = []
  for (let index = 0; index < words.length; index += 1) {
    const [word = '', next = '', afterNext = ''] = words.slice(index)
    // 2025, 08 and 05 become one word again, and the extra step of 2 skips the parts used.
    if (/^(19|20)\d\d$/.test(word) && /^\d\d$/.test(next) && /^\d\d$/.test(afterNext)) {
      joined.push(`${word}-${next}-${afterNext}`)
      index += 2
    } else if (/^\d$/.test(word) && /^\d$/.test(next)) {
      // Only single digits pair up: 4 and 5 read 4.5, while 4 and 32k stay apart.
      joined.push(`${word}.${next}`)
      index += 1
    } else {
      joined.push(word)
    }
  }
  return joined
}

function formatWord(word: string): string {
  const lower = word.toLowerCase()
  if (Object.hasOwn(spellings, lower)) return spellings[lower] ?? word
  const qwenVersion = /^qwen(\d+(?:\.\d+)?)$/.exec(lower)?.[1]
  if (qwenVersion) return `Qwen${qwenVersion}`
  // Must come before the rule for a letter with digits, which would turn o3 into O3. In the same
  // way 4o has its rule ahead of the one for sizes.
  if (/^o\d/.test(lower)) return lower
  if (/^v\d/.test(lower)) return lower.toUpperCase()
  if (/^\d+[on]$/.test(lower)) return lower
  // Versions such as r1 and k2, sizes such as 70b, 8x7b and 1.5b.
  if (/^[a-z]\d+[a-z]?$/.test(lower) || /^\d+\.\d+[a-z]$/.test(lower)) return lower.toUpperCase()
  // Only the letters at the end change, so 8x7b keeps its small x: 8x7B.
  if (/^\d+(x\d+)?[a-z]+$/.test(lower)) return lower.replace(/[a-z]+$/, (unit) => unit.toUpperCase())
  return capitalize(lower)
}

const isoDate = /^\d{4}-\d\d-\d\d$/

function formatWords(raw: string[]): string {
  const words = joinFamilyName(raw.map(formatWord))
  const last = words.at(-1) ?? ''
  // Both endings count only as the last words; a date in the middle stays without parentheses.
  if (last === 'Reasoning' && words.at(-2) === 'Non') words.splice(-2, 2, '(Non-Reasoning)')
  else if (isoDate.test(last)) words.splice(-1, 1, `(${last})`)
  return words.join(' ')
}

/** Families that are written together with their version, and what stands between the two. */
function joinFamilyName(words: string[]): string[] {
  const [family = '', version = '', ...rest] = words
  // A digit at the start is enough, so 4o and 40B count as versions.
  const isNumbered = /^\d/.test(version)
  if (family === 'GPT' && (isNumbered || version === 'OSS')) return [`GPT-${version}`, ...rest]
  if (family === 'GLM' && isNumbered) return [`GLM-${version}`, ...rest]
  if ((family === 'LFM' || family === 'Qwen') && isNumbered) return [`${family}${version}`, ...rest]
  return words
}
