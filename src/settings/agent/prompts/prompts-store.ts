import { create } from 'zustand'
import {
  getMagicPromptDefaultTemplate, loadMagicPromptOverrides, type MagicPromptId, type MagicPromptOverrides, resetAllMagicPrompts,
  resetMagicPromptOverride, saveMagicPromptOverride,
} from '../../../config/magic-prompts'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../../runtime/switch-reset'
import { withoutKeys } from '../../../sync/same-content'
import { askBeforeUnload } from '../kit/item-edits'

type PromptTexts = Readonly<Record<string, string>>

type MagicPromptsState = {
  selectedPromptId: string
  /** The user's texts, by id. Null: not known. */
  overrides: PromptTexts | null
  hasFailed: boolean
  /** What is typed and not saved. It outlives the page. */
  drafts: PromptTexts
}

const nothingKnown = { overrides: null, hasFailed: false, drafts: {} }

export const useMagicPromptsStore = create<MagicPromptsState>()(() => ({ selectedPromptId: '', ...nothingKnown }))

const { getState, setState } = useMagicPromptsStore

export function selectMagicPrompt(selectedPromptId: string): void {
  setState({ selectedPromptId })
}

export async function loadMagicPrompts(): Promise<void> {
  const runtime = captureRuntime()
  try {
    const overrides = await loadMagicPromptOverrides()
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

export function typeMagicPrompt(id: MagicPromptId, text: string): void {
  setState(({ overrides, drafts }) => {
    return { drafts: overrides && text === savedMagicPrompt(overrides, id) ? withoutKeys(drafts, [id]) : { ...drafts, [id]: text } }
  })
}

export function undoMagicPrompt(id: MagicPromptId): void {
  setState(({ drafts }) => ({ drafts: withoutKeys(drafts, [id]) }))
}

/** A text like the built-in one isn't kept: it would stay behind when that one gets better. Fails with a text for the user. */
export async function saveMagicPrompt(id: MagicPromptId): Promise<void> {
  const text = getState().drafts[id]
  if (text === undefined) return
  take(text === getMagicPromptDefaultTemplate(id) ? await resetMagicPromptOverride(id) : await saveMagicPromptOverride(id, text))
  // Somebody may have gone on typing.
  if (getState().drafts[id] === text) undoMagicPrompt(id)
}

export async function resetMagicPrompt(id: MagicPromptId): Promise<void> {
  take(await resetMagicPromptOverride(id))
  undoMagicPrompt(id)
}

export async function resetEveryMagicPrompt(): Promise<void> {
  take(await resetAllMagicPrompts())
  setState({ drafts: {} })
}

function take({ overrides }: MagicPromptOverrides): void {
  setState({ overrides })
}

registerRuntimeReset('middle-caches', () => setState(nothingKnown))
askBeforeUnload(() => Object.keys(getState().drafts).length > 0)
