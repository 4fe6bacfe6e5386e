import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { changedFileBasename } from '../../lib/paths'
import { FileName } from './file-name'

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
    // A folder without room for a few letters gets into a second line, which is out of sight.
    <span className="flex max-h-[1lh] min-w-0 flex-wrap items-baseline gap-x-2 overflow-y-clip">
      <FileName name={name} className={`max-w-full shrink-0 ${nameClassName}`} />
      {hasFolder && path !== name && (
        <span dir="rtl" className="max-w-max min-w-0 flex-[1_1_3rem] truncate text-meta font-normal text-muted-foreground">
          <bdi dir="ltr">{revealHiddenCharacters(path.slice(0, -name.length - 1))}</bdi>
        </span>
      )}
    </span>
  )
}
