import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { z } from 'zod'
import type { NetworkOperation } from '../../contract/git-network'

// A clone is noted in the browser before it runs. A page that reloads in the middle then still knows of it, and no second one
// starts beside it. Servers and addresses are noted only as digests.

const storageKey = 'morvalen.clones'
const mostNotes = 64

const notesSchema = z.array(z.object({ server: z.string(), operationId: z.string(), essence: z.string() }))
type CloneNote = z.output<typeof notesSchema>[number]

export class CloneRefusedError extends Error {
  /** "pending": the end of another one on this server has not been seen. */
  constructor(readonly problem: 'storage' | 'pending') {
    super(`Clone refused: ${problem}`)
  }
}

const digest = (value: unknown) => bytesToHex(sha256(utf8ToBytes(JSON.stringify(value))))

function noteOf(runtimeKey: string, { operationId, runtimeIdentity, target }: NetworkOperation): CloneNote {
  return { server: digest(runtimeKey), operationId, essence: digest([runtimeIdentity, target]) }
}

/** All windows share the notes, so they are read anew for every question. */
export function createCloneNotes(getStorage: () => Pick<Storage, 'getItem' | 'setItem'>) {
  /** Damaged notes name no clone that could be asked for, and must not stop all later ones. */
  function read(): CloneNote[] {
    try {
      return notesSchema.parse(JSON.parse(getStorage().getItem(storageKey) ?? ''))
    } catch {
      return []
    }
  }

  function write(notes: CloneNote[]): void {
    try {
      getStorage().setItem(storageKey, JSON.stringify(notes.slice(-mostNotes)))
    } catch {
      throw new CloneRefusedError('storage')
    }
  }

  /** The clone of this server whose end this browser has not seen. */
  function find(runtimeKey: string): CloneNote | undefined {
    return read().find(({ server }) => server === digest(runtimeKey))
  }

  function assertNone(runtimeKey: string): void {
    if (find(runtimeKey)) throw new CloneRefusedError('pending')
  }

  return {
    find,
    assertNone,
    add(runtimeKey: string, operation: NetworkOperation): void {
      assertNone(runtimeKey)
      write([...read(), noteOf(runtimeKey, operation)])
    },
    matches(note: CloneNote, runtimeKey: string, operation: NetworkOperation): boolean {
      return JSON.stringify(note) === JSON.stringify(noteOf(runtimeKey, operation))
    },
    remove(operationId: string): void {
      write(read().filter((note) => note.operationId !== operationId))
    },
  }
}

export const cloneNotes = createCloneNotes(() => localStorage)
