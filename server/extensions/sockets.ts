import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import type { SocketBinding } from '../../src/contract/extensions'

// The sockets of other programs that a service works with, such as that of a container engine. They lie in different places on each machine.

type Wanted = { id: string; candidates: readonly string[] }

/** `chosen`: what the user has named in place of them. */
export function findSockets(wanted: readonly Wanted[], chosen: Readonly<Record<string, string>> = {}): SocketBinding[] {
  return wanted.map(({ id, candidates }) => {
    const override = Object.hasOwn(chosen, id) ? chosen[id]! : null
    const resolved = (override === null ? candidates : [override]).map(inFull).find(isSocket) ?? null
    return { id, override, resolved }
  })
}

/** As the service learns of them. */
export function socketVariables(bindings: readonly SocketBinding[]): Record<string, string> {
  return Object.fromEntries(
    bindings.flatMap(({ id, resolved }) => {
      return resolved === null ? [] : [[`MORVALEN_SOCKET_${id.toUpperCase().replaceAll('-', '_')}`, resolved]]
    }),
  )
}

const inFull = (path: string) => path.replace(/^~(?=\/)/, homedir())

function isSocket(path: string): boolean {
  // Windows lists its pipes nowhere.
  if (path.startsWith('\\\\.\\pipe\\')) return true
  try {
    return statSync(path, { throwIfNoEntry: false })?.isSocket() ?? false
  } catch {
    return false
  }
}
