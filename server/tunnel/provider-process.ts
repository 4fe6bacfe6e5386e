import { maskSecrets } from '../../src/lib/mask-secrets'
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
 * Runs a provider's program. `ended` brings its last words, with which `address` rejects when there is none yet. It ends with this
 * server, even when that is killed: nothing else may answer at its port then.
 */
export function runProvider({ program, args, variables, findAddress, signal }: Run): { address: Promise<string>; ended: Promise<string> } {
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
    () => {
      const lastWords = lastWordsOf(said, Object.values(variables ?? {}))
      fail(new HttpFailure(502, `The program of the provider ended${lastWords ? `: ${lastWords}` : ' without a word.'}`))
      return lastWords
    },
    () => {
      fail(new HttpFailure(500, 'The program of the provider could not be started.'))
      return ''
    },
  )
  return { address, ended }
}

/** Log lines begin with times and levels, and the reason stands in one of the last. */
function lastWordsOf(said: string, secrets: readonly string[]): string {
  const lines = secrets
    .reduce((text, secret) => text.replaceAll(secret, '••••'), said)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const reason = lines.findLast((line) => /\berr(or)?\b/i.test(line)) ?? lines.at(-1) ?? ''
  return maskSecrets([reason]).slice(0, 300)
}
