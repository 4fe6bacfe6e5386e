import { createStore, type StoreApi } from 'zustand/vanilla'
import type { FileVersion } from '../../contract/files'
import { oneAtATime } from '../../lib/in-turn'
import { FileSystemError, isFileSystemError } from '../../runtime/files/files-api'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { useUIStore } from '../../shell/ui-store'
import { keepIfSame } from '../../sync/same-content'
import { isWorkspacePathMovePending } from './tabs/workspace-path-moves'
import { storedFileDrafts } from './draft-records'
import { type FileDraft, useFileDraftsStore } from './drafts-store'
import { countSaves, dropFileDraft, getFileDraft, setFileDraft } from './file-drafts'
import { accessTo, getFilesApi } from './files-api'
import { type DiskText, isSameVersion, mergeDraft } from './merge-draft'
import { type Clash, mergeTexts, settleClash } from './merge-texts'
import { type FileOnDisk, readFromDisk } from './read-from-disk'
import { saveFileDraft, type SaveOutcome } from './save-draft'
import { plainForm } from './text-form'
import { isSavedByCommandOnly } from './unsaved-files'

/** Why unsaved text can't simply get to the disk. */
export type SaveObstacle = Exclude<SaveOutcome, { status: 'saved' | 'unchanged' }>

export type OpenFileState = {
  /** "bytes": it is no text, and shown from what the server sends. */
  status: 'loading' | 'text' | 'bytes' | 'failed'
  /** What the editor has, saved or not. */
  text: string
  /** Without it the text would damage the file. */
  isUtf8: boolean
  /** The file can only be looked at. */
  isReadOnly: boolean
  /** What was last seen on the disk. */
  version: FileVersion | undefined
  failure: { isMissing: boolean; isFolder: boolean; message: string | undefined } | null
  obstacle: SaveObstacle | null
  /** Where others have changed the same lines on the disk. */
  clashes: readonly Clash[]
  isSaving: boolean
}

/** What unsaved text counts as a change to, before and after somebody has decided about a clash. To take it back, swap them. */
export type Decision = {
  before: string
  after: string
  /** The file that the text was made from until then. */ version: FileVersion | undefined
  /** How often the file had been saved by then. */ saves: number
}

export type OpenFile = {
  store: StoreApi<OpenFileState>
  /** Loads the file and stays with its unsaved text until the answered function is called. */
  open(): () => void
  /** Takes over what has changed on the disk, or says that it can't. */
  check(): Promise<void>
  /** Reads the file again, whatever is known of it. */
  load(): Promise<void>
  type(text: string): void
  /** For an editor that hands over its text a while later: what is called with it takes it as a change to the text as it is now. */
  prepareChange(): (text: string) => void
  /** The clashes in the text as it is now. */
  findClashes(): readonly Clash[]
  /** What the user decides by saying that the text as it is there counts. */
  decisionOn(clash: Clash): Decision | null
  settle(decision: Decision): void
  /** Answers whether the disk has the text now. */
  save(options?: { overwrite?: boolean }): Promise<boolean>
  /** Where the user wants that, and nobody has to decide anything. */
  saveUnasked(): Promise<boolean>
  /** Gives up the unsaved text. Answers how to get it back. */
  discard(): () => void
}

