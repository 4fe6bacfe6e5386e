/*
 * Shows a path shortened for display with the user's home directory, and in full as a tooltip;
 * `dir="ltr"` keeps its order in right-to-left languages.
 */
import { formatPathForDisplay } from '../../../lib/paths'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'

/** Where the definition of an item lies. */
export function ItemPath({ path }: { path: string }) {
  const home = useDirectoryStore((state) => state.homeDirectory)
  return (
    <code title={path} className="text-meta break-all text-muted-foreground">
      <bdi dir="ltr">{formatPathForDisplay(path, home)}</bdi>
    </code>
  )
}
