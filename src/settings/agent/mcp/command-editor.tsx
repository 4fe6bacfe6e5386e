import { type ClipboardEvent, useState } from 'react'
import { Textarea } from '../../../ui/textarea'
import { readArguments } from './command-line'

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
  /** What has been cut into its arguments, or came so. It isn't cut again: one of them may have blanks in it. */
  const [settled, setSettled] = useState(text)
  // A change from outside. An unfinished line is none.
  if (value !== told) {
    setTold(value)
    if (toWords(text).join('\n') !== value.join('\n')) {
      setText(value.join('\n'))
      setSettled(value.join('\n'))
    }
  }
  const change = (next: string) => {
    setText(next)
    const words = toWords(next)
    const url = words.length === 1 ? /^https?:\/\/\S+$/i.exec(words[0]!.trim())?.[0] : undefined
    if (url) onDetectUrl(url)
    else onChange(words)
  }
  const settle = (typed: string) => {
    const next = typed === settled ? typed : readArguments(typed).join('\n')
    setSettled(next)
    change(next)
  }
  /** A command out of some documentation comes as one line, and so does a path. */
  const paste = (event: ClipboardEvent<HTMLTextAreaElement>) => {
    const pasted = event.clipboardData.getData('text/plain').trim().replace(/^\$ /, '')
    const { selectionStart, selectionEnd, value: present } = event.currentTarget
    const replacesAll = selectionStart === 0 && selectionEnd === present.length
    if (!replacesAll || /\n/.test(pasted) || !/\s/.test(pasted)) return
    event.preventDefault()
    settle(pasted)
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
      onBlur={() => settle(text)}
      {...labels}
    />
  )
}
