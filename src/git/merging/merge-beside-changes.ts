import { translateNow } from '../../i18n/translate-now'
import { toast } from '../../ui/toast'
import { placeOf } from '../network/transfer-texts'
import { mergeBranch } from './merging-api'
import { runOperation } from './run-operation'

/**
 * Brings in a branch of a remote while there are uncommitted changes. Git leaves them alone unless they are in the way; then the user is
 * asked. `goOn` comes after a merge without conflicts. Answers whether something happened.
 */
export function mergeBesideChanges(
  directory: string,
  current: string,
  from: { remote: string; branch: string },
  goOn?: () => void,
): Promise<boolean> {
  const place = placeOf(from)
  const name = translateNow('gitView.operation.of.merge', { name: place })
  const tellSuccess = () => void toast.success(translateNow('gitView.branch.merged', { branch: place }))
  const begin = (stash?: string) => mergeBranch(directory, `remotes/${place}`, { stash, current })
  return runOperation(directory, name, begin, undefined, undefined, goOn ?? tellSuccess)
}
