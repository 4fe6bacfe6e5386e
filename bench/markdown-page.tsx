import '../src/theme/styles.css'
import { marked } from 'marked'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { LocaleProvider } from '../src/i18n/i18n-provider'
import { MarkdownRenderer } from '../src/markdown/markdown-renderer'
import { ThemeSystemProvider } from '../src/theme/theme-system'

// A page that shows one answer and nothing else, and the same without our code.

const place = document.getElementById('root') as HTMLElement
let root: Root | null = null

function showAnswer(text: string, isStreaming = false): void {
  root ??= createRoot(place)
  const answer = <MarkdownRenderer content={text} messageId="msg_bench" isStreaming={isStreaming} isAnimated={false} />
  flushSync(() => root?.render(<ThemeSystemProvider><LocaleProvider>{answer}</LocaleProvider></ThemeSystemProvider>))
}

function clear(): void {
  root?.unmount()
  root = null
  place.replaceChildren()
}

/** What is sent in a frame arrives after it was drawn. */
async function untilPainted(): Promise<void> {
  await new Promise(requestAnimationFrame)
  const { port1, port2 } = new MessageChannel()
  await new Promise((resolve) => {
    port1.onmessage = resolve
    port2.postMessage(null)
  })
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
    const show = isPlain ? (part: string) => place.replaceChildren(part) : (part: string) => showAnswer(part, true)
    const started = performance.now()
    for (let length = from; length < text.length; ) {
      length = Math.min(text.length, from + Math.floor(((performance.now() - started) * charactersPerSecond) / 1000))
      show(text.slice(0, length))
      await new Promise(requestAnimationFrame)
    }
  },
  clear,
}

export type MarkdownBenchPage = typeof page
Object.assign(window, { bench: page })
