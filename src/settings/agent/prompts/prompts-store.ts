import { create } from 'zustand'
import { ChangedElsewhere } from '../../../config/catalogues/edited-texts'
import {
  getMagicPromptDefaultTemplate,
  type MagicPromptId,
  type MagicPromptOverrides,
  readMagicPromptOverrides,
  resetAllMagicPrompts,
  resetMagicPromptOverride,
  saveMagicPromptOverride,
} from '../../../config/magic-prompts'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../../runtime/switch-reset'

type PromptTexts = Readonly<Record<string, string>>

type MagicPromptsState = {
  selectedPromptId: string
  /** The user's texts, by id. Null: not known. */
  overrides: PromptTexts | null
  hasFailed: boolean
}

const nothingKnown = { overrides: null, hasFailed: false }

export const useMagicPromptsStore = create<MagicPromptsState>()(() => ({ selectedPromptId: '', ...nothingKnown }))

const { setState } = useMagicPromptsStore

export function selectMagicPrompt(selectedPromptId: string): void {
  setState({ selectedPromptId })
}

export async function loadMagicPrompts(): Promise<void> {
  const runtime = captureRuntime()
  try {
    const { overrides } = await readMagicPromptOverrides()
    if (runtime.isCurrent()) setState({ overrides, hasFailed: false })
  } catch (error) {
    if (!runtime.isCurrent()) return
    console.warn('Failed to load magic prompts:', error)
    setState({ hasFailed: true })
  }
}

/** The text that is used, the user's or the built-in one. */
export function savedMagicPrompt(overrides: PromptTexts, id: MagicPromptId): string {
  return overrides[id] ?? getMagicPromptDefaultTemplate(id)
}

/**
 * `before`: the text that was changed. A text like the built-in one isn't kept: it would stay behind when that one gets better. Fails
 * with a text for the user.
 */
export async function saveMagicPrompt(id: MagicPromptId, text: string, before: string): Promise<void> {
  const runtime = captureRuntime()
  const { overrides } = await readMagicPromptOverrides()
  runtime.assertCurrent()
  if (savedMagicPrompt(overrides, id).trim() !== before.trim()) {
    setState({ overrides })
    throw new ChangedElsewhere(id)
  }
  take(text === getMagicPromptDefaultTemplate(id) ? await resetMagicPromptOverride(id) : await saveMagicPromptOverride(id, text))
}

export async function resetMagicPrompt(id: MagicPromptId): Promise<void> {
  take(await resetMagicPromptOverride(id))
}

export async function resetEveryMagicPrompt(): Promise<void> {
  take(await resetAllMagicPrompts())
}

function take({ overrides }: MagicPromptOverrides): void {
  setState({ overrides })
}

registerRuntimeReset('caches', () => setState(nothingKnown))
