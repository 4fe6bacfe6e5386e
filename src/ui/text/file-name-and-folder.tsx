import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { changedFileBasename } from '../../lib/paths'

type FileNameAndFolderProps = {
  path: string
  /** False where the folder stands above it. */
  hasFolder?: boolean
  nameClassName?: string
}

/** A file's name, and behind it the end of its folder, as far as there is room. */
export function FileNameAndFolder({ path, hasFolder = true, nameClassName = '' }: FileNameAndFolderProps) {
  const name = changedFileBasename(path)
  return (
    <span className="flex min-w-0 items-baseline gap-2">
      <bdi className={`max-w-full shrink-0 truncate ${nameClassName}`}>{revealHiddenCharacters(name)}</bdi>
      {hasFolder && path !== name && (
        <span dir="rtl" className="min-w-0 truncate text-meta font-normal text-muted-foreground">
          <bdi dir="ltr">{revealHiddenCharacters(path.slice(0, -name.length - 1))}</bdi>
        </span>
      )}
    </span>
  )
}
