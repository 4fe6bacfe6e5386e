import { useCallback, useEffect, useState } from 'react'
import { getGitStatus } from '../../git/api/repository-api'
import { getCheckoutParts } from '../../git/identities/identities-api'
import { useI18n } from '../../i18n/i18n-provider'
import { LinkButton } from '../../ui/link-button'
import { useRead } from '../../kit/use-read'

// What a new space begins with.

/** A build may have left a hundred thousand. */
const mostFiles = 200

export function FileList({ files }: { files: readonly string[] }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  return (
    <div className="flex min-w-0 flex-col items-start gap-1">
      <LinkButton type="button" className="text-meta" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {t(isOpen ? 'spaces.create.start.hideFiles' : 'spaces.create.start.showFiles')}
      </LinkButton>
      {isOpen && (
        <ul dir="ltr" className="max-h-32 w-full overflow-y-auto text-start font-mono text-meta text-muted-foreground">
          {files.slice(0, mostFiles).map((path) => (
            <li key={path} className="truncate" title={path}>
              {path}
            </li>
          ))}
          {files.length > mostFiles && <li className="font-sans">{t('spaces.apply.more', { count: files.length - mostFiles })}</li>}
        </ul>
      )}
    </div>
  )
}

/** `value` is null also where nobody can tell. */
export function useUncommittedFiles(folder: string) {
  return useRead(useCallback(async () => (await getGitStatus(folder)).files.map(({ path }) => path), [folder]))
}

/** Submodules that were never fetched. Others may only be behind: git lists those among the uncommitted files. */
export function useEmptySubmodules(folder: string, uncommitted: readonly string[] | null): readonly string[] {
  const [paths, setPaths] = useState<readonly string[]>([])
  useEffect(() => {
    let isCurrent = true
    void getCheckoutParts(folder).then(
      ({ parts }) => {
        if (isCurrent) setPaths(parts.flatMap(({ kind, path, missing }) => (kind === 'submodule' && path && missing > 0 ? [path] : [])))
      },
      () => {},
    )
    return () => void (isCurrent = false)
  }, [folder])
  return uncommitted === null ? [] : paths.filter((path) => !uncommitted.includes(path))
}
