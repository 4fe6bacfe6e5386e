/*
 * Keeps the one plugin draft in the plugins store and turns its text fields into checked values.
 * Draft and selection move together: starting selects the empty id, discarding clears both. Option
 * text goes through a single parser, shared by the checks and by the code that writes, and stored
 * entries are turned back into the same text form for editing. Loading the module also registers a
 * check for unsaved text.
 */
import { type PluginDraft, type PluginEntry, usePluginsStore } from '../../../config/catalogues/plugins-store'
import { pluginFileName } from '../../../contract/config'
import type { TranslationKey } from '../../../i18n/translate'
import { isRecord } from '../../../lib/is-record'
import { parseJson } from '../../../lib/parse-json'
import { askBeforeUnload } from '../kit/editing/item-edits'

/** Stands for the plugin that is being written: no stored one has an empty id. */
export const draftId = ''

const emptyDraft: PluginDraft = { mode: 'entry', scope: 'user', spec: '', optionsJson: '', fileName: '', content: '' }

/** Goes on with the one that was begun. */
export function startPluginDraft(): void {
  const { draft, setDraft, setSelected } = usePluginsStore.getState()
  if (!draft) setDraft(emptyDraft)
  setSelected(draftId)
}

export function editPluginDraft(changes: Partial<PluginDraft>): void {
  const { draft, setDraft } = usePluginsStore.getState()
  // Without a draft the change is dropped, so a late edit after a discard can't bring half a draft
  // back.
  if (draft) setDraft({ ...draft, ...changes })
}

export function isPluginDraftBegun(draft: PluginDraft | null): boolean {
  // Mode and scope don't count, so switching a fresh draft to a file leaves it unbegun. A single
  // space does count, as the texts aren't trimmed here.
  return draft !== null && [draft.spec, draft.optionsJson, draft.fileName, draft.content].some((text) => text !== '')
}

/** A draft in which nothing was written goes when another plugin is chosen. */
export function choosePlugin(id: string): void {
  const { draft, setDraft, setSelected } = usePluginsStore.getState()
  // Choosing the draft itself must not drop it, even while it is still blank.
  if (id !== draftId && !isPluginDraftBegun(draft)) setDraft(null)
  setSelected(id)
}

/** By which the unsaved changes of a plugin are known. */
export const pluginEditsOf = (directory: string | null, id: string) => ['plugin', directory, id]

export function discardPluginDraft(): void {
  const { setDraft, setSelected } = usePluginsStore.getState()
  setDraft(null)
  setSelected(null)
}

/**
 * Missing options become empty text, which readOptions reads as null again.
 */
function formatOptions(options: unknown): string {
  return options === undefined || options === null ? '' : JSON.stringify(options, null, 2)
}

/** Null: none. Undefined: the text is no JSON object. */
export function readOptions(text: string): Record<string, unknown> | null | undefined {
  if (!text.trim()) return null
  const options = parseJson(text)
  return isRecord(options) ? options : undefined
}

export function findEntryProblem({ spec, optionsJson }: Pick<PluginDraft, 'spec' | 'optionsJson'>): TranslationKey | null {
  if (!spec.trim()) return 'settings.plugins.validation.specRequired'
  // Compared with undefined and not tested for falsiness: blank text gives null, which is allowed,
  // while "{" gives undefined and is a problem.
  return readOptions(optionsJson) === undefined ? 'settings.plugins.validation.options' : null
}

export function findDraftProblem(draft: PluginDraft): TranslationKey | null {
  if (draft.mode === 'entry') return findEntryProblem(draft)
  // Tested without outer spaces, just as createPlugin trims the name before it writes.
  if (!pluginFileName.test(draft.fileName.trim())) return 'settings.plugins.validation.fileName'
  return draft.content.trim() ? null : 'settings.plugins.validation.content'
}

export type StoredEntryValues = Pick<PluginDraft, 'spec' | 'optionsJson' | 'scope'>

export function readEntryValues({ spec, options, scope }: PluginEntry): StoredEntryValues {
  return { spec, optionsJson: formatOptions(options), scope }
}

// Passed as a function, so the draft is read when the question arises and not when the module
// loads.
askBeforeUnload(() => isPluginDraftBegun(usePluginsStore.getState().draft))
