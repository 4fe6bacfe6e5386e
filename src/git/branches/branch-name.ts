/** A name that git takes for a branch, as near as possible to what was typed. Empty: nothing usable is left. */
export function normalizeBranchName(text: string): string {
  const parts = text
    .trim()
    .replace(/^refs\/heads\//, '')
    .replace(/\s+/g, '-')
    .replace(/@\{|[\p{Cc}~^:?*[\\]/gu, '')
    .replace(/\.{2,}/g, '.')
    .split('/')
  const name = parts
    .map((part) => part.replace(/^[.-]+|(\.lock|\.)+$/g, ''))
    .filter(Boolean)
    .join('/')
  return name === '@' || name === 'HEAD' ? '' : name
}

/** Branches of remotes are listed as "remotes/<remote>/<branch>". */
export function branchLabel(name: string): string {
  return name.replace(/^remotes\//, '')
}
