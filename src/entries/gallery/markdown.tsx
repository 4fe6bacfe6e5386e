/*
 * Plays sample texts into the markdown renderer at a chosen speed, as if an answer were arriving,
 * and offers a field to paste copied parts into. The chosen name picks a text, a hook works out
 * how many of its characters are there by now, and the renderer gets that much of it. Position and
 * playing are kept in the hook; whether the text is done is derived from them on each render and
 * never stored.
 */
import { useEffect, useState } from 'react'
import { MarkdownRenderer } from '../../markdown/markdown-renderer'
import type { TextPart } from '../../runtime/opencode/records'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { NumberInput } from '../../ui/number-input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { Textarea } from '../../ui/textarea'
import type { GalleryPage } from './gallery-page'

// Every file in markdown-samples/ is a text here. `&sample=tables` opens the page with that one.

export const page: GalleryPage = {
  title: 'Answers while they are written',
  sections: [
    { title: 'Player', render: Player },
    { title: 'What a selection copies', render: PasteHere },
  ],
}

/**
 * Vite replaces this call when building, so its arguments must be literals. `eager` with `?raw`
 * yields the texts themselves, keyed by path, and nothing is loaded later.
 */
const files = import.meta.glob<string>('./markdown-samples/*.md', { eager: true, query: '?raw', import: 'default' })

/**
 * The pattern strips the folders and the ending: `./markdown-samples/tables.md` becomes `tables`.
 * The generated texts come last and would win over a file of the same name.
 */
const samples: Record<string, string> = {
  ...Object.fromEntries(Object.entries(files).map(([path, text]) => [path.replace(/^.*\/|\.md$/g, ''), text])),
  'fifty-tables': writeTables(50),
  'long-code': writeCode(2_000),
}

function Player() {
  // The address is read once, on mount; later choices do not change it. A name without a sample
  // leads to an empty text.
  const [name, setName] = useState(() => new URLSearchParams(location.search).get('sample') ?? 'answer')
  const [speed, setSpeed] = useState(1_000)
  const text = samples[name] ?? ''
  const { written, isPlaying, play, pause, round } = useWriting(text, speed)
  // Stays true during a pause, so a halted answer still counts as streaming and the button offers
  // "Go on".
  const isUnfinished = written < text.length
  // The part carries the whole text from the beginning, while `content` holds just the written
  // piece. The name is in the id, so another sample is another part.
  const part = { id: `prt_${name}`, type: 'text', messageID: 'msg_1', sessionID: 'ses_1', text, time: { start: 1, end: 2 } } as TextPart
  return (
    <>
      <div className="flex flex-wrap items-center gap-2">
        <Select value={name} onValueChange={setName}>
          <SelectTrigger aria-label="Sample" className="w-40">
            <SelectValue>{name}</SelectValue>
          </SelectTrigger>
          <SelectContent>
            {Object.keys(samples).map((sample) => (
              <SelectItem key={sample} value={sample}>
                {sample}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
        <NumberInput aria-label="Characters a second" value={speed} onValueChange={setSpeed} min={10} max={1_000_000} step={10} />
        <Button variant="outline" size="sm" onClick={isPlaying ? pause : play}>
          {isPlaying ? 'Pause' : isUnfinished ? 'Go on' : 'Write'}
        </Button>
      </div>
      <div role="group" aria-label="Answer">
        <MarkdownRenderer
          key={`${name} ${round}`}
          content={text.slice(0, written)}
          part={part}
          messageId="msg_1"
          isStreaming={isUnfinished}
        />
      </div>
    </>
  )
}

/** How much of the text is there, which at first is all of it. */
function useWriting(text: string, speed: number) {
  // The length is stored with the text it belongs to, so that it cannot be applied to another
  // sample.
  const [position, setPosition] = useState({ text, length: text.length })
  const [isPlaying, setPlaying] = useState(false)
  // Each time it begins, the text is a new answer.
  const [round, setRound] = useState(0)
  // After a change of sample the stored length is ignored and the new text counts as complete:
  // halted at 200 of 500, then switched, the other text shows in full. No effect is needed to
  // reset anything.
  const length = position.text === text ? position.length : text.length
  const isDone = length >= text.length
  // `isPlaying` may stay true after the end. The loop stops because this value turns false, which
  // makes the effect clean up.
  const isRunning = isPlaying && !isDone

  useEffect(() => {
    if (!isRunning) return undefined
    let last = performance.now()
    let frame = requestAnimationFrame(function write(now) {
      // A frame's timestamp can lie before the `performance.now()` taken above, and the text must
      // not shrink, hence the 0. At 1,000 characters a second a 16 ms frame adds 16; at 10 it adds
      // 0.16, so the length is kept as a fraction and rounded down only when handed out.
      const added = (Math.max(0, now - last) * speed) / 1_000
      last = now
      setPosition((current) => ({ text, length: Math.min(text.length, current.length + added) }))
      frame = requestAnimationFrame(write)
    })
    // `frame` is reassigned by each call, so this cancels the one now pending. A new speed
    // restarts the loop but keeps the position.
    return () => cancelAnimationFrame(frame)
  }, [isRunning, text, speed])

  return {
    round,
    written: Math.floor(length),
    isPlaying: isRunning,
    // Goes on from where it was halted, or starts at 0 when all is written. In the second case the
    // round rises too, which changes the renderer's key and mounts it afresh, as a new answer
    // would be.
    play() {
      setPosition({ text, length: isDone ? 0 : length })
      if (isDone) setRound(round + 1)
      setPlaying(true)
    },
    pause: () => setPlaying(false),
  }
}

function PasteHere() {
  // The switch lives in the shared UI store, not in this section, so it keeps its value when the
  // page is left.
  const isPlain = useUIStore((state) => state.copyMessagesAsPlainText)
  const setPlain = useUIStore((state) => state.setCopyMessagesAsPlainText)
  return (
    <>
      <Button variant="chip" size="xs" className="self-start" aria-pressed={isPlain} onClick={() => setPlain(!isPlain)}>
        Without markdown
      </Button>
      <Textarea aria-label="Pasted text" placeholder="Select something above, copy it and paste it here." className="font-mono text-code" />
    </>
  )
}

// ---- texts too long to be written by hand

function writeTables(count: number): string {
  // Cells hold code, prose and numbers, to give the columns different widths. Row 7 reads 292 ms
  // and 21 tries.
  const rows = Array.from(
    { length: 8 },
    (_, row) => `| \`step-${row}\` | The service answers after ${row * 40 + 12} ms | ${row * 3} | yes |`,
  )
  const table = ['| Step | What happens | Tries | Safe |', '| --- | --- | ---: | --- |', ...rows].join('\n')
  // The blank line before each table ends the paragraph above it. Fifty runs give 400 body rows.
  return Array.from({ length: count }, (_, index) => `Run ${index + 1} took a little longer than the one before.\n\n${table}`).join('\n\n')
}

function writeCode(lines: number): string {
  // Each line differs by its number, so no two are equal; `retries` runs from 0 to 4 and begins
  // again.
  const code = Array.from({ length: lines }, (_, line) => `  const value${line} = await read('file-${line}.txt', { retries: ${line % 5} })`)
  return ['```ts', ...code, '```'].join('\n')
}
