import { create } from 'zustand'
import { toFileUrl } from '../../lib/paths'
import type { ActiveEditorFile } from '../../runtime/apis'
import { isSameContent } from '../../sync/same-content'
import type { AttachedFile, SyntheticPart } from '../attachments/attached-file'
import { type DraftIdentity, draftKey } from './composer-drafts'
import { dataUrlByteSize } from '../attachments/data-url'

/** Text and files that go back into one composer. */
export type PendingComposerRestore = { target: DraftIdentity; text: string; files: RestoredFile[] }
export type RestoredFile = { url: string; mimeType: string; filename: string }

/** How the composer merges the text. */
export type PendingInputMode = 'replace' | 'append' | 'append-inline'

type Handoffs = {
  pendingComposerRestore: PendingComposerRestore | null
  pendingInputText: string | null
  pendingInputMode: PendingInputMode
  /** The composer that is meant; null: the one that asks without a key. */
  pendingInputTarget: string | null
  /** Hidden parts of the next message: of the composer without a key, and by composer key. */
  pendingSyntheticParts: SyntheticPart[] | null
  pinnedSyntheticParts: ReadonlyMap<string, SyntheticPart[]>
  pendingPresetSubmit: { text: string; type: string } | null
}

type Attachments = {
  /** Of the selected draft. */
  attachedFiles: AttachedFile[]
  /** Null while no draft is selected. */
  attachmentDraftKey: string | null
  /** Of the drafts that are not selected; never an empty list. */
  attachmentDrafts: ReadonlyMap<string, AttachedFile[]>
  /** The file open in the editor that shows this window. */
  activeEditorFile: ActiveEditorFile | null
}

type Actions = {
  setPendingInputText(text: string | null, mode?: PendingInputMode, target?: string | null): void
  consumePendingInputText(target?: string | null): { text: string; mode: PendingInputMode } | null
  setPendingSyntheticParts(parts: SyntheticPart[] | null, key?: string | null): void
  getPendingSyntheticParts(key?: string | null): SyntheticPart[] | null
  consumePendingSyntheticParts(key?: string | null): SyntheticPart[] | null
  requestPresetSubmit(text: string, type: string): void
  consumePendingPresetSubmit(): { text: string; type: string } | null
  consumePendingComposerRestore(identity: DraftIdentity | null): PendingComposerRestore | null

  selectAttachmentDraft(identity: DraftIdentity | null): void
  /** Without an identity: the list of the selected draft; null: the list that counts while none is selected. */
  setAttachedFiles(files: AttachedFile[], identity?: DraftIdentity | null): void
  clearAttachedFiles(identity?: DraftIdentity | null): void
  /** Adds those that the draft does not have. */
  restoreAttachedFiles(files: AttachedFile[], identity: DraftIdentity | null): void
  moveAttachedFiles(from: DraftIdentity | null, to: DraftIdentity | null): void
  /** In whichever draft it is. */
  replaceAttachedFile(id: string, files: readonly AttachedFile[]): void
  /** What was made of one document goes together. */
  removeAttachedFile(id: string): void
  addVSCodeFileAttachment(path: string, name: string, size?: number): void
  setActiveEditorFile(file: ActiveEditorFile | null): void
}

/** Raised when another draft is selected or its list is replaced: attachments still being read no longer belong anywhere. */
let attachmentGeneration = 0

export function getAttachmentGeneration(): number {
  return attachmentGeneration
}

