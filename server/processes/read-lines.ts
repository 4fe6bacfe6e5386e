import type { Readable } from 'node:stream'

/** In letters. Nobody reads more of one line, and a program that never ends its line must not fill the memory. */
const longestLine = 16_000

/** Tells each line that a program writes. Of very long ones only the beginning counts. */
export function readLines(stream: Readable, onLine: (line: string) => void): void {
  let open = ''
  const append = (text: string) => (open += text.slice(0, longestLine - open.length))
  const finish = () => {
    const line = open.endsWith('\r') ? open.slice(0, -1) : open
    open = ''
    onLine(line)
  }
  stream.setEncoding('utf8').on('data', (text: string) => {
    const pieces = text.split('\n')
    append(pieces[0]!)
    for (const piece of pieces.slice(1)) {
      finish()
      append(piece)
    }
  })
  stream.on('end', () => open && finish())
}
