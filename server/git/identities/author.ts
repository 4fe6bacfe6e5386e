/*
 * Reads and writes who commits, with git's own configuration as the only store. Reading asks for
 * the name, the address and a mark in one query over all scopes, and the last entry of a name
 * wins. Writing goes through a fixed list of local settings and sets or clears each of them. The
 * mark counts only while name and address still equal those of the identity it points to.
 */
import { homedir } from 'node:os'
import type { GitAuthor } from '../../../src/contract/git-changes'
import { globalIdentityId, type GitAuthorName, type GitIdentity, type RepositoryIdentity } from '../../../src/contract/git-identities'
import { runChange } from '../run/change-checkout'
import { tryAskGit } from '../run/run-git'

/** Which identity the author and the signing of a repository came from. Another name or address means that somebody has changed them since. */
const markName = 'morvalen.identity'

/**
 * What writeAuthor goes through. A setting that settingsOf gives but that is missing here would
 * neither be written nor cleared.
 */
const ownSettings = ['user.name', 'user.email', 'user.signingkey', 'commit.gpgsign', 'gpg.format', markName] as const
type OwnSettings = { [Name in (typeof ownSettings)[number]]?: string }

type Said = { isOwn: boolean; name: string; value: string }

/** Later ones count. */
async function readSettings(folder: string): Promise<Said[]> {
  const { output } = await tryAskGit(folder, [
    'config',
    '--show-scope',
    '--null',
    '--get-regexp',
    '^(user\\.(name|email)|morvalen\\.identity)$',
  ])
  // Each entry is a scope, NUL, a name, a line break, a value and NUL, so a value may itself hold
  // line breaks. "local", "user.name" and "Ada" become an own setting.
  return [...output.matchAll(/([^\0]*)\0([^\0\n]*)\n([^\0]*)\0/g)].map(([, scope = '', name = '', value = '']) => {
    return { isOwn: scope === 'local' || scope === 'worktree', name, value }
  })
}

/**
 * An empty entry that comes last still hides an earlier one. Null only if both name and address
 * end up empty.
 */
function authorOf(said: readonly Said[]): GitAuthorName | null {
  const last = (name: string) => said.findLast((setting) => setting.name === name)?.value ?? ''
  const [userName, userEmail] = [last('user.name'), last('user.email')]
  return userName || userEmail ? { userName, userEmail } : null
}

/** Who commits on this machine where a repository names nobody. */
export async function readGlobalAuthor(): Promise<GitAuthorName | null> {
  // The home folder may be a repository itself, and what that says for itself alone doesn't count
  // for the machine.
  return authorOf((await readSettings(homedir())).filter(({ isOwn }) => !isOwn))
}

export async function writeGlobalAuthor(root: string, { name, email }: GitAuthor): Promise<void> {
  await runChange(root, ['config', '--global', 'user.name', name])
  await runChange(root, ['config', '--global', 'user.email', email])
}

export async function readRepositoryIdentity(root: string, identities: readonly GitIdentity[]): Promise<RepositoryIdentity> {
  const said = await readSettings(root)
  const author = authorOf(said)
  // The mark alone doesn't make an author the repository's own.
  const isOwn = said.some((setting) => setting.isOwn && setting.name !== markName)
  const mark = said.findLast((setting) => setting.isOwn && setting.name === markName)?.value
  const chosen = identities.find(({ id }) => id === mark)
  const isStill = chosen && author?.userName === chosen.userName && author.userEmail === chosen.userEmail
  // With the mark still there but the address edited by hand, this is null. Without any name or
  // address of its own, it is the global one.
  return { author, identityId: isStill ? chosen.id : isOwn ? null : globalIdentityId, isOwn }
}

/** Null: the machine's own author again. What an earlier identity signed with goes in any case. */
export async function writeAuthor(root: string, identity: GitIdentity | null): Promise<void> {
  const wanted = identity ? settingsOf(identity) : {}
  // Git fails when it has to unset a name that isn't there, so that is asked first.
  for (const name of ownSettings) {
    const value = wanted[name]
    if (value !== undefined) await runChange(root, ['config', '--local', '--replace-all', name, value])
    else if ((await tryAskGit(root, ['config', '--local', '--get-all', name])).isFine)
      await runChange(root, ['config', '--local', '--unset-all', name])
  }
}

function settingsOf({ id, userName, userEmail, signCommits, signingKey }: GitIdentity): OwnSettings {
  const author = { 'user.name': userName, 'user.email': userEmail, [markName]: id }
  if (!signCommits || !signingKey) return author
  // A path such as "~/.ssh/work" is ssh, "0xDEADBEEF" or an address is openpgp. A path with an @
  // in it stays ssh. For anything else the format is left out, and writeAuthor clears a former
  // one.
  const isSsh = /^(key::|ssh-|ecdsa-|sk-|~?[\\/]|[a-z]:\\)/i.test(signingKey)
  const isOpenPgp = /^(0x)?[\da-f]{8,40}!?$/i.test(signingKey) || signingKey.includes('@')
  const format = isSsh ? 'ssh' : isOpenPgp ? 'openpgp' : undefined
  return { ...author, 'user.signingkey': signingKey, 'commit.gpgsign': 'true', ...(format && { 'gpg.format': format }) }
}
