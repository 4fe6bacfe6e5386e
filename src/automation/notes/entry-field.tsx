import { type KeyboardEvent, type ReactNode, useEffect } from 'react'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { forgetForm, keepForm, readLeftForm } from '../../kit/left-forms'
import { getRuntimeKey } from '../../runtime/endpoint'
import { useUIStore } from '../../shell/ui-store'
import { createWindowStorage, joinEntries } from '../../shell/window-storage'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { keepFocusInside } from '../../ui/field-box'
import { Textarea } from '../../ui/textarea'
import { DictationButton } from '../../voice/dictation-button'
import { lastingKey } from '../../runtime/lasting-texts'
import { goOnAtEnd } from '../../ui/text-entry'

/** What was begun in these fields, by server, project and field. It is there again when the user comes back. */
type BegunEntries = { texts: Readonly<Record<string, string>> }
const name = lastingKey('morvalen.begun-entries')
const storage = createWindowStorage<BegunEntries>({ texts: joinEntries })
const useBegunEntries = create<BegunEntries>()(
  persist((): BegunEntries => ({ texts: {} }), {
    name,
    storage,
    onRehydrateStorage: () => (state) => state && storage.markSaved(state),
  }),
)

// What was added in one window must not wait in another, to be added once more.
globalThis.window?.addEventListener?.('storage', ({ key }) => key === name && void useBegunEntries.persist.rehydrate())

/** Behind what stands there, wherever the user is by now. */
function addBegun(key: string, words: string): void {
  const text = useBegunEntries.getState().texts[key]?.trimEnd()
  setBegun(key, text ? `${text} ${words}` : words)
}

function setBegun(key: string, text: string): void {
  useBegunEntries.setState(({ texts: { [key]: _former, ...others } }) => ({ texts: text ? { ...others, [key]: text } : others }))
}

/** In front of what was begun since, which may be about something else. */
function putBack(key: string, text: string, isMultiline: boolean): void {
  const next = useBegunEntries.getState().texts[key]?.trimStart()
  setBegun(key, next ? text.trimEnd() + (isMultiline ? '\n' : ' ') + next : text)
}

/** What is being sent, which takes a while where nobody can be reached. Until it has arrived it stands nowhere else. */
const onTheirWay = new Map<string, readonly string[]>()
const formOf = (key: string) => `entry:${key}`

function setOnTheirWay(key: string, texts: readonly string[]): void {
  onTheirWay.set(key, texts)
  keepForm(formOf(key), texts.length > 0 ? { texts } : null)
}

/** What was on its way when an earlier page ended, unless it has arrived all the same. */
async function takeLeft(key: string, isMultiline: boolean, entries: readonly string[]): Promise<void> {
  if (onTheirWay.has(key)) return
  onTheirWay.set(key, [])
  const left = await readLeftForm(formOf(key))
  if (!Array.isArray(left?.texts)) return
  forgetForm(formOf(key))
  const missing = left.texts.filter((text) => !entries.includes(String(text).trim()))
  if (missing.length > 0) putBack(key, missing.join(isMultiline ? '\n' : ' '), isMultiline)
}

/** Whoever comes to the field goes on behind what they had begun. Later the browser knows where they were. */
const goOnWhereBegun = (field: HTMLTextAreaElement | null) => field?.addEventListener('focus', () => goOnAtEnd(field), { once: true })

type EntryFieldProps = {
  /** Of the project and the field. */
  id: string
  placeholder: string
  addLabel: string
  longest: number
  /** The texts of those that there are. Null: nobody knows yet. */
  entries: readonly string[] | null
  isMultiline?: boolean
  /** Of a name, a few words are typed sooner. */
  hasDictation?: boolean
  /** Rejects when it could not be added: then the text comes back. */
  onAdd(text: string): Promise<unknown>
  children?: ReactNode
}

/** A field for a new entry, with a button that adds it. */
export function EntryField({
  id,
  placeholder,
  addLabel,
  longest,
  entries,
  isMultiline = false,
  hasDictation = true,
  onAdd,
  children,
}: EntryFieldProps) {
  const key = `${getRuntimeKey()}:${id}`
  const text = useBegunEntries(({ texts }) => texts[key]) ?? ''
  const isMobile = useUIStore((state) => state.isMobile)
  const isTooLong = text.length > longest
  const canAdd = text.trim() !== '' && !isTooLong
  useEffect(() => void (entries && takeLeft(key, isMultiline, entries)), [key, isMultiline, entries])

  async function add(): Promise<void> {
    if (!canAdd) return
    setBegun(key, '')
    // Its copy takes the place of that of an earlier page, also where the entries can't be read yet.
    await takeLeft(key, isMultiline, entries ?? [])
    setOnTheirWay(key, [...(onTheirWay.get(key) ?? []), text])
    try {
      await onAdd(text.trim())
    } catch {
      putBack(key, text, isMultiline)
    }
    const texts = onTheirWay.get(key) ?? []
    setOnTheirWay(key, texts.toSpliced(texts.indexOf(text), 1))
  }

  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isImeComposing(event)) return
    const adds = !isMultiline || event.ctrlKey || event.metaKey || (!isMobile && !event.shiftKey)
    if (!adds) return
    event.preventDefault()
    void add()
  }

  return (
    <div
      className="mv-field flex shrink-0 items-end rounded-lg border border-border bg-elevated pe-1 has-[textarea:focus-visible]:border-focus dark:border-border-strong"
      onMouseDown={keepFocusInside}
    >
      <div className="min-w-0 grow">
        <Textarea
          ref={goOnWhereBegun}
          simple
          rows={1}
          aria-label={placeholder}
          placeholder={placeholder}
          spellCheck={isMultiline}
          value={text}
          className={`min-h-8 px-2.5 py-1.5 pointer-coarse:py-3 ${isMultiline ? 'max-h-60' : 'max-h-32'}`}
          onChange={({ target }) => setBegun(key, isMultiline ? target.value : target.value.replace(/\r?\n/g, ' '))}
          onKeyDown={handleKey}
        />
      </div>
      {text.length > longest * 0.9 && (
        <span className={`shrink-0 px-1 py-2 text-meta tabular-nums ${isTooLong ? 'text-error' : 'text-muted-foreground'}`}>
          {text.length}/{longest}
        </span>
      )}
      <div className="mv-touch-buttons flex shrink-0 py-0.5">
        {hasDictation && <DictationButton onTranscript={(words) => addBegun(key, isMultiline ? words : words.replace(/\r?\n/g, ' '))} />}
        {children}
        <IconButton icon="add" label={addLabel} disabled={!canAdd} onClick={() => void add()} />
      </div>
    </div>
  )
}