/** One file between the disk and an editor. The text that is not saved lives in the drafts and outlives this. */
export function createOpenFile(directory: string, path: string): OpenFile {
  const runtime = captureRuntime()
  const store = createStore<OpenFileState>(() => ({
    status: 'loading',
    text: '',
    isUtf8: true,
    isReadOnly: false,
    version: undefined,
    failure: null,
    obstacle: null,
    clashes: [],
    isSaving: false,
  }))
  const set = store.setState
  const access = accessTo(path, directory)
  /** What was last read or written there; null: it could not be read. */
  let disk: Omit<DiskText, 'text'> & { text: string | null } = { text: '', form: plainForm }
  let newestReading: object | null = null
  let isOpen = false
  /** A save has failed, perhaps only because the server was away. */
  let isWorthAnotherTry = false
  let savings = 0
  /** The user has turned away during a save, which may lack what they typed last. */
  let isLeftWhileSaving = false

  async function load(): Promise<void> {
    const reading = (newestReading = {})
    const isCurrent = () => newestReading === reading && runtime.isCurrent()
    const knownDisk = disk
    try {
      await storedFileDrafts
      const [loaded, isReadOnly] = await Promise.all([readFromDisk(path, access, disk.text?.length), findWhetherReadOnly()])
      if (!isCurrent()) return
      // A save has ended since, and what was read may be older than that.
      if (disk !== knownDisk) return await load()
      if (isReadOnly !== store.getState().isReadOnly) set({ isReadOnly })
      take(loaded)
    } catch (error) {
      if (isCurrent()) takeFailure(error)
    }
  }

  async function findWhetherReadOnly(): Promise<boolean> {
    if (!access.allowOutsideWorkspace) return false
    const stat = await getFilesApi()
      ?.statFile?.(path, access)
      .catch(() => null)
    return stat?.isReadOnly ?? false
  }

  function take(found: FileOnDisk): void {
    const { version } = found
    const draft = getFileDraft(path)
    if (found.kind === 'bytes') {
      if (!draft) return set({ status: 'bytes', version, failure: null })
      disk = { text: null, form: draft.form }
      return set({ status: 'text', text: draft.text, version, failure: null, obstacle: { status: 'changed' }, clashes: [] })
    }
    const { text, isUtf8 } = found
    disk = found
    const merged = draft && isUtf8 ? mergeDraft(draft, found) : null
    const unsaved = merged?.draft ?? draft
    const isUnsaved = unsaved !== undefined && unsaved.text !== text
    const clashes = keepIfSame(store.getState().clashes, isUnsaved && merged ? merged.clashes : [])
    const obstacle = keepIfSame(store.getState().obstacle, isUnsaved && (!merged || clashes.length > 0) ? { status: 'changed' } : null)
    set({ status: 'text', text: isUnsaved ? unsaved.text : text, isUtf8, version, failure: null, obstacle, clashes })
    if (!isUnsaved) dropFileDraft(path)
    else if (unsaved !== draft) setFileDraft(path, unsaved)
  }

  /** Unsaved text is shown even when its file can't be. */
  function takeFailure(error: unknown): void {
    const reason = isFileSystemError(error) ? error.reason : undefined
    const isMissing = reason === 'not-found'
    const message = describeFailure(error)
    const draft = getFileDraft(path)
    // What was read before is better than nothing.
    if (!draft && !isMissing && store.getState().status === 'text') return set({ version: undefined })
    if (!draft) {
      // What could not be read is tried again when it has changed.
      const version = isMissing ? undefined : store.getState().version
      return set({ status: 'failed', failure: { isMissing, isFolder: reason === 'is-directory', message }, version })
    }
    disk = { text: null, form: draft.form }
    const obstacle: SaveObstacle = isMissing ? { status: 'missing' } : { status: 'failed', message }
    set({ status: 'text', text: draft.text, version: undefined, failure: null, obstacle, clashes: [] })
  }

  /** An answer that is late would undo what a later one has found. */
  const inTurn = oneAtATime()

  async function check(): Promise<void> {
    const { status, isSaving, obstacle, failure, version: known } = store.getState()
    const { statFile } = getFilesApi() ?? {}
    if (!statFile || status === 'loading' || isSaving || isWorkspacePathMovePending(path)) return
    const [reading, knownDisk] = [newestReading, disk]
    const isCurrent = () => newestReading === reading && disk === knownDisk && runtime.isCurrent() && !store.getState().isSaving
    // Asked for every other second, what is refused would fill the console.
    const optional = failure?.isMissing || obstacle?.status === 'missing'
    let found: FileVersion
    try {
      const { size, mtimeMs = 0, isFile } = await statFile(path, { ...access, optional })
      if (!isFile && (failure || obstacle)) return
      // A folder has taken its place.
      if (!isFile) throw new FileSystemError('', 'not-found')
      found = { size, mtimeMs }
    } catch (error) {
      // A server that doesn't answer says nothing about the file.
      isWorthAnotherTry = !isFileSystemError(error)
      if (isCurrent() && isFileSystemError(error) && error.reason === 'not-found' && !isWorkspacePathMovePending(path)) takeFailure(error)
      return
    }
    if (isWorthAnotherTry && obstacle?.status === 'failed') await saveUnasked()
    isWorthAnotherTry = false
    if (!isCurrent()) return
    // The user may have taken back what others have changed, too.
    if (isSameVersion(known, found)) return obstacle?.status === 'changed' ? mergeAgain() : undefined
    if (!getFileDraft(path)) {
      if (status === 'failed') set({ version: found })
      return load()
    }
    const loaded = await readFromDisk(path, access, disk.text?.length).catch(() => null)
    if (isCurrent() && loaded) take(loaded)
  }

  function mergeAgain(): void {
    const { text } = disk
    if (text !== null) take({ ...disk, kind: 'text', text, isUtf8: store.getState().isUtf8 })
  }

  function type(text: string): void {
    if (text === store.getState().text) return
    set({ text })
    const draft = getFileDraft(path)
    // During a save, or after one without an answer, the disk may have another text than it had.
    const isDiskKnown = !store.getState().isSaving && draft?.sent === undefined
    const isAsOnDisk = isDiskKnown && text.length === disk.text?.length && text === disk.text
    if (isAsOnDisk) dropFileDraft(path)
    else setFileDraft(path, draft ? { ...draft, text } : { ...disk, text, base: disk.text ?? undefined })
  }

  function prepareChange(): (text: string) => void {
    const { text: shown } = store.getState()
    const { base, form, version } = getFileDraft(path) ?? { ...disk, base: disk.text ?? undefined }
    return (text) => {
      if (store.getState().text === shown) return type(text)
      setFileDraft(path, { ...getFileDraft(path), text, base, form, version })
      mergeAgain()
    }
  }

  function findClashes(): readonly Clash[] {
    if (store.getState().clashes.length > 0) mergeAgain()
    return store.getState().clashes
  }

  function decisionOn(clash: Clash): Decision | null {
    const { base, version } = getFileDraft(path) ?? {}
    return base === undefined ? null : { before: base, after: settleClash(base, clash), version, saves: countSaves(path) }
  }

  function settle({ before, after, version, saves }: Decision): void {
    // Since then the disk has what was decided: to take it back is a change like any other.
    if (saves !== countSaves(path)) return
    const draft = getFileDraft(path)
    // Others may have written since, when it is taken back. And a save must not take their lines for seen.
    if (draft?.base !== undefined) setFileDraft(path, { ...draft, base: mergeTexts(before, after, draft.base).text, version })
    mergeAgain()
  }

  async function save({ overwrite = false }: { overwrite?: boolean } = {}): Promise<boolean> {
    const draft = getFileDraft(path)
    // The user has decided about what was found there, and not about what somebody has written since.
    const isKnown = disk.text !== null
    if (overwrite && isKnown && draft) setFileDraft(path, { ...draft, base: disk.text ?? undefined, version: disk.version })
    savings += 1
    isLeftWhileSaving = false
    set({ isSaving: true })
    const outcome = await saveFileDraft(directory, path, { overwrite: overwrite && !isKnown })
    savings -= 1
    const isSaving = savings > 0
    const { status } = outcome
    if (status === 'saved') {
      disk = outcome
      set({ version: outcome.version, isUtf8: true, obstacle: null, clashes: [], isSaving })
      if (isLeftWhileSaving) void saveUnasked()
      return true
    }
    isWorthAnotherTry = status === 'failed'
    set({ obstacle: status === 'unchanged' ? null : outcome, isSaving })
    // Loading finds the places.
    if (status === 'changed') await load()
    return status === 'unchanged'
  }

  async function saveUnasked(): Promise<boolean> {
    const { obstacle, isSaving } = store.getState()
    isLeftWhileSaving = isSaving
    const mustDecide = obstacle !== null && obstacle.status !== 'failed'
    const isAllowed = runtime.isCurrent() && useUIStore.getState().autoSaveEnabled && !isSavedByCommandOnly(path)
    return isAllowed && !mustDecide && !isSaving && getFileDraft(path) !== undefined && (await save())
  }

  function followDraft(draft: FileDraft | undefined): void {
    const { status, text, isSaving } = store.getState()
    // Saved or given up: what the disk has is what counts. After a rename this file is about to be closed.
    if (!draft) return isSaving ? undefined : void setTimeout(() => isOpen && void load())
    if (status !== 'text' || draft.text === text) return
    if (isSaving) return set({ text: draft.text })
    set({ text: draft.text, obstacle: isSameVersion(draft.version, disk.version) ? null : { status: 'changed' } })
    void load()
  }

  return {
    store,
    open() {
      isOpen = true
      void load()
      let followed = getFileDraft(path)
      const stopFollowing = useFileDraftsStore.subscribe(() => {
        const draft = runtime.isCurrent() ? getFileDraft(path) : followed
        if (draft === followed) return
        followed = draft
        followDraft(draft)
      })
      return () => {
        isOpen = false
        stopFollowing()
      }
    },
    check: () => inTurn(check),
    load,
    type,
    prepareChange,
    findClashes,
    decisionOn,
    settle,
    save,
    saveUnasked,
    discard() {
      const draft = getFileDraft(path)
      dropFileDraft(path)
      return () => draft && runtime.isCurrent() && setFileDraft(path, draft)
    },
  }
}
