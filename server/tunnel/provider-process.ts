import { HttpFailure } from '../http/failure'
import { follow, ownGroup } from '../processes/run-program'
import { outerVariables } from '../processes/outer-variables'
import { startApart } from '../processes/start-apart'

/** Of what a provider says only the end matters. */
const longestMemory = 16_000

type Run = {
  program: string
  args: readonly string[]
  variables?: Record<string, string>
  /** Finds the public address in what the program has said so far. */
  findAddress: (said: string) => string | null | Promise<string | null>
  signal: AbortSignal
}

/**
 * Runs a provider's program. `address` rejects with its last words when it ends before there is one. It ends with this server, even
 * when that is killed: nothing else may answer at its port then.
 */
export function runProvider({ program, args, variables, findAddress, signal }: Run): { address: Promise<string>; ended: Promise<void> } {
  let said = ''
  let found = (_address: string) => {}
  let fail = (_reason: unknown) => {}
  const address = new Promise<string>((resolve, reject) => ([found, fail] = [resolve, reject]))
  // Once it stands nobody waits for the address any more.
  address.catch(() => {})
  const hear = async (text: string) => {
    said = (said + text).slice(-longestMemory)
    const place = await findAddress(said)
    if (place) found(place)
  }

  const folder = process.cwd()
  const child = startApart({ file: program, args, options: { ...ownGroup(folder), env: { ...outerVariables(), ...variables } }, input: '' })
  const ended = follow(child, folder, { signal, onMessage: (text) => void hear(text).catch(fail) }, true).then(
    () => fail(new HttpFailure(502, lastWordsOf(said))),
    () => fail(new HttpFailure(500, 'The program of the provider could not be started.')),
  )
  return { address, ended }
}

/** Log lines begin with times and levels, and the reason stands in one of the last. */
function lastWordsOf(said: string): string {
  const lines = said
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const reason = lines.findLast((line) => /\berr(or)?\b/i.test(line)) ?? lines.at(-1)
  return reason ? `The program of the provider ended: ${reason.slice(0, 300)}` : 'The program of the provider ended without a word.'
}
