import type { WalkthroughHunk } from '../../src/contract/walkthroughs'
import { holdsSecret, isSecretPath } from '../../src/lib/secret-files'
import type { Checkout } from '../git/checkout'
import { askGit } from '../git/run/run-git'

// What of a change never goes to a model: secrets, and what nobody has written.

/** All paths whose file holds a secret, or was one. */
function findSecretFiles(hunks: readonly WalkthroughHunk[]): Set<string> {
  const isSecret = ({ path, from, patch }: WalkthroughHunk) =>
    isSecretPath(path) || (from !== undefined && isSecretPath(from)) || holdsSecret(patch)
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
  return new Set(
    paths.filter((path) => {
      const mark = marks.get(path) ?? 'unspecified'
      if (mark !== 'unspecified') return mark === 'set' || mark === 'true'
      return generatedNames.some((name) => name.test(path.split('/').at(-1)!))
    }),
  )
}

/** The hunks that a model may read. */
export async function chooseTellableHunks(checkout: Checkout, hunks: readonly WalkthroughHunk[]): Promise<WalkthroughHunk[]> {
  const secret = findSecretFiles(hunks)
  const open = hunks.filter(({ path }) => !secret.has(path))
  const generated = await findGeneratedFiles(checkout, [...new Set(open.map(({ path }) => path))])
  return open.filter(({ path }) => !generated.has(path))
}
