import { z } from 'zod'
import { TraceKind, type Trace } from '../../storage/traces'
import type { Checkout } from '../checkout'

// Which stashes are to come back to the checkout that they were made in. No window has to live until then, nor this server.

const markSchema = z.object({
  /** Git's own data of the checkout. */
  checkout: z.string(),
  name: z.string(),
  /** The newest stash before this one. */
  former: z.string().nullable(),
  /** Missing until git has made it. */
  commit: z.string().optional(),
  /** Why it could not come back when that was tried last. */
  hindrance: z.string().optional(),
})
export type StashMark = Trace<z.output<typeof markSchema>>

const marks = new TraceKind('stash', markSchema)

/** To be called before git is told to make the stash. */
export function markStash({ ownData }: Checkout, name: string, former: string | null): Promise<StashMark> {
  return marks.note({ checkout: ownData, name, former })
}

export function listMarks({ ownData }: Checkout): StashMark[] {
  return [...marks.all].filter(({ data }) => data.checkout === ownData)
}

export async function unmarkStash(checkout: Checkout, commit: string): Promise<void> {
  await Promise.all(findMarks(checkout, commit).map((mark) => mark.strike()))
}

export async function noteHindrance(checkout: Checkout, commit: string, hindrance: string): Promise<void> {
  await Promise.all(findMarks(checkout, commit).map((mark) => mark.change({ ...mark.data, hindrance })))
}

function findMarks(checkout: Checkout, commit: string): StashMark[] {
  return listMarks(checkout).filter(({ data }) => data.commit === commit)
}
