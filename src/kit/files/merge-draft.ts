import type { FileVersion } from '../../contract/files'
import type { FileDraft } from './drafts-store'
import { type Clash, mergeTexts } from './merge-texts'
import type { TextForm } from './text-form'

export type DiskText = { text: string; form: TextForm; version?: FileVersion }

/**
 * Unsaved text with what others have written into its file. An agent often works in the same one: what it changes in other lines
 * than the user belongs to the text at once. About the rest the user decides, and until then the text can't be saved. Null: nobody
 * knows what the unsaved text began as.
 */
export function mergeDraft(draft: FileDraft, { text: theirs, form, version }: DiskText): { draft: FileDraft; clashes: Clash[] } | null {
  if (theirs === draft.sent) return { draft: { ...draft, base: theirs, form, version, sent: undefined }, clashes: [] }
  const isOfThisVersion = isSameVersion(draft.version, version)
  const begun = draft.base ?? (isOfThisVersion ? theirs : undefined)
  if (begun === undefined) return null
  const { text, base, clashes } = mergeTexts(begun, draft.text, theirs)
  const isUnchanged = text === draft.text && base === draft.base && (isOfThisVersion || clashes.length > 0)
  if (isUnchanged) return { draft, clashes }
  return { draft: { ...draft, text, base, ...(clashes.length === 0 && { form, version }) }, clashes }
}

export function isSameVersion(one: FileVersion | undefined, other: FileVersion | undefined): boolean {
  return one?.size === other?.size && one?.mtimeMs === other?.mtimeMs
}
