import type { MultirunMetadata } from '../../contract/sessions'
import { readMorvalenMetadata, withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { updateSessionMetadata } from '../../sessions/metadata/session-metadata'
import type { MultiRunGroup, MultiRunMember } from '../../sessions/attempts/run-index'

const longestTitle = 200

function changeMembership({ session }: MultiRunMember, change: (held: MultirunMetadata) => MultirunMetadata | undefined) {
  return updateSessionMetadata(session.id, session.directory, (metadata) => {
    const { multirun } = readMorvalenMetadata({ metadata })
    return multirun ? withMorvalenMetadata(metadata, { multirun: change(multirun) }) : metadata
  })
}

/** Rejects when not all of its sessions could be told. */
export async function renameRun({ lanes, fusions }: MultiRunGroup, text: string): Promise<void> {
  const title = text.trim().slice(0, longestTitle)
  if (title) await Promise.all([...lanes, ...fusions].map((member) => changeMembership(member, (held) => ({ ...held, title }))))
}

/** From now on it is an ordinary session. */
export async function detachMember(member: MultiRunMember): Promise<void> {
  await changeMembership(member, () => undefined)
}
