import type { WalkthroughHunk } from '../../src/contract/walkthroughs'
import type { Checkout } from '../git/checkout'
import { askGit } from '../git/run-git'

// What of a change never goes to a model: secrets, and what nobody has written.

const secretNames = [
  /^\.env/i,
  /\.env$/i,
  /\.(pem|key|p12|pfx|p8|jks|keystore|kdbx|ppk|asc|gpg|tfvars|tfstate)(\.(bak|old|orig|txt|backup))?$/i,
  /^id_(rsa|dsa|ecdsa|ed25519)/i,
  /^\.?(npmrc|yarnrc|netrc|_netrc|pypirc|pgpass|htpasswd|git-credentials|dockercfg|vault[-_]?pass(word)?)/i,
  // Not the code that deals with them.
  /^(credentials?|secrets?|service[-_]account)([-_.][\w.-]+)?\.(json|ya?ml|toml|ini|txt|xml|properties|conf|cfg)$/i,
  /^(credentials?|secrets?)$/i,
]

const secretFolders = /(^|\/)\.(ssh|aws|gnupg|kube|docker)\//i

/** Tokens and keys also stand in files whose names say nothing. */
const secretTexts = /-----BEGIN [A-Z ]*PRIVATE KEY|\b(ghp|gho|ghs|github_pat|glpat|xox[abpr])[-_]\w{16,}|\bAKIA[0-9A-Z]{16}\b|\bsk-[\w-]{20,}/

const isSecretPath = (path: string) => secretFolders.test(path) || secretNames.some((name) => name.test(path.split('/').at(-1)!))

/** All paths whose file holds a secret, or was one. */
function findSecretFiles(hunks: readonly WalkthroughHunk[]): Set<string> {
  const isSecret = ({ path, from, patch }: WalkthroughHunk) => isSecretPath(path) || (from !== undefined && isSecretPath(from)) || secretTexts.test(patch)
  return new Set(hunks.filter(isSecret).map(({ path }) => path))
}

const generatedNames = [
  /^(package-lock\.json|npm-shrinkwrap\.json|yarn\.lock|pnpm-lock\.yaml|bun\.lockb?|Cargo\.lock|Gemfile\.lock|composer\.lock|poetry\.lock|uv\.lock|Pipfile\.lock|go\.sum|flake\.lock|deno\.lock|mix\.lock|pubspec\.lock|Podfile\.lock|packages\.lock\.json)$/,
  /\.min\.(js|css|mjs)$/,
  /\.map$/,
]

/** Lock files and the like, and what the repository itself calls generated. */
async function findGeneratedFiles({ root }: Checkout, paths: readonly string[]): Promise<Set<string>> {
  const answer = await askGit(root, ['check-attr', '-z', '--stdin', 'linguist-generated'], { input: paths.join('\0') }).catch(() => '')
  const words = answer.split('\0')
  const marks = new Map(Array.from({ length: Math.floor(words.length / 3) }, (_, index) => [words[index * 3]!, words[index * 3 + 2]!]))
  return new Set(paths.filter((path) => {
    const mark = marks.get(path) ?? 'unspecified'
    if (mark !== 'unspecified') return mark === 'set' || mark === 'true'
    return generatedNames.some((name) => name.test(path.split('/').at(-1)!))
  }))
}

/** The hunks that a model may read. */
export async function chooseTellableHunks(checkout: Checkout, hunks: readonly WalkthroughHunk[]): Promise<WalkthroughHunk[]> {
  const secret = findSecretFiles(hunks)
  const open = hunks.filter(({ path }) => !secret.has(path))
  const generated = await findGeneratedFiles(checkout, [...new Set(open.map(({ path }) => path))])
  return open.filter(({ path }) => !generated.has(path))
}
