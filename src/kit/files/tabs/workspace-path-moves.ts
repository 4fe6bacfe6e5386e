import { isPathWithin, normalizePath } from '../../../lib/paths'
import { getRuntimeKey } from '../../../runtime/endpoint'

// Whoever moves a file or folder announces it here, so that all that is kept by path can follow. Whoever deletes one begins a move
// that leads nowhere.

type WorkspacePathMove = { runtimeKey: string; from: string; to: string }

type PendingMove = { runtimeKey: string; from: string; ended: Promise<unknown> }

const pendingMoves = new Set<PendingMove>()
const listeners = new Set<(move: WorkspacePathMove) => void>()

/** The first of the two calls ends the move. */
export function beginWorkspacePathMove(from: string): { commit(to: string): void; abort(): void } {
  const runtimeKey = getRuntimeKey()
  let end = () => {}
  const ended = new Promise<void>((resolve) => (end = resolve))
  const pending: PendingMove = { runtimeKey, from: normalizePath(from), ended }
  pendingMoves.add(pending)
  return {
    commit(to) {
      if (!pendingMoves.delete(pending)) return
      const move = { runtimeKey, from: pending.from, to: normalizePath(to) }
      for (const listener of [...listeners]) listener(move)
      end()
    },
    abort() {
      if (pendingMoves.delete(pending)) end()
    },
  }
}

function findPendingMove(path: string): PendingMove | undefined {
  const runtimeKey = getRuntimeKey()
  return [...pendingMoves].find((move) => move.runtimeKey === runtimeKey && isPathWithin(path, move.from))
}

export function isWorkspacePathMovePending(path: string): boolean {
  return findPendingMove(path) !== undefined
}

export function onWorkspacePathMoved(listener: (move: WorkspacePathMove) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Where `path` is after the move; null when the move doesn't concern it. */
export function remapMovedPath(path: string, from: string, to: string): string | null {
  const [target, source] = [normalizePath(path), normalizePath(from)]
  return isPathWithin(target, source) ? normalizePath(to) + target.slice(source.length) : null
}

/** Waits until nobody moves the path any more. Answers where it is then. */
export async function placeAfterMoves(path: string): Promise<string> {
  let place = path
  const stop = onWorkspacePathMoved(({ from, to }) => {
    place = remapMovedPath(place, from, to) ?? place
  })
  try {
    for (let move = findPendingMove(place); move; move = findPendingMove(place)) await move.ended
    return place
  } finally {
    stop()
  }
}
