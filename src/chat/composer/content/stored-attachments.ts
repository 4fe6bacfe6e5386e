import { readText, writeText } from '../../../runtime/browser-storage'
import { attachmentOwner as ownerOf, changeRecords, deleteRecords, readRecords } from '../../../runtime/draft-database'
import { tabKey } from '../../../runtime/left-tab'
import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import { type DraftIdentity, draftKey, identityOfDraftKey, subscribeDraftClears } from '../../../sessions/drafts/composer-drafts'
import { newAttachmentId, selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { useUIStore } from '../../../shell/ui-store'
import { finishRestoredFiles } from '../../attachments/attach-files'
import { getComposerText, isSharedText, subscribePartings, writtenText } from './composer-texts'
import { isRecalledFile } from './recalled-files'

// The attachments of a draft outlive the page as its text does, and every window that shows this text shows them, too.

/**
 * An attachment. Its file is kept only while that is all there is of it. `tab`: the only one that has the text it belongs to.
 * `isWordless`: attached to a new session before its first word. Windows that are open already may write another text there.
 */
export type StoredAttachment = Omit<AttachedFile, 'file'> & { file?: File; order: number; tab?: string; isWordless?: boolean }

type Notice = { key: string; removedIds: string[] }

/** By draft key, the ids that this window knows to be stored. */
const storedIds = new Map<string, ReadonlySet<string>>()
/** Raised with every removal: a read that began before may bring back what is gone. */
let removals = 0
const otherWindows = typeof window === 'undefined' ? null : new BroadcastChannel('morvalen-draft-attachments')

/** Kept from the start: a tab that crashes finds its own again, too. */
const tabId = readText(tabKey, 'sessionStorage') ?? newAttachmentId()
writeText(tabKey, tabId, 'sessionStorage')

export function toStoredAttachments(
  files: readonly AttachedFile[],
  place: Pick<StoredAttachment, 'tab' | 'isWordless'> = {},
): StoredAttachment[] {
  return files.map(({ file, ...fields }, index) => {
    return { ...fields, ...(fields.isConverting && { file }), order: Date.now() + index / 1000, ...place }
  })
}

export function fromStoredAttachments(records: readonly StoredAttachment[]): AttachedFile[] {
  return records
    .toSorted((one, other) => one.order - other.order)
    .map(({ order: _order, tab: _tab, isWordless: _isWordless, file, ...fields }) => ({
      ...fields,
      file: file ?? new File([], fields.filename, { type: fields.mimeType }),
    }))
}

/** Adds what an earlier page or another window attached. */
export async function loadStoredAttachments(identity: DraftIdentity): Promise<void> {
  const key = draftKey(identity)
  if (!useUIStore.getState().persistDraftMessages) return deleteRecords(ownerOf(key))
  const removalsBefore = removals
  const stored = await readRecords<StoredAttachment>(ownerOf(key))
  if (removals !== removalsBefore) return loadStoredAttachments(identity)
  const known = storedIds.get(key)
  const isShared = isSharedText(identity, !known)
  // A duplicated tab has the same id.
  const records = stored.filter(({ tab, isWordless }) => (tab ? !known && tab === tabId : isShared && !(known && isWordless)))
  storedIds.set(key, new Set([...(known ?? []), ...records.map(({ id }) => id)]))
  restoreAttachments(fromStoredAttachments(records), identity)
}

/** Those that the window shows there belong to another text than the one that shows now. */
export function leaveAttachments(identity: DraftIdentity): void {
  storedIds.delete(draftKey(identity))
  useComposerInputStore.getState().setAttachedFiles(identity, [])
}

/** For a draft that isn't on screen. Where nothing is kept, whoever opens it first still gets what another window has attached by then. */
export async function loadLeftAttachments(identity: DraftIdentity): Promise<void> {
  const stored = await readRecords(ownerOf(draftKey(identity)))
  if (stored.length > 0) await loadStoredAttachments(identity)
}

/** Adds those that the draft does not have. */
export function restoreAttachments(files: AttachedFile[], identity: DraftIdentity): void {
  useComposerInputStore.getState().addAttachedFiles(identity, files)
  void finishRestoredFiles(files)
}

function store(key: string, files: readonly AttachedFile[]): void {
  const known = storedIds.get(key) ?? new Set()
  const kept = files.filter((file) => !isRecalledFile(file))
  const ids = new Set(kept.map(({ id }) => id))
  const added = kept.filter(({ id }) => !known.has(id))
  const removedIds = [...known].filter((id) => !ids.has(id))
  if (added.length + removedIds.length === 0) return
  storedIds.set(key, ids)
  if (removedIds.length > 0) removals += 1
  const identity = identityOfDraftKey(key)
  const tab = isSharedText(identity) ? undefined : tabId
  const isWordless = identity.sessionId === null && !writtenText(getComposerText(identity))
  // oxlint-disable-next-line require-post-message-target-origin -- a broadcast channel has no target
  void changeRecords(ownerOf(key), toStoredAttachments(added, { tab, isWordless }), removedIds).then(() =>
    otherWindows?.postMessage({ key, removedIds }),
  )
}

useComposerInputStore.subscribe(({ attachments, setAside }, { attachments: before }) => {
  if (attachments === before || !useUIStore.getState().persistDraftMessages) return
  for (const key of new Set([...attachments.keys(), ...before.keys()]))
    store(key, [...(attachments.get(key) ?? []), ...(setAside.get(key) ?? [])])
})

// What was attached before the first word goes with it.
subscribePartings((identity) => {
  const key = draftKey(identity)
  storedIds.delete(key)
  store(key, selectAttachedFiles(useComposerInputStore.getState(), identity))
})

otherWindows?.addEventListener('message', ({ data: { key, removedIds } }: MessageEvent<Notice>) => {
  const known = storedIds.get(key)
  if (!known) return
  const identity = identityOfDraftKey(key)
  if (removedIds.length > 0) {
    const input = useComposerInputStore.getState()
    removals += 1
    storedIds.set(key, new Set([...known].filter((id) => !removedIds.includes(id))))
    const kept = selectAttachedFiles(input, identity).filter(({ id }) => !removedIds.includes(id))
    input.setAttachedFiles(identity, kept)
  }
  void loadStoredAttachments(identity)
})

subscribeDraftClears((identity) => {
  useComposerInputStore.getState().setFilesAside(identity, false)
  useComposerInputStore.getState().setAttachedFiles(identity, [])
  storedIds.delete(draftKey(identity))
  void deleteRecords(ownerOf(draftKey(identity)))
})