/** What the composer will send besides its text, and what other parts of the application put into it. */
export const useComposerInputStore = create<Handoffs & Attachments & Actions>()((set, get) => {
  const filesOf = (key: string | null) => {
    const { attachmentDraftKey, attachedFiles, attachmentDrafts } = get()
    if (key === attachmentDraftKey) return attachedFiles
    return (key !== null && attachmentDrafts.get(key)) || []
  }

  return {
    pendingComposerRestore: null,
    pendingInputText: null,
    pendingInputMode: 'replace',
    pendingInputTarget: null,
    pendingSyntheticParts: null,
    pinnedSyntheticParts: new Map(),
    pendingPresetSubmit: null,
    attachedFiles: [],
    attachmentDraftKey: null,
    attachmentDrafts: new Map(),
    activeEditorFile: null,

    // ---- hand-offs

    setPendingInputText(text, mode = 'replace', target = null) {
      set({ pendingInputText: text, pendingInputMode: mode, pendingInputTarget: text === null ? null : target })
    },

    consumePendingInputText(target = null) {
      const { pendingInputText: text, pendingInputMode: mode, pendingInputTarget } = get()
      if (text === null || pendingInputTarget !== target) return null
      get().setPendingInputText(null)
      return { text, mode }
    },

    setPendingSyntheticParts(parts, key = null) {
      if (key === null) set({ pendingSyntheticParts: parts })
      else set(({ pinnedSyntheticParts }) => ({ pinnedSyntheticParts: withList(pinnedSyntheticParts, key, parts ?? []) }))
    },

    getPendingSyntheticParts(key = null) {
      const { pendingSyntheticParts, pinnedSyntheticParts } = get()
      return key === null ? pendingSyntheticParts : (pinnedSyntheticParts.get(key) ?? null)
    },

    consumePendingSyntheticParts(key = null) {
      const parts = get().getPendingSyntheticParts(key)
      if (parts) get().setPendingSyntheticParts(null, key)
      return parts
    },

    requestPresetSubmit: (text, type) => set({ pendingPresetSubmit: { text, type } }),

    consumePendingPresetSubmit() {
      const { pendingPresetSubmit } = get()
      if (pendingPresetSubmit) set({ pendingPresetSubmit: null })
      return pendingPresetSubmit
    },

    consumePendingComposerRestore(identity) {
      const { pendingComposerRestore: restore } = get()
      if (!restore || !identity || draftKey(restore.target) !== draftKey(identity)) return null
      set({ pendingComposerRestore: null })
      return restore
    },

    // ---- attachments

    selectAttachmentDraft(identity) {
      const key = identity && draftKey(identity)
      const { attachmentDraftKey: previousKey, attachedFiles, attachmentDrafts } = get()
      if (key === previousKey) return
      const drafts = new Map(previousKey === null ? attachmentDrafts : withList(attachmentDrafts, previousKey, attachedFiles))
      const stored = key === null ? undefined : drafts.get(key)
      // What was attached before there was a draft belongs to the first one.
      const adopted = key !== null && previousKey === null ? attachedFiles : []
      if (key !== null) drafts.delete(key)
      attachmentGeneration += 1
      set({ attachmentDraftKey: key, attachmentDrafts: drafts, attachedFiles: stored ?? adopted })
    },

    setAttachedFiles(files, identity) {
      const { attachmentDraftKey } = get()
      const key = identity === undefined ? attachmentDraftKey : identity && draftKey(identity)
      if (key === attachmentDraftKey) {
        attachmentGeneration += 1
        set({ attachedFiles: files })
      } else if (key !== null) set(({ attachmentDrafts }) => ({ attachmentDrafts: withList(attachmentDrafts, key, files) }))
    },

    clearAttachedFiles: (identity) => get().setAttachedFiles([], identity),

    restoreAttachedFiles(files, identity) {
      const key = identity && draftKey(identity)
      const held = filesOf(key)
      const missing = files.filter(({ id }) => !held.some((file) => file.id === id))
      if (missing.length === 0) return
      // Nothing is replaced: files that are still being read will join these.
      if (key === get().attachmentDraftKey) set({ attachedFiles: [...held, ...missing] })
      else get().setAttachedFiles([...held, ...missing], identity)
    },

    moveAttachedFiles(from, to) {
      if (!from || !to || draftKey(from) === draftKey(to)) return
      const files = filesOf(draftKey(from))
      if (files.length === 0) return
      get().restoreAttachedFiles(files, to)
      get().clearAttachedFiles(from)
    },

    replaceAttachedFile(id, files) {
      const replaced = (list: AttachedFile[]) => list.flatMap((file) => (file.id === id ? files : file))
      set(({ attachedFiles, attachmentDrafts }) => {
        if (attachedFiles.some((file) => file.id === id)) return { attachedFiles: replaced(attachedFiles) }
        const [key, list] = [...attachmentDrafts].find(([, held]) => held.some((file) => file.id === id)) ?? []
        return key && list ? { attachmentDrafts: withList(attachmentDrafts, key, replaced(list)) } : {}
      })
    },

    removeAttachedFile(id) {
      const { attachedFiles } = get()
      const removed = attachedFiles.find((file) => file.id === id)
      if (!removed) return
      const { sourceDocumentId } = removed
      set({
        attachedFiles: attachedFiles.filter((file) => {
          return sourceDocumentId ? file.sourceDocumentId !== sourceDocumentId : file.id !== id
        }),
      })
    },

    addVSCodeFileAttachment(path, name, size = 0) {
      const isAttached = get().attachedFiles.some((file) => {
        return file.source === 'vscode' && file.vscodeSource === 'file' && (file.vscodePath ?? '') === path
      })
      if (isAttached) return
      const mimeType = 'text/plain'
      const file = new File([], name, { type: mimeType })
      append({
        id: newAttachmentId(),
        file,
        dataUrl: toFileUrl(path),
        mimeType,
        filename: name,
        size,
        source: 'vscode',
        vscodePath: path,
        vscodeSource: 'file',
      })
    },

    setActiveEditorFile(file) {
      if (!isSameContent(get().activeEditorFile, file)) set({ activeEditorFile: file })
    },
  }

  function append(file: AttachedFile): void {
    set(({ attachedFiles }) => ({ attachedFiles: [...attachedFiles, file] }))
  }
})

export function newAttachmentId(): string {
  return `${Date.now()}-${Math.random().toString(36).slice(2)}`
}

/** An attachment that refers to something that is stored already. */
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
  }
}

function withList<Item>(lists: ReadonlyMap<string, Item[]>, key: string, list: Item[]): ReadonlyMap<string, Item[]> {
  const changed = new Map(lists)
  if (list.length > 0) changed.set(key, list)
  else changed.delete(key)
  return changed
}
