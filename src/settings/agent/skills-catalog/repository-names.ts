import { parseUrl } from '../../../lib/parse-url'

/** What a catalog is called when nobody gives it a name. */
export function repositoryDisplayName(source: string): string {
  const text = source.trim()
  if (text.startsWith('https://')) return withoutGit(text.split('/').slice(3).filter(Boolean).join('/'))
  if (text.startsWith('git@') && text.includes(':')) return withoutGit(text.split(':')[1] ?? '')
  const [, owner, repository = ''] = /^([^/\s]+)\/([^/\s]+)(?:\/.+)?$/.exec(text) ?? []
  return owner ? `${owner}/${withoutGit(repository)}` : text
}

/** The address without the password that it may hold. */
export function hideCredentials(source: string): string {
  return source.replace(/^(\s*https?:\/\/)[^/]*@/i, '$1')
}

function withoutGit(name: string): string {
  return name.replace(/\.git$/i, '')
}

const shortForm = /^\w[\w.-]*\/[\w.-]+$/

/** Where git looks for it: "owner/repository" lies on GitHub. */
export function repositoryAddress(source: string): string {
  const text = source.trim()
  return shortForm.test(text) ? `https://github.com/${text}` : text
}

/** Where the folder of a skill can be read on GitHub; null for repositories elsewhere. */
export function githubFolderUrl(source: string, folder: string): string | null {
  const address = repositoryAddress(source)
  const path = /^git@github\.com:(.+)$/i.exec(address)?.[1] ?? pathOnGithub(address)
  const [owner, repository, ...more] = path?.split('/').filter(Boolean) ?? []
  if (!owner || !repository || more.length > 0) return null
  const place = folder.split('/').filter(Boolean).map(encodeURIComponent).join('/')
  return `https://github.com/${encodeURIComponent(owner)}/${encodeURIComponent(withoutGit(repository))}/tree/HEAD/${place}`
}

function pathOnGithub(address: string): string | undefined {
  const url = parseUrl(address)
  return url?.hostname === 'github.com' ? url.pathname : undefined
}
