import { parseUrl } from '../../lib/parse-url'
import { getGitRemotes } from '../../sessions/worktrees/read-remotes'
import { readRepository } from '../../sessions/worktrees/read-repository'

// The address that a project names for what an action serves. In braces it may name values of the repository in whose folder it runs.

export const addressValues = ['branch', 'owner', 'repository'] as const
type AddressValues = Partial<Record<string, string>>

const namedValue = /\{(\w+)\}/g
/** The name of the server, in which a value stands. */
const beginsServerName = /^\w+:\/\/[^/?#]*$/
/** Of a remote: everything between the server and the name is the owner's, at some hosts in several groups. */
const remotePath = /^(?:\w+:\/\/[^/]+\/|[^/:]+:(?!\/\/))\/?(.+)\/([^/]+?)(?:\.git)?\/?$/

/** People leave out how it begins. Null: it is no address of a web page. */
export function readNamedAddress(text: string): string | null {
  const address = text.includes('://') ? text : `http://${text}`
  return /^https?:$/.test(parseUrl(address.replace(namedValue, 'x'))?.protocol ?? '') ? address : null
}

/** Null when it names something that isn't known. */
export function fillAddress(address: string, values: AddressValues): string | null {
  let isKnown = true
  const filled = address.replace(namedValue, (_all, name: string, place: number) => {
    const value = Object.hasOwn(values, name) ? values[name] : undefined
    if (!value) isKnown = false
    else if (beginsServerName.test(address.slice(0, place)))
      return value
        .toLowerCase()
        .replace(/[^a-z\d]+/g, '-')
        .replace(/^-|-$/g, '')
    return value?.split('/').map(encodeURIComponent).join('/') ?? ''
  })
  return isKnown ? (parseUrl(filled)?.href ?? null) : null
}

/** The address to open for what runs in a folder. Null when it can't be read, or filled in. */
export async function findNamedAddress(text: string, directory: string): Promise<string | null> {
  const address = readNamedAddress(text.trim())
  return address && fillAddress(address, address.includes('{') ? await readValues(directory).catch(() => ({})) : {})
}

async function readValues(directory: string): Promise<AddressValues> {
  const [{ repository }, remotes] = await Promise.all([readRepository(directory), getGitRemotes(directory)])
  const remote = remotes.find(({ name }) => name === 'origin') ?? remotes[0]
  const [, owner, name] = remotePath.exec(remote?.fetch.displayUrl ?? '') ?? []
  return { branch: repository?.branch === 'HEAD' ? undefined : repository?.branch, owner, repository: name }
}
