import { foldText } from '../../lib/fold-text'

/** A name for a branch out of any text. */
export function spaceBranchSlug(text: string): string {
  const joined = foldText(text)
    .replace(/[^a-z0-9._/-]+/g, '-')
    .replace(/\/+/g, '/')
    .replace(/\.+/g, '.')
    .replace(/-+/g, '-')
  const segments = joined.split('/').map((segment) => segment.replace(/^[-.]+|[-.]+$/g, '').replace(/\.lock$/, ''))
  return segments.filter(Boolean).join('/') || 'space'
}

/** As `spaceBranchSlug`, but none of the branches that are there: changes may come over several times. */
export function freeBranchSlug(text: string, branches: readonly string[]): string {
  const slug = spaceBranchSlug(text)
  // Some disks take "Winter" and "winter" for the same.
  const taken = new Set(branches.map((branch) => branch.toLowerCase()))
  let name = slug
  for (let count = 2; taken.has(name); count += 1) name = `${slug}-${count}`
  return name
}
