import { createStore, type StoreApi } from 'zustand/vanilla'
import type { FileVersion } from '../../contract/files'
import { looksBinaryText } from '../../lib/file-kinds'
import { isPathWithin } from '../../lib/paths'
import { FileSystemError, type FilesApi, isFileSystemError } from '../../runtime/files/files-api'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { useUIStore } from '../../shell/ui-store'
import { dropFileDraft, type FileDraft, getFileDraft, setFileDraft, storedFileDrafts, useFileDraftsStore } from '../content/drafts-store'
import { getFilesApi } from '../content/files-api'
import { saveFileDraft, type SaveOutcome } from '../content/save-draft'
import { plainForm, readText, type TextForm } from '../content/text-form'
import { isSavedByCommandOnly } from '../content/unsaved-files'
import { findSameLine, mergeTexts } from '../editor/text-changes'
import { isWorkspacePathMovePending } from '../tabs/workspace-path-moves'
import { bytesFormOf } from './file-forms'

/** Why unsaved text can't simply get to the disk. */
export type SaveObstacle = Exclude<SaveOutcome, { status: 'saved' | 'unchanged' }>

export type OpenFileState = {
  /** "bytes": it is no text, and shown from what the server sends. */
  status: 'loading' | 'text' | 'bytes' | 'failed'
  /** What the editor has, saved or not. */
  text: string
  /** Without it the text would damage the file. */
  isUtf8: boolean
  /** What was last seen on the disk. */
  version: FileVersion | undefined
  failure: { isMissing: boolean; isFolder: boolean; message: string | undefined } | null
  obstacle: SaveObstacle | null
  isSaving: boolean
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
  /** Answers whether the disk has the text now. */
  save(options?: { overwrite?: boolean }): Promise<boolean>
  /** Where the user wants that, and nobody has to decide anything. */
  saveUnasked(): Promise<void>
  /** The number that a line of the text has on the disk; 0: it isn't there. */
  findOnDisk(line: number): Promise<number>
  /** Gives up the unsaved text. Answers how to get it back. */
  discard(): () => void
}

type Loaded = { version?: FileVersion } & ({ kind: 'bytes' } | { kind: 'text'; text: string; form: TextForm; isUtf8: boolean })

