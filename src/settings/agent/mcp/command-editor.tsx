import { type ClipboardEvent, useState } from 'react'
import { Textarea } from '../../../ui/textarea'
import { splitCommandLine } from './command-line'

type McpCommandEditorProps = {
  value: readonly string[]
  onChange: (words: string[]) => void
  /** Gets an address that is typed as the whole command. */
  onDetectUrl: (url: string) => void
  'aria-label': string
}

const toWords = (text: string) => text.split('\n').filter((line) => line.trim() !== '')

/** A command with one argument a line, so that nobody has to think of quotes. */
export function McpCommandEditor({ value, onChange, onDetectUrl, ...labels }: McpCommandEditorProps) {
  const [text, setText] = useState(value.join('\n'))
  const [told, setTold] = useState(value)
  // A change from outside. An unfinished line is none.
  if (value !== told) {
    setTold(value)
    if (toWords(text).join('\n') !== value.join('\n')) setText(value.join('\n'))
  }
  const change = (next: string) => {
    setText(next)
    const words = toWords(next)
    const url = words.length === 1 ? /^https?:\/\/\S+$/i.exec(words[0]!.trim())?.[0] : undefined
    if (url) onDetectUrl(url)
    else onChange(words)
  }
  /** A command out of some documentation comes as one line. */
  const paste = (event: ClipboardEvent<HTMLTextAreaElement>) => {
    const pasted = event.clipboardData.getData('text/plain').trim().replace(/^\$ /, '')
    const { selectionStart, selectionEnd, value: present } = event.currentTarget
    const replacesAll = selectionStart === 0 && selectionEnd === present.length
    if (!replacesAll || /\n/.test(pasted) || !/\s/.test(pasted)) return
    event.preventDefault()
    change(splitCommandLine(pasted).join('\n'))
  }
  return (
    <Textarea
      dir="ltr"
      rows={Math.max(4, value.length + 1)}
      value={text}
      placeholder={'npx\n-y\n@modelcontextprotocol/server-postgres\npostgresql://user:password@host/database'}
      className="font-mono text-code leading-5"
      onChange={(event) => change(event.target.value)}
      onPaste={paste}
      onBlur={() =>
        change(
          toWords(text)
            .map((line) => line.trim())
            .join('\n'),
        )
      }
      {...labels}
    />
  )
}
