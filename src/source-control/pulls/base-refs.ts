import { peekBinding } from '../../accounts/repository-bindings'
import { instanceKey, type SourceControlContext } from '../../contract/source-control'
import { isSameRepository } from '../data/host-place'

type NewPullPlace = {
  directory: string
  /** Its name here. */
  branch: string
  /** Where it lies, or will lie, and its name there. */
  remote: string
  head: string
  target: SourceControlContext
  base: string
}

/** The branch that it goes into as it is there, which the one here may be far behind. */
export function listBaseRefs({ directory, branch, remote, head, target, base }: NewPullPlace): string[] {
  const hosted = peekBinding(directory)?.hosted ?? []
  const goal = hosted.find((one) => instanceKey(one) === instanceKey(target) && isSameRepository(one, target))?.remote
  const refs = [...new Set([goal ?? remote, remote])].map((name) => `refs/remotes/${name}/${base}`).concat(`refs/heads/${base}`)
  // From a fork its "main" may go into that of the original. It has no commits over itself, here and where it was pushed.
  const itself = [`refs/heads/${branch}`, ...(goal && goal !== remote ? [`refs/remotes/${remote}/${head}`] : [])]
  return refs.filter((ref) => !itself.includes(ref))
}
