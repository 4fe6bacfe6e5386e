import { useCallback, useEffect, useState } from 'react'
import type { CheckoutPart } from '../../contract/git-parts'
import { getGitLog } from '../../git/api/branches-api'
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

/**
 * What doesn't come along as a whole. `missing`: submodules that were never fetched. Others may only be behind: git lists those among the
 * uncommitted files.
 */
export function useGaps(folder: string, uncommitted: readonly string[] | null): { missing: readonly string[]; hasLargeFiles: boolean } {
  const [parts, setParts] = useState<readonly CheckoutPart[]>([])
  useEffect(() => {
    let isCurrent = true
    void getCheckoutParts(folder).then(
      (found) => isCurrent && setParts(found.parts),
      () => {},
    )
    return () => void (isCurrent = false)
  }, [folder])
  const absent = parts.flatMap(({ kind, path, missing }) => (kind === 'submodule' && path && missing > 0 ? [path] : []))
  return {
    missing: uncommitted === null ? [] : absent.filter((path) => !uncommitted.includes(path)),
    hasLargeFiles: parts.some(({ kind }) => kind === 'lfs'),
  }
}

/** A space needs something to begin with. */
export function useHasNoCommit(folder: string): boolean {
  const { value } = useRead(useCallback(async () => (await getGitLog(folder, { maxCount: 1 })).all.length, [folder]))
  return value === 0
}
