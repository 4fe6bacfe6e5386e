import { useLinearStore } from '../../accounts/linear-workspaces'
import { peekBindingsBelow } from '../../accounts/repository-bindings'
import { originOf, type SourceControlContext } from '../../contract/source-control'
import type { RepositoryReference } from '../../contract/trackers'
import { decodeAddress } from '../../lib/decode-address'
import { parseUrl } from '../../lib/parse-url'
import { normalizePath } from '../../lib/paths'
import { isVSCodeWebView } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useUIStore } from '../../shell/ui-store'
import { contextOf, type HostedRepository, isSameRepository } from '../data/host-place'
import { knownFamilyOf } from '../data/references'

export type ItemLink = { origin: string; owner: string; repo: string; kind: RepositoryReference['kind']; number: number }

/** /harbor/quay/issues/12, and at GitLab /tools/platform/beacon/-/merge_requests/12. What follows is a place in it. */
const itemPath = /^\/(?<owner>.+?)\/(?<repo>[^/]+)(?:\/-)?\/(?<kind>issues|pull|merge_requests)\/(?<number>\d{1,9})(?:\/|$)/

/** The issue or pull request behind an address. Null: it is something else. */
export function readItemLink(address: string): ItemLink | null {
  const url = parseUrl(address)
  const parts = url && /^https?:$/.test(url.protocol) && !url.username ? itemPath.exec(decodeAddress(url.pathname))?.groups : null
  if (!url || !parts) return null
  const { owner = '', repo = '', kind, number } = parts
  const isGitLab = url.pathname.includes('/-/')
  if (!isGitLab && owner.includes('/')) return null
  return { origin: url.origin, owner, repo, kind: kind === 'issues' ? 'issue' : 'pull', number: Number(number) }
}

/** The page of a pull request at its host. */
export function addressOfPull(context: SourceControlContext, number: number): string {
  const { provider, owner, repo } = context
  return `${originOf(context)}/${owner}/${repo}/${provider === 'gitlab' ? '-/merge_requests' : 'pull'}/${number}`
}

/** The issue of Linear behind an address. Null: it is something else. */
export function readLinearLink(address: string): { urlKey: string; identifier: string } | null {
  const url = parseUrl(address)
  const [, urlKey, identifier] =
    /^\/([^/]+)\/issue\/([a-z][a-z\d]*-\d+)(?:\/|$)/i.exec(url?.origin === 'https://linear.app' ? url.pathname : '') ?? []
  return urlKey && identifier ? { urlKey: urlKey.toLowerCase(), identifier: identifier.toUpperCase() } : null
}

/** The workspace of such an address, where somebody is signed in there. */
export function findLinearWorkspace(urlKey: string) {
  return useLinearStore.getState().status?.workspaces.find((workspace) => workspace.urlKey.toLowerCase() === urlKey)
}

/** Whether an item lies in this repository, or in the one that it was forked from. */
export function holdsItem(hosted: HostedRepository, link: ItemLink): boolean {
  const context = contextOf(hosted)
  return context !== null && originOf(context) === link.origin && knownFamilyOf(context).some((known) => isSameRepository(known, link))
}

/**
 * Shows an item of the chat's own repository, or of Linear, beside the chat. All others are left to the browser, which can sign in there.
 */
export function openItemLink(address: string): boolean {
  const { openTrackerLinksOnBoard, openTrackerItem } = useUIStore.getState()
  const directory = getChatDirectory()
  if (!openTrackerLinksOnBoard || isVSCodeWebView() || !directory) return false
  const issue = readLinearLink(address)
  if (issue) {
    if (!findLinearWorkspace(issue.urlKey)) return false
    const { urlKey, identifier } = issue
    return (
      openTrackerItem(directory, { url: address, key: `linear:${urlKey}/${identifier}`, label: identifier, targetDirectory: null }) !== null
    )
  }
  const link = readItemLink(address)
  if (!link) return false
  const hosted = peekBindingsBelow(normalizePath(directory)).flatMap((binding) => binding.hosted)
  if (!hosted.some((one) => holdsItem(one, link))) return false
  const label = `${link.kind === 'pull' && address.includes('/-/') ? '!' : '#'}${link.number}`
  const key = `${link.origin}/${link.owner}/${link.repo}/${link.kind}/${link.number}`.toLowerCase()
  return openTrackerItem(directory, { url: address, key, label, targetDirectory: null }) !== null
}
