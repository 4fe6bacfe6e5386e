import type { DraftIdentity } from '../../../sessions/drafts/composer-drafts'
import { useUIStore } from '../../../shell/ui-store'
import { isLargePastedText } from '../../attachments/large-paste'
import type { ComposerEditorHandle } from '../../../kit/editor/editor-types'
import { clipboardFiles } from '../../../kit/editor/paste-text'
import { attachGivenFiles, attachPastedText, citedFiles, insertFitted } from './attach-pasted'
import type { InlineDoublePasteDetector } from './double-paste'

export type PasteTarget = {
  identity: DraftIdentity
  editor: ComposerEditorHandle
  /** Whose text the editor shows. */
  readScope(): string
  detector: InlineDoublePasteDetector
  /** Lets the user choose what becomes of a large text. */
  offer(text: string): void
}

/** An address pasted over words that are none makes a link of them. */
function isLinkPaste(pasted: string, selected: string): boolean {
  return /^https?:\/\/[^\s()]+$/i.test(pasted) && /\S/.test(selected) && !/\n|:\/\/|[[\]]/.test(selected)
}

/** Takes what is pasted into a prompt, not into a shell command. What it leaves alone the editor pastes. */
export function handleComposerPaste(event: ClipboardEvent, target: PasteTarget): void {
  const { identity, editor, detector } = target
  const data = event.clipboardData
  if (!data) return
  const text = data.getData('text/plain')
  const files = clipboardFiles(data)
  const { start, end } = editor.getSelection()
  const selected = editor.getValue().slice(start, end)
  const isLink = isLinkPaste(text.trim(), selected)
  const isText = !isLink && files.length === 0
  // Words of a message stay words, however many they are.
  if (isText && citedFiles.get()?.pasteCopiedWords(event, text, target)) return undefined
  if (isText && isLargePastedText(text)) return pasteLargeText(event, text, target)
  detector.invalidate()
  if (isLink) {
    event.preventDefault()
    editor.replaceRange(start, end, `[${selected}](${text.trim()})`)
  } else if (files.length > 0) {
    event.preventDefault()
    // Beside copied files the text is only their names.
    void attachGivenFiles(identity, editor, files, files.some(({ type }) => type.startsWith('image/')) ? text : '')
  }
}

function pasteLargeText(event: ClipboardEvent, text: string, { identity, editor, readScope, detector, offer }: PasteTarget): void {
  const { largeTextPasteBehavior: behavior } = useUIStore.getState()
  const snapshot = () => ({ scope: readScope(), value: editor.getValue(), selection: editor.getSelection() })
  const first = behavior === 'inline-double-paste' ? detector.beginPaste(text, snapshot(), performance.now()) : null
  if (behavior === 'inline' || (behavior === 'inline-double-paste' && !first)) return
  event.preventDefault()
  if (first) {
    void attachPastedText(identity, text).then((reference) => {
      if (reference && detector.isUntouched(first, snapshot())) insertFitted(editor, reference, { start: first.from, end: first.to })
    })
  } else if (behavior === 'attach') void attachPastedText(identity, text, editor)
  else offer(text)
}
