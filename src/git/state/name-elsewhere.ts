import { translateNow } from '../../i18n/translate-now'
import { isPathWithin, pathBaseName } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'

/** Branches of several projects have the same name. So what is said of a folder that the user has left begins with it. */
export function nameElsewhere(directory: string, text: string): string {
  if (isPathWithin(directory, useDirectoryStore.getState().currentDirectory)) return text
  return translateNow('gitView.elsewhere', { folder: pathBaseName(directory), text })
}
