import { createStore, type StoreApi } from 'zustand/vanilla'
import { extensionLimits } from '../../contract/extensions'
import type { FileVersion } from '../../contract/files'
import { translateNow } from '../../i18n/translate-now'
import { accessTo, getFilesApi } from '../../kit/files/files-api'
import type { OpenFile } from '../../kit/files/open-file'
import { isSavedByCommandOnly } from '../../kit/files/unsaved-files'
import { oneAtATime } from '../../lib/in-turn'
import { changeRecords, readRecords } from '../../runtime/draft-database'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isFileSystemError } from '../../runtime/files/files-api'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { useUIStore } from '../../shell/ui-store'
import type { EditableFile } from './file-session'

type Bytes = Uint8Array<ArrayBuffer>
export type BinaryDraftState = {
  /** Null until they are known. */
  bytes: Bytes | null
  isUnsaved: boolean
  obstacle: 'changed' | 'failed' | null
  /** Why it could not be read or saved. */
  message?: string
}
export type BinaryDraft = EditableFile<Bytes> & {
  store: StoreApi<BinaryDraftState>
  open(): () => void
  change(bytes: Bytes): void
  save(options?: { overwrite?: boolean }): Promise<boolean>
  /** Answers how to get the unsaved bytes back. */
  discard(): () => void
}

type Kept = { id: string; keptAt: number; bytes: Bytes; version?: FileVersion }

/** A file that is no text, while an extension edits it. What is not saved stays in this browser, and outlives page and window. */
export function createBinaryDraft(directory: string, path: string, file: OpenFile): BinaryDraft {
  const runtime = captureRuntime()
  const owner = `extension-file ${getRuntimeKey()} ${path}`
  const store = createStore<BinaryDraftState>(() => ({ bytes: null, isUnsaved: false, obstacle: null }))
  /** What the bytes were made from. */
  let version: FileVersion | undefined
  /** Windows that have the same file open keep their bytes apart. */
  const own = crypto.randomUUID()
  /** Each change has a later id: who found an earlier one knows nothing of it, and must not end it. */
  let keptAt = 0
  /** From the first to the one that this goes on with: a window left them behind, or still has them. */
  let takenOver: [first: string, last: string][] = []

  async function open(): Promise<void> {
    const [kept] = (await readRecords<Kept>(owner)).toSorted((one, other) => other.keptAt - one.keptAt)
    if (!kept) return load()
    version = kept.version
    takenOver = [[kept.id.split(' ')[0]!, kept.id]]
    store.setState({ bytes: kept.bytes, isUnsaved: true, obstacle: null })
  }

  async function load(): Promise<void> {
    const found = file.store.getState().version
    if (found && found.size > extensionLimits.fileBytes) return store.setState({ message: translateNow('filesView.fileEditor.tooLarge') })
    try {
      const answer = await runtimeFetch('/api/fs/raw', { query: { path, ...accessTo(path, directory) }, cache: 'no-store' })
      if (!answer.ok) throw new Error(`The file could not be read (${answer.status}).`)
      const bytes = new Uint8Array(await answer.arrayBuffer())
      if (!runtime.isCurrent() || store.getState().isUnsaved) return
      version = found
      store.setState({ bytes, obstacle: null, message: undefined })
    } catch (error) {
      if (runtime.isCurrent()) store.setState({ message: describeFailure(error) })
    }
  }

  function change(bytes: Bytes): void {
    store.setState({ bytes, isUnsaved: true })
    keptAt = Math.max(Date.now(), keptAt + 1)
    const kept: Kept = { id: `${own} ${keptAt}`, keptAt, bytes, version }
    void changeRecords(owner, [kept], [[own, kept.id], ...takenOver])
    takenOver = []
  }

  async function forgetKept(): Promise<void> {
    await changeRecords(owner, [], [[own, `${own} ~`], ...takenOver])
    takenOver = []
  }

  /** A second save at the same time would take what the first has written for somebody else's change. */
  const inTurn = oneAtATime()
  const save = (options?: { overwrite?: boolean }) => inTurn(() => write(options))

  async function write({ overwrite = false } = {}): Promise<boolean> {
    const { bytes, isUnsaved } = store.getState()
    if (!bytes || !isUnsaved) return true
    try {
      const saved = await getFilesApi()!.uploadFile!(path, bytes, { overwrite: true, ...(!overwrite && { expected: version }) })
      version = saved.version
      if (store.getState().bytes === bytes) {
        store.setState({ isUnsaved: false, obstacle: null, message: undefined })
        await forgetKept()
      } else change(store.getState().bytes!)
      void file.check()
      return true
    } catch (error) {
      const isChanged = isFileSystemError(error) && (error.reason === 'changed' || error.reason === 'not-found')
      store.setState({ obstacle: isChanged ? 'changed' : 'failed', message: describeFailure(error) })
      return false
    }
  }

  return {
    store,
    change,
    save,
    async saveUnasked() {
      const { isUnsaved, obstacle } = store.getState()
      const isAllowed = runtime.isCurrent() && useUIStore.getState().autoSaveEnabled && !isSavedByCommandOnly(path)
      return isAllowed && isUnsaved && obstacle !== 'changed' && save()
    },
    prepareChange() {
      const madeFrom = version
      return (bytes) => {
        version = madeFrom
        change(bytes)
      }
    },
    read: () => store.getState().bytes,
    subscribe: (listener) => store.subscribe(listener),
    open() {
      void open()
      // The agent may write it meanwhile. Unsaved bytes stay, and the next save finds that out.
      return file.store.subscribe((next, before) => {
        const isOwn = next.version?.mtimeMs === version?.mtimeMs && next.version?.size === version?.size
        if (next.version !== before.version && next.version && !isOwn && !store.getState().isUnsaved) void load()
      })
    },
    discard() {
      const { bytes } = store.getState()
      const madeFrom = version
      store.setState({ isUnsaved: false, obstacle: null })
      void forgetKept().then(load)
      return () => {
        if (!bytes || !runtime.isCurrent()) return
        // The file may have changed since, which the next save has to find out.
        version = madeFrom
        change(bytes)
      }
    },
  }
}
