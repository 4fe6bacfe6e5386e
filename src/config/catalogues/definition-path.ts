/**
 * The group of a definition is the first folder that its file has below `folder`. `ownFolders`: how many folders belong to
 * the definition itself, as that of a skill.
 */
export function groupFromPath(path: string | null | undefined, folder: string, ownFolders = 0): string | undefined {
  const parts = path?.replaceAll('\\', '/').split(`/${folder}/`) ?? []
  const below = parts.length > 1 ? (parts.at(-1)?.split('/') ?? []) : []
  return below.length > ownFolders + 1 ? below[0] : undefined
}
