import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { changedTextSchema, type TextWriter, textWriterSchema } from '../../contract/project-context'
import { keepAdditions, mergeTexts } from '../../kit/files/merge-texts'
import { isRecord } from '../../lib/is-record'
import { parseJson } from '../../lib/parse-json'
import { randomId } from '../../lib/random-id'
import { readText, removeText, tellTextWritten, writeText } from '../../runtime/browser-storage'
import { ServerCallError } from '../../runtime/call-server'
import { getRuntimeKey, onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { lastingKey } from '../../runtime/lasting-texts'
import { getLocalStorage, registerPageHideFlush } from '../../runtime/storage'
import { followStream } from '../../sync/events/event-followers'
import { type FormerText, isGone } from './project-context-store'

// Texts that save themselves while somebody writes, though others and the agent write them as well.

export type SavedText = { text: string; version: string }

/**
 * Where a text lies on the server. `save` rejects with what the server answers: 409 with the text as it is there by now, 404 when it
 * is gone.
 */
export type TextPlace = {
  /** Unique on the server. */
  key: string
  /** In characters. */
  measure(text: string): { count: number; longest: number }
  save(text: string, former: FormerText, isLeaving: boolean): Promise<SavedText>
  /** Where saved texts may not be empty. */
  isOptional?: boolean
}

export type KeptTextState = {
  text: string
  /**
   * "clash": others have written other words into the same lines, and the user decides. "gone": it was deleted elsewhere. "long" and
   * "empty" texts are not saved as they are.
   */
  status: 'saved' | 'unsaved' | 'failed' | 'clash' | 'gone' | 'long' | 'empty'
  /** What the others have written there, if anything. */
  theirs?: string
}

const calmTime = 700
/** In milliseconds. Whoever never pauses is saved, too. */
const longestTyping = 3_000
/** In bytes. Browsers refuse more for a request that outlives its page. */
const mostWhenLeaving = 60_000
/** In characters. Longer ones would be felt with each key. */
const longestNoted = 100_000

export class KeptText {
  readonly store = createStore<KeptTextState>(() => ({ text: '', status: 'saved' }))
  readonly runtime = captureRuntime()
  /** How many views show it. */
  viewers = 0
  /** What the server has. */
  #known: SavedText
  /** What the user's changes are changes to. */
  #base: string
  /** Sent, and nobody knows whether it arrived. It is sent again before anything newer, so that the server can tell. */
  #unanswered: string | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #dueAt: number | undefined
  #saving: Promise<void> | null = null
  /** The server knows by it that what was saved last without this page hearing of it is no text of others. */
  #writer: TextWriter

  constructor(
    readonly place: TextPlace,
    found: SavedText,
  ) {
    const left = takeLeftText(place.key)
    // The page that left it may have sent one more call than it noted.
    this.#writer = left?.writer ? { ...left.writer, step: left.writer.step + 1 } : newWriter()
    this.#known = left ? { text: left.base, version: left.version } : found
    this.#base = this.#known.text
    this.store.setState({ text: left?.text ?? found.text })
    this.store.subscribe(() => this.#noteTyped())
    if (!left) return
    // The text that was left may have arrived all the same, which only the server knows.
    this.#unanswered = left.text
    this.store.setState({ status: this.#statusOf(left.text) })
    void this.flush()
  }

  get #text(): string {
    return this.store.getState().text
  }

  type(text: string): void {
    if (text === this.#text) return
    const { status } = this.store.getState()
    this.store.setState({ text, status: status === 'clash' || status === 'gone' ? status : this.#statusOf(text) })
    this.#saveSoon()
  }

  /** Takes over what others have written. */
  take(found: SavedText): void {
    // During a save its own text may come back by this way first.
    if (this.#saving || found.version === this.#known.version) return
    this.#known = found
    this.#merge()
  }

  #merge(): void {
    const { text, base, clashes } = this.#join()
    this.#base = base
    const theirs =
      clashes
        .map((clash) => clash.theirs.trim())
        .filter(Boolean)
        .join('\n\n') || undefined
    this.store.setState({ text, status: clashes.length > 0 ? 'clash' : this.#statusOf(text), theirs })
    if (clashes.length === 0) this.#saveSoon()
  }

  #join() {
    return keepAdditions(mergeTexts(this.#base, this.#text, this.#known.text))
  }

  /** Decides about the lines that both have changed. */
  settle(whose: 'mine' | 'theirs'): void {
    if (whose === 'theirs') {
      const { text, clashes } = this.#join()
      const settled = clashes.toReversed().reduce((whole, { from, to, theirs }) => whole.slice(0, from) + theirs + whole.slice(to), text)
      this.store.setState({ text: settled })
    }
    this.#base = this.#known.text
    this.store.setState({ status: this.#statusOf(this.#text) })
    void this.flush()
  }

  /** The text was deleted elsewhere. */
  noteGone(): void {
    clearTimeout(this.#timer)
    this.store.setState({ status: 'gone' })
  }

  /** Somebody has brought it back. */
  noteBack(): void {
    if (this.store.getState().status !== 'gone') return
    this.store.setState({ status: this.#statusOf(this.#text) })
    this.#saveSoon()
  }

  /** The words are somewhere else by now. */
  giveUp(): void {
    clearTimeout(this.#timer)
    this.#unanswered = null
    dropLeftText(this.runtime.runtimeKey, this.place.key)
    this.store.setState({ text: this.#known.text, status: 'saved' })
  }

  #statusOf(text: string): KeptTextState['status'] {
    if (text === this.#known.text) return 'saved'
    const { count, longest } = this.place.measure(text)
    if (count > longest) return 'long'
    return text.trim() === '' && !this.place.isOptional ? 'empty' : 'unsaved'
  }

  #saveSoon(): void {
    clearTimeout(this.#timer)
    this.#dueAt ??= Date.now() + longestTyping
    this.#timer = setTimeout(() => void this.flush(), Math.min(calmTime, Math.max(0, this.#dueAt - Date.now())))
  }

  get isWaiting(): boolean {
    return ['unsaved', 'failed'].includes(this.store.getState().status)
  }

  /** Answers whether the server has all that was written. */
  async flush(): Promise<boolean> {
    clearTimeout(this.#timer)
    this.#dueAt = undefined
    while (this.isWaiting) {
      const before = this.#text
      await (this.#saving ??= this.#save().finally(() => (this.#saving = null)))
      if (this.store.getState().status === 'failed' && this.#text === before) break
    }
    this.#keepLeft()
    return this.store.getState().status === 'saved'
  }

  #former(isRepeated: boolean): FormerText {
    const { id, step } = this.#writer
    if (!isRepeated) this.#writer = { id, step: step + 1 }
    return { version: this.#known.version, isRepeated, writer: this.#writer }
  }

  async #save(): Promise<void> {
    const isRepeated = this.#unanswered !== null
    const sent = this.#unanswered ?? this.#text
    this.#unanswered = sent
    try {
      const saved = await this.place.save(sent, this.#former(isRepeated), false)
      this.#unanswered = null
      this.#known = saved
      this.#base = sent
      // A copy of this tab has begun with the same one, and what is typed there is not this page's own.
      this.#writer = newWriter()
      dropLeftText(this.runtime.runtimeKey, this.place.key)
      // The server may have trimmed it, which nobody who writes on wants to see.
      this.store.setState({ status: this.#text === sent ? 'saved' : this.#statusOf(this.#text) })
    } catch (error) {
      if (error instanceof ServerCallError) this.#unanswered = null
      const changed = readChangedText(error)
      if (changed) {
        if (changed.isTaken) this.#base = sent
        this.#known = changed
        this.#merge()
      } else this.store.setState({ status: isGone(error) ? 'gone' : 'failed' })
    }
  }

  /** Null: the server lacks nothing. */
  #readLeft(): LeftText | null {
    const { text, status } = this.store.getState()
    if (status === 'saved' || status === 'empty') return null
    // What the user has yet to decide about is theirs to decide also next time.
    const version = status === 'clash' ? '' : this.#known.version
    return { text, base: this.#base, version, writer: this.#writer, keptAt: Date.now() }
  }

  /** A busy browser gives a page that is reloaded no time for its last words. */
  #noteTyped(): void {
    const left = this.#readLeft()
    noteTypedText(this.runtime.runtimeKey, this.place.key, left && left.text.length <= longestNoted ? left : null)
  }

  /** A page that crashes can't do it any more. Answers whether there is something that the server lacks. */
  #keepLeft(): boolean {
    const left = this.#readLeft()
    if (left) keepLeftText(this.runtime.runtimeKey, this.place.key, left)
    else dropLeftText(this.runtime.runtimeKey, this.place.key)
    return left !== null
  }

  /** The page or its server goes away: what can't be sent in this moment is there when the text is opened again. */
  leave(): void {
    const { text } = this.store.getState()
    if (!this.#keepLeft()) return
    clearTimeout(this.#timer)
    if (!this.isWaiting || new Blob([text]).size > mostWhenLeaving) return
    const isRepeated = this.#unanswered === text
    this.#unanswered = text
    this.place.save(text, this.#former(isRepeated), true).then(
      (saved) => {
        // The page has stayed after all.
        this.#unanswered = null
        this.#known = saved
        this.#base = text
        if (this.#text === text) this.store.setState({ status: 'saved' })
        dropLeftText(this.runtime.runtimeKey, this.place.key)
      },
      () => {},
    )
  }
}

const newWriter = (): TextWriter => ({ id: randomId(), step: 0 })

function readChangedText(error: unknown): (SavedText & { isTaken: boolean }) | null {
  if (!(error instanceof ServerCallError) || error.code !== 'TEXT_CHANGED') return null
  return changedTextSchema.safeParse(error.answer).data ?? null
}

// ---- those that are open

const open = new Map<string, KeptText>()

/** A text that was closed with unsaved words is still the same. */
function findKeptText(place: TextPlace, found: SavedText): KeptText {
  return open.get(place.key) ?? new KeptText(place, found)
}

/** Answers how its view is closed again. */
function showKeptText(text: KeptText): () => void {
  open.set(text.place.key, text)
  text.viewers += 1
  return () => {
    text.viewers -= 1
    void closeKeptText(text)
  }
}

async function closeKeptText(text: KeptText): Promise<void> {
  await text.flush()
  const isSettled = ['saved', 'empty'].includes(text.store.getState().status)
  // Somebody may have opened it again meanwhile.
  if (isSettled && text.viewers === 0 && open.get(text.place.key) === text) open.delete(text.place.key)
}

/** A text that somebody writes: `found` is what the server has. Give the component another key for another text. */
export function useKeptText(place: TextPlace, found: SavedText): { kept: KeptText } & KeptTextState {
  const [kept] = useState(() => findKeptText(place, found))
  const state = useStore(kept.store)
  useEffect(() => {
    const close = showKeptText(kept)
    const stopFollowing = followStream(({ type }) => type === 'connected' && void kept.flush())
    return () => {
      stopFollowing()
      close()
    }
  }, [kept])
  const { text, version } = found
  useEffect(() => kept.take({ text, version }), [kept, text, version])
  return { kept, ...state }
}

/** What was typed in this tab just before a reload goes out without anybody opening it. */
export function sendTypedTexts(places: readonly TextPlace[]): void {
  for (const place of places) {
    if (open.has(place.key) || readText(storageKey(getRuntimeKey(), place.key), 'sessionStorage') === null) continue
    const text = new KeptText(place, { text: '', version: '' })
    open.set(place.key, text)
    void closeKeptText(text)
  }
}

function leaveAll(): void {
  for (const text of open.values()) if (text.runtime.isCurrent()) text.leave()
}

registerPageHideFlush(leaveAll)
onRuntimeEndpointWillChange(({ runtimeKey }) => {
  if (runtimeKey === getRuntimeKey()) return
  leaveAll()
  open.clear()
})

// ---- what an earlier page could not send

/** `version`: of what the server had when it was left. */
type LeftText = { text: string; base: string; version: string; writer?: TextWriter; keptAt: number }

const prefix = lastingKey('morvalen.unsaved-text:')
const storageKey = (runtimeKey: string, key: string) => `${prefix}${runtimeKey}:${key}`

function keepLeftText(runtimeKey: string, key: string, left: LeftText): void {
  const name = storageKey(runtimeKey, key)
  try {
    getLocalStorage().setItem(name, JSON.stringify(left))
    tellTextWritten(name)
  } catch (error) {
    console.warn('An unsaved text could not be kept:', error)
  }
}

/** Only for the next page of this tab: another window would take it for one that nobody writes any more. */
function noteTypedText(runtimeKey: string, key: string, left: LeftText | null): void {
  const name = storageKey(runtimeKey, key)
  if (left) writeText(name, JSON.stringify(left), 'sessionStorage')
  else if (readText(name, 'sessionStorage') !== null) removeText(name, 'sessionStorage')
}

function dropLeftText(runtimeKey: string, key: string): void {
  const name = storageKey(runtimeKey, key)
  if (getLocalStorage().getItem(name) === null) return
  getLocalStorage().removeItem(name)
  tellTextWritten(name)
}

function takeLeftText(key: string): LeftText | null {
  const runtimeKey = getRuntimeKey()
  const name = storageKey(runtimeKey, key)
  const typed = readLeftText(readText(name, 'sessionStorage'))
  const kept = readLeftText(getLocalStorage().getItem(name))
  noteTypedText(runtimeKey, key, null)
  dropLeftText(runtimeKey, key)
  // After a crash the browser may give the tab back what it had long before.
  return typed && kept && kept.keptAt >= typed.keptAt ? kept : (typed ?? kept)
}

function readLeftText(stored: string | null): LeftText | null {
  const left = parseJson(stored ?? '')
  if (!isRecord(left)) return null
  const { text, base, version, writer, keptAt } = left
  if (typeof text !== 'string' || typeof base !== 'string' || typeof version !== 'string') return null
  return { text, base, version, writer: textWriterSchema.safeParse(writer).data, keptAt: typeof keptAt === 'number' ? keptAt : 0 }
}
