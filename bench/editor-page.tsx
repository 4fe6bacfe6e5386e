/*
 * Puts `bench.timeOpening` on the window, which opens a text either in CodeEditor within its
 * providers or in a bare CodeMirror view, and times it. Both mount into the same `#root` element,
 * and `close` holds what takes down the last one, so each timing runs it first.
 */
import '../src/theme/styles.css'
import { defaultKeymap, history, historyKeymap } from '@codemirror/commands'
import { defaultHighlightStyle, LanguageDescription, syntaxHighlighting } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { EditorView, keymap, lineNumbers } from '@codemirror/view'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { CodeEditor } from '../src/files/editor/code-editor'
import { useFileLanguage } from '../src/files/editor/file-language'
import { LocaleProvider } from '../src/i18n/i18n-provider'
import { ThemeSystemProvider } from '../src/theme/theme-system'

// A page that shows a file in our editor and nothing else, and the same with the library alone.

const place = document.getElementById('root') as HTMLElement

function File({ text }: { text: string }) {
  const [value, setValue] = useState(text)
  const language = useFileLanguage('file.ts', value)
  return <CodeEditor value={value} onChange={setValue} extensions={language} enableSearch />
}

let close = () => {}

function openOurs(text: string): void {
  const root: Root = createRoot(place)
  close = () => root.unmount()
  // Makes React commit before this returns. timeOpening looks for the editable element right
  // after, and would find none if the render were still scheduled.
  flushSync(() =>
    root.render(
      <ThemeSystemProvider>
        <LocaleProvider>
          <File text={text} />
        </LocaleProvider>
      </ThemeSystemProvider>,
    ),
  )
}

const typescript = LanguageDescription.matchFilename(languages, 'file.ts')!

function openPlain(text: string): void {
  const view = new EditorView({
    doc: text,
    parent: place,
    extensions: [
      lineNumbers(),
      history(),
      keymap.of([...defaultKeymap, ...historyKeymap]),
      syntaxHighlighting(defaultHighlightStyle),
      typescript.support ?? [],
      EditorView.theme({ '&': { height: '100%' } }),
    ],
  })
  close = () => view.destroy()
}

/**
 * A frame callback runs before its frame is painted. The message posted from there arrives as a
 * later task, once the browser has had its turn to paint.
 */
async function untilPainted(): Promise<void> {
  await new Promise(requestAnimationFrame)
  await new Promise<void>((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => resolve()
    port2.postMessage(null)
  })
}

const page = {
  /** From the text until the first letter that is typed stands in the page. */
  async timeOpening(text: string, isPlain: boolean): Promise<number> {
    // Fills in `typescript.support`; without it the plain editor would open with no language.
    await typescript.load()
    close()
    await untilPainted()
    const started = performance.now()
    if (isPlain) openPlain(text)
    else openOurs(text)
    place.querySelector<HTMLElement>('[contenteditable="true"]')!.focus()
    // The cursor of a fresh editor is at the start, so the letter lands in front of the first
    // line. The text itself must not begin with `x`, or the loop below would end too early.
    document.execCommand('insertText', false, 'x')
    while (!place.querySelector('.cm-line')?.textContent?.startsWith('x')) await untilPainted()
    await untilPainted()
    return performance.now() - started
  },
}

export type EditorBenchPage = typeof page
Object.assign(window, { bench: page })
