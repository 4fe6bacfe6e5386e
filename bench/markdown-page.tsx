import '../src/theme/styles.css'
import { marked } from 'marked'
import type { ReactNode } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { LocaleProvider } from '../src/i18n/i18n-provider'
import { MarkdownRenderer } from '../src/markdown/markdown-renderer'
import { ThemeSystemProvider } from '../src/theme/theme-system'

// A page that shows one answer and nothing else, and the same without our code.

const place = document.getElementById('root') as HTMLElement
const root = createRoot(document.createElement('div'))

/** The providers stay, as in the application: to a page, a new one is a change of its theme. */
function show(answer: ReactNode): void {
  flushSync(() =>
    root.render(
      <ThemeSystemProvider>
        <LocaleProvider>{createPortal(answer, place)}</LocaleProvider>
      </ThemeSystemProvider>,
    ),
  )
}

function showAnswer(text: string, isStreaming = false): void {
  show(<MarkdownRenderer content={text} messageId="msg_bench" isStreaming={isStreaming} isAnimated={false} />)
}

function clear(): void {
  show(null)
  place.replaceChildren()
}

declare const scheduler: { postTask(task: () => unknown, options: { priority: string }): Promise<unknown> }

/** A task that is posted in a frame runs right after its paint, and with this priority before what else was put off until then. */
async function untilPainted(): Promise<void> {
  await new Promise(requestAnimationFrame)
  await scheduler.postTask(() => {}, { priority: 'user-blocking' })
}

async function time(run: () => void | Promise<void>): Promise<number> {
  const started = performance.now()
  await run()
  return performance.now() - started
}

const page = {
  /** From the text to the painted answer, and until its code has its colours. The markup is that of both moments. */
  async timeAnswer(text: string) {
    clear()
    await untilPainted()
    const started = performance.now()
    showAnswer(text)
    await untilPainted()
    const painted = { time: performance.now() - started, html: place.innerHTML }
    while (place.querySelector('pre:not([data-md-lang])')) await new Promise((resolve) => setTimeout(resolve, 5))
    await untilPainted()
    return { painted, coloured: { time: performance.now() - started, html: place.innerHTML } }
  },
  timeParser: (text: string) => time(() => void marked.parse(text)),
  async timeMarkup(html: string) {
    clear()
    await untilPainted()
    return time(() => {
      place.innerHTML = html
      return untilPainted()
    })
  },
  /** Writes the text in every frame. The part before `from` is there at once. */
  async write(text: string, { from, charactersPerSecond, isPlain }: { from: number; charactersPerSecond: number; isPlain: boolean }) {
    const showPart = isPlain ? (part: string) => place.replaceChildren(part) : (part: string) => showAnswer(part, true)
    const started = performance.now()
    for (let length = from; length < text.length;) {
      length = Math.min(text.length, from + Math.floor(((performance.now() - started) * charactersPerSecond) / 1000))
      showPart(text.slice(0, length))
      await new Promise(requestAnimationFrame)
    }
  },
  clear,
}

export type MarkdownBenchPage = typeof page
Object.assign(window, { bench: page })
