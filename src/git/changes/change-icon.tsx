import type { ChangedFile } from '../../contract/git'
import { FileIcon } from '../../ui/icons/file-icon'
import { Icon } from '../../ui/icons/icon'

type ChangeIconProps = { path: string; nested: ChangedFile['nested'] }

/** The sign before the name of what was changed: mostly a file, sometimes a repository within this one. */
export function ChangeIcon({ path, nested }: ChangeIconProps) {
  if (nested) return <Icon name="git-repository" className="size-4 shrink-0 text-muted-foreground" />
  return <FileIcon filePath={path} className="size-4 shrink-0" />
}
