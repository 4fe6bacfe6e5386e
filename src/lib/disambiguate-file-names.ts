import { normalizePath } from './paths'

/** For files of the same name in one list: by path, as many of its last folders as tell it from the others. */
export function disambiguateFileNames(paths: readonly string[]): ReadonlyMap<string, string> {
  const files = [...new Set(paths)].flatMap((path) => {
    const folders = normalizePath(path).split('/').filter(Boolean)
    const name = folders.pop()
    return name ? [{ path, name, folders }] : []
  })
  const suffixes = new Map<string, string>()
  for (const file of files) {
    const { path, name, folders } = file
    const others = files.filter((other) => other !== file && other.name === name)
    if (others.length === 0 || folders.length === 0) continue
    const ending = (of: readonly string[], count: number) => of.slice(-count).join('/')
    let count = 1
    while (count < folders.length && others.some((other) => ending(other.folders, count) === ending(folders, count))) count += 1
    suffixes.set(path, ending(folders, count))
  }
  return suffixes
}
