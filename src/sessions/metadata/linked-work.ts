import type { LinkedWork } from '../../contract/sessions'
import type { SessionRecord } from '../../runtime/opencode/records'
import { isVSCodeWebView } from '../../runtime/platform'
import type { IconName } from '../../ui/icons/icon'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'

export type ShownWork = LinkedWork & { url: string }

/**
 * The pull requests that a session is about, or else its issues: once there is a pull request, that one tells how far the work is.
 * `branchPull`, the one of its branch, shows already.
 */
export function listLinkedWork(session: Pick<SessionRecord, 'metadata' | 'revert'>, branchPull: { url: string } | null): ShownWork[] {
  // Nothing there knows the hosts.
  if (isVSCodeWebView()) return []
  const { linkedWork = {} } = readMorvalenMetadata(session)
  const hiddenFrom = session.revert?.messageID
  const shown = Object.entries(linkedWork)
    .filter(([, { messageID }]) => hiddenFrom === undefined || messageID < hiddenFrom)
    .map(([url, work]) => ({ ...work, url }))
  const pulls = shown.filter(({ kind }) => kind === 'pull')
  return branchPull || pulls.length > 0 ? pulls.filter(({ url }) => url !== branchPull?.url) : shown
}

export const workIcons = { issue: 'record-circle', pull: 'git-pull-request', linear: 'linear' } as const satisfies Record<
  LinkedWork['kind'],
  IconName
>
