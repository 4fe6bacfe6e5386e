import { create } from 'zustand'
import type { ActiveEditorFile } from '../../runtime/apis'
import { isSameContent } from '../../sync/same-content'
import type { AttachedFile } from '../attachments/attached-file'
import { type DraftIdentity, draftKey } from './composer-drafts'
import { isOnlyOnServer } from '../../runtime/opencode/sent-files'
import { dataUrlByteSize } from '../attachments/data-url'

/** A text that another part of the window puts into a composer. It comes behind what the user has written there. */
export type Handoff = {
  text: string
  /** The agent reads it with the text, and the user doesn't see it. */
  hidden?: readonly string[]
  /** It takes the place of the one that was handed over before, if that still stands there untouched. */
  replacesLast?: boolean
}

type RestoredFile = { url: string; mimeType: string; filename: string }

/** `takesWords`: what is written goes out behind it. */
type PresetSubmit = { presetText: string; takesWords?: boolean }

type ComposerInput = {
  /** By draft key, in the order in which they came. The composer's text takes them as soon as nobody types. */
  handoffs: ReadonlyMap<string, readonly Handoff[]>
  pendingPresetSubmit: PresetSubmit | null
  /** What goes out beside the text, by draft key; never an empty list. */
  attachments: ReadonlyMap<string, AttachedFile[]>
  /** Those of a message that is being written, while an earlier one shows in its place. */
  setAside: ReadonlyMap<string, AttachedFile[]>
  /** The file open in the editor that shows this window. */
  activeEditorFile: ActiveEditorFile | null
}

type Actions = {
  handOver(identity: DraftIdentity, handoff: Handoff): void
  takeHandoffs(identity: DraftIdentity): readonly Handoff[]
  requestPresetSubmit(presetText: string, options?: Pick<PresetSubmit, 'takesWords'>): void
  consumePendingPresetSubmit(): PresetSubmit | null

  setAttachedFiles(identity: DraftIdentity, files: AttachedFile[]): void
  /** Adds those that the draft does not have. */
  addAttachedFiles(identity: DraftIdentity, files: readonly AttachedFile[]): void
  moveAttachedFiles(from: DraftIdentity, to: DraftIdentity): void
  /** All that the draft has; or they come back. */
  setFilesAside(identity: DraftIdentity, isAside: boolean): void
  /** In whichever draft it is. */
  replaceAttachedFile(id: string, files: readonly AttachedFile[]): void
  /** What was made of one document goes together. */
  removeAttachedFile(id: string): void
  setActiveEditorFile(file: ActiveEditorFile | null): void
}

const noFiles: AttachedFile[] = []

/** What the composers will send besides their texts, and what other parts of the application put into them. */
export const useComposerInputStore = create<ComposerInput & Actions>()((set, get) => ({
  handoffs: new Map(),
  pendingPresetSubmit: null,
  attachments: new Map(),
  setAside: new Map(),
  activeEditorFile: null,

  handOver(identity, handoff) {
    const key = draftKey(identity)
    set(({ handoffs }) => ({ handoffs: withList(handoffs, key, [...(handoffs.get(key) ?? []), handoff]) }))
  },

  takeHandoffs(identity) {
    const key = draftKey(identity)
    const taken = get().handoffs.get(key) ?? []
    if (taken.length > 0) set(({ handoffs }) => ({ handoffs: withList(handoffs, key, []) }))
    return taken
  },

  requestPresetSubmit: (presetText, options) => set({ pendingPresetSubmit: { presetText, ...options } }),

  consumePendingPresetSubmit() {
    const { pendingPresetSubmit } = get()
    if (pendingPresetSubmit) set({ pendingPresetSubmit: null })
    return pendingPresetSubmit
  },

  // ---- attachments

  setAttachedFiles(identity, files) {
    if (files.length + selectAttachedFiles(get(), identity).length === 0) return
    set(({ attachments }) => ({ attachments: withList(attachments, draftKey(identity), files) }))
  },

  addAttachedFiles(identity, files) {
    const held = selectAttachedFiles(get(), identity)
    const known = [...held, ...(get().setAside.get(draftKey(identity)) ?? [])]
    const missing = files.filter(({ id }) => !known.some((file) => file.id === id))
    if (missing.length > 0) get().setAttachedFiles(identity, [...held, ...missing])
  },

  moveAttachedFiles(from, to) {
    if (draftKey(from) === draftKey(to)) return
    get().setFilesAside(from, false)
    get().addAttachedFiles(to, selectAttachedFiles(get(), from))
    get().setAttachedFiles(from, [])
  },

  setFilesAside(identity, isAside) {
    const key = draftKey(identity)
    set(({ attachments, setAside }) => {
      const files = [...(setAside.get(key) ?? []), ...(attachments.get(key) ?? [])]
      return { attachments: withList(attachments, key, isAside ? [] : files), setAside: withList(setAside, key, isAside ? files : []) }
    })
  },

  replaceAttachedFile(id, files) {
    const [key, list] = findHolder(get(), id) ?? []
    if (!key || !list) return
    const replaced = list.flatMap((file) => (file.id === id ? files : file))
    set(({ attachments }) => ({ attachments: withList(attachments, key, replaced) }))
  },

  removeAttachedFile(id) {
    const [key, list] = findHolder(get(), id) ?? []
    if (!key || !list) return
    const { sourceDocumentId } = list.find((file) => file.id === id)!
    const kept = list.filter((file) => (sourceDocumentId ? file.sourceDocumentId !== sourceDocumentId : file.id !== id))
    set(({ attachments }) => ({ attachments: withList(attachments, key, kept) }))
  },

  setActiveEditorFile(file) {
    if (!isSameContent(get().activeEditorFile, file)) set({ activeEditorFile: file })
  },
}))

/** The same list until it changes. */
export function selectAttachedFiles({ attachments }: Pick<ComposerInput, 'attachments'>, identity: DraftIdentity): AttachedFile[] {
  return attachments.get(draftKey(identity)) ?? noFiles
}

function findHolder({ attachments }: ComposerInput, id: string): [string, AttachedFile[]] | undefined {
  return [...attachments].find(([, files]) => files.some((file) => file.id === id))
}

export function newAttachmentId(): string {
  return `${Date.now()}-${Math.random().toString(36).slice(2)}`
}

/** An attachment that refers to something that is stored already. A chip stands for what the server alone has: see `finishChips`. */
export function toRestoredAttachment({ url, mimeType, filename }: RestoredFile): AttachedFile {
  return {
    id: `restored-${newAttachmentId()}`,
    file: new File([], filename, { type: mimeType }),
    dataUrl: url,
    mimeType,
    filename,
    size: dataUrlByteSize(url),
    source: 'local',
    serverPath: url,
    ...(isOnlyOnServer(url) && { isConverting: true }),
  }
}

function withList<List extends readonly unknown[]>(lists: ReadonlyMap<string, List>, key: string, list: List): ReadonlyMap<string, List> {
  const changed = new Map(lists)
  if (list.length > 0) changed.set(key, list)
  else changed.delete(key)
  return changed
}
