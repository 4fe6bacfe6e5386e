import { pause } from '../../lib/pause'
import { randomId } from '../../lib/random-id'
import type { PromptFile } from './prompt-files'

// An attached file is a data: address of megabytes. In the text of a request all of them would be copied several times in one go,
// while the window stands still for seconds. So a short mark takes their place there, and the file is put in where the request leaves.

const longest = 100_000
const prefix = 'morvalen-long-address:'
const markPattern = new RegExp(`(${prefix}[\\w-]+)`)

const contents = new Map<string, Blob>()

/** Calls `send` with marks for the long addresses. They stand for them until it has settled. */
export async function markLongAddresses<Result>(
  files: PromptFile[] | undefined,
  send: (files: PromptFile[] | undefined) => Promise<Result>,
): Promise<Result> {
  const marks: string[] = []
  const marked: PromptFile[] = []
  try {
    for (const file of files ?? []) {
      // What would have to be escaped in JSON stays in its text.
      if (file.uri.length < longest || !/^data:[\w/+.-]+;base64,/.test(file.uri)) marked.push(file)
      else {
        const mark = prefix + randomId()
        contents.set(mark, new Blob([file.uri]))
        marks.push(mark)
        marked.push({ ...file, uri: mark })
        // The window may draw in between.
        await pause(0)
      }
    }
    return await send(files && marked)
  } finally {
    for (const mark of marks) contents.delete(mark)
  }
}

export function insertLongAddresses(body: RequestInit['body']): RequestInit['body'] {
  if (contents.size === 0 || typeof body !== 'string') return body
  const pieces = body.split(markPattern)
  return pieces.length === 1 ? body : new Blob(pieces.map((piece) => contents.get(piece) ?? piece))
}