/** One file between the disk and an editor. The text that is not saved lives in the drafts and outlives this. */
export function createOpenFile(directory: string, path: string): OpenFile {
  const runtime = captureRuntime()
  const store = createStore<OpenFileState>(() => ({
    status: 'loading', text: '', isUtf8: true, version: undefined, failure: null, obstacle: null, isSaving: false,
  }))
  const set = store.setState
  const access = { directory, allowOutsideWorkspace: isPathWithin(path, directory) ? undefined : true }
  /** The text on the disk that the one in the editor began as; null: it could not be read. */
  let base: { text: string | null; form: TextForm; version?: FileVersion } = { text: '', form: plainForm }
  let newestReading: object | null = null
  let isOpen = false
  /** A save has failed, perhaps only because the server was away. */
  let isWorthAnotherTry = false

  async function load(): Promise<void> {
    const reading = (newestReading = {})
    const isCurrent = () => newestReading === reading && runtime.isCurrent()
    try {
      await storedFileDrafts
      const loaded = await readFromDisk(path, access)
      if (isCurrent()) take(loaded)
    } catch (error) {
      if (isCurrent()) takeFailure(error)
    }
  }

  function take(loaded: Loaded): void {
    const { version } = loaded
    if (loaded.kind === 'bytes') return set({ status: 'bytes', version, failure: null })
    const { text, isUtf8 } = loaded
    base = loaded
    const draft = getFileDraft(path)
    if (draft?.text === text) dropFileDraft(path)
    const unsaved = getFileDraft(path)
    const obstacle = unsaved && !isSameVersion(unsaved.version, version) ? { status: 'changed' as const } : null
    set({ status: 'text', text: unsaved?.text ?? text, isUtf8, version, failure: null, obstacle })
  }

  /** An agent often works in the same file. What it changes in other lines than the user belongs to the text at once. */
  function takeBeside({ text: theirs, isUtf8, form, version }: Extract<Loaded, { kind: 'text' }>): boolean {
    const draft = getFileDraft(path)
    if (!draft || !isUtf8 || base.text === null || !isSameVersion(draft.version, base.version)) return false
    const text = mergeTexts(base.text, draft.text, theirs)
    if (text === null) return false
    base = { text: theirs, form, version }
    setFileDraft(path, { ...draft, text, form, version })
    set({ text, version, obstacle: null })
    return true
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
    base = { text: null, form: draft.form }
    const obstacle: SaveObstacle = isMissing ? { status: 'missing' } : { status: 'failed', message }
    set({ status: 'text', text: draft.text, version: undefined, failure: null, obstacle })
  }

  let lastCheck = Promise.resolve()
  /** One after the other: an answer that is late would undo what a later one has found. */
  function check(): Promise<void> {
    lastCheck = lastCheck.then(checkNow, checkNow)
    return lastCheck
  }

  async function checkNow(): Promise<void> {
    const { status, isSaving, obstacle, version: known } = store.getState()
    const { statFile } = getFilesApi() ?? {}
    if (!statFile || status === 'loading' || isSaving || isWorkspacePathMovePending(path)) return
    const reading = newestReading
    const isCurrent = () => newestReading === reading && runtime.isCurrent() && !store.getState().isSaving
    let found: FileVersion
    try {
      const { size, mtimeMs = 0 } = await statFile(path, access)
      found = { size, mtimeMs }
    } catch (error) {
      // A server that doesn't answer says nothing about the file.
      isWorthAnotherTry = !isFileSystemError(error)
      if (isCurrent() && isFileSystemError(error) && error.reason === 'not-found' && !isWorkspacePathMovePending(path)) takeFailure(error)
      return
    }
    if (isWorthAnotherTry && obstacle?.status === 'failed') await saveUnasked()
    isWorthAnotherTry = false
    if (!isCurrent() || isSameVersion(known, found)) return
    if (!getFileDraft(path)) {
      if (status === 'failed') set({ version: found })
      return load()
    }
    const loaded = await readFromDisk(path, access).catch(() => null)
    const draft = getFileDraft(path)
    if (!isCurrent() || loaded?.kind !== 'text') return
    const isBasedOnThis = loaded.text === base.text && isSameVersion(draft?.version, base.version)
    if (!draft || !isBasedOnThis) return takeBeside(loaded) ? undefined : take(loaded)
    // Only its time is another one, or its form: what was typed still belongs to this text.
    base = loaded
    setFileDraft(path, { ...draft, form: loaded.form, version: loaded.version })
    set({ version: loaded.version, obstacle: null })
  }

  function type(text: string): void {
    if (text === store.getState().text) return
    set({ text })
    const draft = getFileDraft(path)
    // During a save the disk is about to have another text than it had.
    const isAsOnDisk = !store.getState().isSaving && text.length === base.text?.length && text === base.text
    if (isAsOnDisk) dropFileDraft(path)
    else setFileDraft(path, { text, form: draft?.form ?? base.form, version: draft ? draft.version : base.version })
  }

  async function save(options: { overwrite?: boolean } = {}): Promise<boolean> {
    set({ isSaving: true })
    const form = getFileDraft(path)?.form ?? base.form
    const outcome = await saveFileDraft(directory, path, options)
    if (outcome.status === 'saved') {
      base = { text: outcome.text, form, version: outcome.version }
      set({ version: outcome.version, obstacle: null, isSaving: false })
    } else if (outcome.status === 'changed' && (await hasTakenNews())) {
      return save(options)
    } else {
      isWorthAnotherTry = outcome.status === 'failed'
      set({ obstacle: outcome.status === 'unchanged' ? null : outcome, isSaving: false })
    }
    return outcome.status === 'saved' || outcome.status === 'unchanged'
  }

  /** Whether the text now holds what others have written into the file meanwhile. */
  async function hasTakenNews(): Promise<boolean> {
    const loaded = await readFromDisk(path, access).catch(() => null)
    return runtime.isCurrent() && loaded?.kind === 'text' && takeBeside(loaded)
  }

  async function saveUnasked(): Promise<void> {
    const { obstacle, isSaving } = store.getState()
    const mustDecide = obstacle !== null && obstacle.status !== 'failed'
    const isAllowed = runtime.isCurrent() && useUIStore.getState().autoSaveEnabled && !isSavedByCommandOnly(path)
    if (!isAllowed || mustDecide || isSaving || !getFileDraft(path)) return
    await save()
  }

  function followDraft(draft: FileDraft | undefined): void {
    const { status, text, isSaving } = store.getState()
    // Saved or given up: what the disk has is what counts. After a rename this file is about to be closed.
    if (!draft) return isSaving ? undefined : void setTimeout(() => isOpen && void load())
    if (status !== 'text' || draft.text === text) return
    set({ text: draft.text, obstacle: isSameVersion(draft.version, base.version) ? null : { status: 'changed' } })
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
    check,
    load,
    type,
    save,
    saveUnasked,
    async findOnDisk(line) {
      if (!getFileDraft(path)) return line
      const loaded = await readFromDisk(path, access).catch(() => null)
      return loaded?.kind === 'text' ? findSameLine(store.getState().text, loaded.text, line) : line
    },
    discard() {
      const draft = getFileDraft(path)
      dropFileDraft(path)
      return () => draft && runtime.isCurrent() && setFileDraft(path, draft)
    },
  }
}

async function readFromDisk(path: string, access: Parameters<NonNullable<FilesApi['readFile']>>[1]): Promise<Loaded> {
  const { readFile, statFile } = getFilesApi() ?? {}
  if (!readFile || !statFile) throw new Error()
  if (bytesFormOf(path)) {
    const { isFile, size, mtimeMs = 0 } = await statFile(path, access)
    if (!isFile) throw new FileSystemError('', 'is-directory')
    return { kind: 'bytes', version: { size, mtimeMs } }
  }
  const { content, isUtf8, version } = await readFile(path, access)
  return looksBinaryText(content) ? { kind: 'bytes', version } : { kind: 'text', ...readText(content), isUtf8, version }
}

function isSameVersion(one: FileVersion | undefined, other: FileVersion | undefined): boolean {
  return one?.size === other?.size && one?.mtimeMs === other?.mtimeMs
}
