import type { OpenFile } from '../../kit/files/open-file'
import { pathBaseName } from '../../lib/paths'
import type { FrameTask } from '../frames/extension-frame'
import type { FrameLink } from '../frames/frame-link'
import type { FileContent, FileSnapshot, FrameNote } from '../frames/frame-messages'

type Content = string | Uint8Array<ArrayBuffer>

/** What is in a file by now, saved or not. */
export type EditableFile<Own extends Content> = {
  /** Null until it is known. */
  read(): Own | null
  subscribe(listener: () => void): () => void
  /** What is called with new content takes it as a change to the present one, whatever is in the file by then. */
  prepareChange(): (content: Own) => void
  /** Answers whether the disk has it now. */
  save(): Promise<boolean>
  /** The same where the user wants files saved by themselves. False where there was nothing to save, too. */
  saveUnasked(): Promise<boolean>
}

export function asEditable({ store, prepareChange, save, saveUnasked }: OpenFile): EditableFile<string> {
  return {
    read: () => (store.getState().status === 'text' ? store.getState().text : null),
    subscribe: (listener) => store.subscribe(listener),
    prepareChange,
    save: () => save(),
    saveUnasked,
  }
}

type SessionOptions = {
  file: EditableFile<string> | EditableFile<Uint8Array<ArrayBuffer>>
  path: string
  readOnly: boolean
  onGiveUp(): void
  /** The page would not tell what it has. */
  onFailure(reason: string | null): void
}

/** In milliseconds. */
const longestAnswer = 10_000
const pauseBetweenTakings = 400
/** Some pages tell of their first change alone. */
const pauseWhileDirty = 2_000

export type FileSession = FrameTask & {
  settle(): Promise<unknown>
  /** The user turns to something else, and may take the page away with the next click. */
  leave(): void
  /** With what the page has by now. */
  save(): Promise<void>
  saveUnasked(): Promise<void>
}

/**
 * A file between the file view and the page that edits it. What is changed in the page is taken over at once, or a moment later, and is unsaved
 * from then on: a page that is stopped, updated or removed takes nothing with it.
 */
export function createFileSession({ file, path, readOnly, onGiveUp, onFailure }: SessionOptions): FileSession {
  const waiting = new Map<string, (answer: FileSnapshot | { error: string } | null) => void>()
  let post: FrameLink['post'] | null = null
  let count = 0
  /** What the page is known to have. */
  let shown: Content | null = null
  let change: ((content: never) => void) | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let nextLook: ReturnType<typeof setTimeout> | undefined
  let isDirty = false
  let isTakingOver = false
  let lastTaken = 0

  /** While the file holds what the page is known to have, the page's changes are made to that. */
  function noteOrigin(): void {
    if (file.read() === shown) change = file.prepareChange()
  }

  function open(): void {
    const content = file.read()
    if (!post || content === null || content === shown) return
    shown = content
    noteOrigin()
    post({ type: 'file-open', payload: { path, name: pathBaseName(path), readOnly, ...describe(content) } })
  }

  async function take(purpose: 'save' | 'handoff'): Promise<FileSnapshot | null> {
    clearTimeout(timer)
    clearTimeout(nextLook)
    timer = undefined
    if (!post || readOnly) return null
    lastTaken = Date.now()
    noteOrigin()
    const id = `file-snapshot-${++count}`
    const answer = await new Promise<FileSnapshot | { error: string } | null>((resolve) => {
      const end = setTimeout(() => resolve(null), longestAnswer)
      waiting.set(id, (given) => {
        clearTimeout(end)
        resolve(given)
      })
      post!({ type: 'file-snapshot', id, payload: { purpose } })
    })
    waiting.delete(id)
    if (answer === null || 'error' in answer) {
      // The page keeps its text, and may be able to tell it later.
      lookAgain()
      if (purpose === 'save') onFailure(answer?.error ?? null)
      return null
    }
    const content = 'bytes' in answer ? answer.bytes : answer.content
    // A page that edits bytes can't hand over text, and the other way round.
    if (typeof content !== typeof file.read()) {
      onFailure(null)
      return null
    }
    if (!isSame(content, shown)) {
      shown = content
      isTakingOver = true
      if (!isSame(content, file.read())) change?.(content as never)
      isTakingOver = false
    }
    noteOrigin()
    // Others may have changed the file, too.
    if (timer === undefined) open()
    lookAgain()
    return answer
  }

  function lookAgain(): void {
    clearTimeout(nextLook)
    if (isDirty && post) nextLook = setTimeout(() => void take('handoff'), pauseWhileDirty)
  }

  function noteSaved(version: FileSnapshot['version']): void {
    isDirty = false
    clearTimeout(nextLook)
    post?.({ type: 'file-saved', payload: { version } })
  }

  async function save(): Promise<void> {
    // Without a page there may still be text that an earlier one has left.
    if (!post && !readOnly) return void (await file.save())
    const taken = await take('save')
    if (taken && (await file.save())) noteSaved(taken.version)
  }

  async function saveUnasked(): Promise<void> {
    const taken = isDirty ? await take('handoff') : null
    if ((await file.saveUnasked()) && taken) noteSaved(taken.version)
  }

  let stop = () => {}
  return {
    connect(next) {
      post = next
      shown = null
      open()
      // The agent may change the file meanwhile, and somebody may take a change back.
      stop = file.subscribe(() => {
        noteOrigin()
        if (isTakingOver || timer !== undefined || waiting.size > 0) return
        // What was typed since the last look would be lost: it is put into what the file has now, and then the page gets both.
        if (isDirty && file.read() !== shown) void take('handoff')
        else open()
      })
    },
    disconnect() {
      post = null
      stop()
      clearTimeout(timer)
      clearTimeout(nextLook)
      timer = undefined
      for (const answer of waiting.values()) answer(null)
    },
    hear(note: FrameNote) {
      if (note.type === 'file-change') isDirty = note.payload.dirty
      if (note.type === 'file-change' && isDirty) {
        // The first change without a pause: from then on the file view keeps the page, also for somebody who goes on to another file.
        timer ??= setTimeout(() => void take('handoff'), Math.max(0, lastTaken + pauseBetweenTakings - Date.now()))
      } else if (note.type === 'file-save') void save()
      else if (note.type === 'file-unsupported') onGiveUp()
      else if (note.type === 'file-snapshot-result') {
        const { payload } = note
        waiting.get(note.id)?.('snapshot' in payload ? payload.snapshot : payload)
      }
    },
    settle: () => take('handoff'),
    leave: () => void (isDirty && take('handoff')),
    save,
    saveUnasked,
    isRunning: () => false,
  }
}

function isSame(one: Content, other: Content | null): boolean {
  if (typeof one === 'string' || typeof other === 'string' || !other) return one === other
  return one.length === other.length && one.every((byte, index) => byte === other[index])
}

function describe(content: Content): FileContent {
  return typeof content === 'string' ? { encoding: 'text', content } : { encoding: 'binary', bytes: content }
}
