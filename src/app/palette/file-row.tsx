import { revealHiddenCharacters } from '../../lib/hidden-characters'
import type { FileSearchHit } from '../../runtime/opencode/file-system'
import { CommandItem } from '../../ui/popups/command'
import { FileIcon } from '../../ui/icons/file-icon'

export function fileValue({ path }: FileSearchHit): string {
  return `files:${path}`
}

type FileRowProps = { file: FileSearchHit; onSelect: () => void }

/** A file by its name, with its folder behind it. Of a long one the end shows, which tells more than its beginning. */
export function FileRow({ file, onSelect }: FileRowProps) {
  const path = revealHiddenCharacters(file.relativePath || file.name)
  const end = path.lastIndexOf('/')
  const folder = end < 0 ? '' : path.slice(0, end)
  return (
    <CommandItem value={fileValue(file)} aria-label={path} onSelect={onSelect}>
      <FileIcon filePath={path} />
      <span dir="auto" className="max-w-3/4 shrink-0 truncate">
        {path.slice(end + 1)}
      </span>
      {folder && (
        <span dir="rtl" title={folder} className="min-w-0 truncate text-meta text-muted-foreground">
          {`\u200e${folder}\u200e`}
        </span>
      )}
    </CommandItem>
  )
}
