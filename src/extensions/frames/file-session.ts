import type { OpenFile } from '../../kit/files/open-file'
import { pathBaseName } from '../../lib/paths'
import type { FrameTask } from './extension-frame'
import type { FrameLink } from './frame-link'
import type { FrameNote } from './frame-messages'

type Snapshot = { content: string; version: string }
type SessionOptions = {
  file: OpenFile
  path: string
  readOnly: boolean
  onGiveUp(): void
  /** The page would not tell what it has. */
  onFailure(reason: string | null): void
}

/** In milliseconds. */
const longestAnswer = 10_000
const pauseBeforeTaking = 400

/**
 * The text of a file between the file view and the page that edits it. What is typed in the page is taken over a moment later and is
 * unsaved text from then on: a page that is stopped, updated or removed takes nothing with it.
 */
export function createFileSession({ file, path, readOnly, onGiveUp, onFailure }: SessionOptions): FrameTask {
  const waiting = new Map<string, (answer: Snapshot | { error: string } | null) => void>()
  let post: FrameLink['post'] | null = null
  let count = 0
  /** What the page is known to have. */
  let shown: string | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  function open(): void {
    const { status, text } = file.store.getState()
    if (!post || status !== 'text' || text === shown) return
    shown = text
    post({ type: 'file-open', payload: { path, name: pathBaseName(path), readOnly, encoding: 'text', content: text } })
  }

  async function take(purpose: 'save' | 'handoff'): Promise<Snapshot | null> {
    clearTimeout(timer)
    timer = undefined
    if (!post || readOnly) return null
    const id = `file-snapshot-${++count}`
    const answer = await new Promise<Snapshot | { error: string } | null>((resolve) => {
      const end = setTimeout(() => resolve(null), longestAnswer)
      waiting.set(id, (given) => {
        clearTimeout(end)
        resolve(given)
      })
      post!({ type: 'file-snapshot', id, payload: { purpose } })
    })
    waiting.delete(id)
    if (answer === null || 'error' in answer) {
      if (purpose === 'save') onFailure(answer?.error ?? null)
      return null
    }
    shown = answer.content
    if (file.store.getState().text !== answer.content) file.type(answer.content)
    return answer
  }

  async function save(): Promise<void> {
    const taken = await take('save')
    if (taken && (await file.save())) post?.({ type: 'file-saved', payload: { version: taken.version } })
  }

  let stop = () => {}
  return {
    connect(next) {
      post = next
      shown = null
      open()
      // The agent may change the file meanwhile, and somebody may take a change back.
      stop = file.store.subscribe(() => timer === undefined && waiting.size === 0 && open())
    },
    disconnect() {
      post = null
      stop()
      clearTimeout(timer)
      timer = undefined
      for (const answer of waiting.values()) answer(null)
    },
    hear(note: FrameNote) {
      if (note.type === 'file-change' && note.payload.dirty) timer ??= setTimeout(() => void take('handoff'), pauseBeforeTaking)
      else if (note.type === 'file-save') void save()
      else if (note.type === 'file-unsupported') onGiveUp()
      else if (note.type === 'file-snapshot-result') {
        const { payload } = note
        waiting.get(note.id)?.('snapshot' in payload ? payload.snapshot : payload)
      }
    },
    isRunning: () => false,
  }
}
