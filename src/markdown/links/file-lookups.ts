import { filesByNameSchema } from '../../contract/files'
import { fewAtATime } from '../../lib/in-turn'
import { normalizePath } from '../../lib/paths'
import { getRuntimeApis } from '../../runtime/apis'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isVSCodeWebView } from '../../runtime/platform'

// Whether the files exist that an answer names. Answers are full of paths, and many name the same.

type Lookup<Answer> = {
  answer: Promise<Answer>
  /** Nothing was found. The agent may make the file any moment, so that is not believed for long. */
  missingSince?: number
}

const mostLookups = 2_000
const missingFor = 15_000

/** The one used last is the last one. */
const existence = new Map<string, Lookup<boolean>>()
const names = new Map<string, Lookup<string | null>>()

export function checkFileReferenceExists(path: string, directory: string): Promise<boolean> {
  const normalized = normalizePath(path)
  if (!normalized) return Promise.resolve(false)
  return lookUp(existence, `${directory}\0${normalized}`, false, async () => {
    const statFile = getRuntimeApis()!.files!.statFile!
    return inTurn(() => statFile(normalized, { directory, optional: true })).then(({ isMissing }) => !isMissing, whenRefused(false))
  })
}

/** The one file of this name; null when there are none or several. */
export function findFileByName(name: string, directory: string): Promise<string | null> {
  if (!name || !directory || isVSCodeWebView()) return Promise.resolve(null)
  return lookUp(names, `${directory}\0${name}`, null, async () => {
    const ask = () => callServer('/api/fs/find-by-name', filesByNameSchema, { directory, query: { name } })
    return inTurn(ask).then(({ paths }) => (paths.length === 1 ? paths[0]! : null), whenRefused(null))
  })
}

/** All who ask for the same share one request. One that the server did not answer is made again. */
function lookUp<Answer>(known: Map<string, Lookup<Answer>>, file: string, missing: Answer, ask: () => Promise<Answer>): Promise<Answer> {
  // Another server may have the same folder with other files.
  const key = `${getRuntimeKey()}\0${file}`
  const found = known.get(key)
  known.delete(key)
  if (found && Date.now() - (found.missingSince ?? Infinity) < missingFor) {
    known.set(key, found)
    return found.answer
  }
  for (const oldest of known.keys()) {
    if (known.size < mostLookups) break
    known.delete(oldest)
  }
  const lookup: Lookup<Answer> = {
    answer: ask().then(
      (answer) => {
        if (answer === missing) lookup.missingSince = Date.now()
        return answer
      },
      () => {
        if (known.get(key) === lookup) known.delete(key)
        return missing
      },
    ),
  }
  known.set(key, lookup)
  return lookup.answer
}

// ---- a few requests at a time

const inTurn = fewAtATime(6)

/** A refusal is an answer. A server in trouble may say something else the next time. */
function whenRefused<Answer>(answer: Answer): (error: unknown) => Answer {
  return (error) => {
    if (error instanceof ServerCallError && error.status < 500) return answer
    throw error
  }
}
