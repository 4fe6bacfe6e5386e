import { useState } from 'react'
import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { LateDialog } from '../../ui/late-view'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { stopGitChange } from '../api/changes-api'
import { useGitStore } from '../git-store'
import { askAndAbort } from './ask-and-abort'
import { closeConflicts, openConflicts, useConflictsStore } from './conflicts-store'
import { continueOperation } from './merging-api'

const loadDialog = () => import('./conflict-resolution-dialog').then((module) => module.ConflictResolutionDialog)

/** What was begun in the folder and isn't finished, with the way out. Draws nothing while there is none. */
export function InProgressOperationBanner({ directory }: { directory: string }) {
  const path = normalizePath(directory)
  const status = useGitStore((state) => state.directories.get(path)?.status)
  const isAsked = useConflictsStore((state) => state.directory === path)
  return (
    <>
      {status?.attentionReason && <Banner key={status.attentionReason} directory={path} status={status} operation={status.attentionReason} />}
      {isAsked && <LateDialog load={loadDialog} props={{ directory: path, onClose: closeConflicts }} onFailure={closeConflicts} />}
    </>
  )
}

type BannerProps = { directory: string; status: GitStatus; operation: NonNullable<GitStatus['attentionReason']> }

function Banner({ directory, status, operation }: BannerProps) {
  const { t } = useI18n()
  const [running, setRunning] = useState<'abort' | 'continue' | null>(null)
  const count = status.files.filter(({ index }) => index === 'U').length
  const name = t(`gitView.operation.${operation}`)
  const run = async (action: 'abort' | 'continue', work: () => Promise<void>) => {
    setRunning(action)
    await work().catch((error: Error) => toast.error(t(`gitView.operation.${action}Failed`), { description: error.message }))
    setRunning(null)
  }
  const goOn = async () => {
    if (operation === 'bisect') return
    const { conflict } = await continueOperation(directory, operation)
    if (conflict) openConflicts(directory)
  }
  const title = count === 0
    ? t('gitView.operation.inProgressTitle', { operation: name })
    : t(count === 1 ? 'gitView.operation.inProgressTitleOneConflict' : 'gitView.operation.inProgressTitleManyConflicts', { operation: name, count })
  return (
    <section aria-label={title} className="flex shrink-0 flex-wrap items-center gap-x-3 gap-y-2 border-b bg-warning-background px-3 py-2">
      <div className="min-w-48 flex-1">
        <h2 className="flex items-center gap-1.5 font-medium text-warning"><Icon name="git-merge" className="shrink-0" />{title}</h2>
        <p className="text-meta wrap-anywhere text-muted-foreground">{describe(status)} {t(hintOf(operation, count))}</p>
      </div>
      <div className="flex flex-wrap gap-x-3 gap-y-2">
        {running === 'continue' ? (
          // A hook may hang.
          <Button size="sm" variant="outline" onClick={() => void stopGitChange(directory)}>{t('gitView.commit.stop')}</Button>
        ) : (
          <Button size="sm" variant="outline" disabled={running !== null} onClick={() => void run('abort', () => askAndAbort(directory, operation))}>
            {running === 'abort' && <Spinner />}
            {t('gitView.operation.abort')}
          </Button>
        )}
        {operation !== 'bisect' && (count > 0 ? (
          <Button size="sm" disabled={running !== null} onClick={() => openConflicts(directory)}>{t('gitView.operation.resolveWithAi')}</Button>
        ) : (
          <Button size="sm" disabled={running !== null} onClick={() => void run('continue', goOn)}>
            {running === 'continue' && <Spinner />}
            {t('gitView.operation.continue')}
          </Button>
        ))}
      </div>
    </section>
  )
}

function describe({ current, mergeInProgress, rebaseInProgress }: GitStatus): string {
  if (mergeInProgress) return translateNow('gitView.operation.mergeInProgressWithHead', { head: mergeInProgress.head, branch: current })
  const { headName, onto } = rebaseInProgress ?? {}
  return headName && onto ? translateNow('gitView.operation.rebasingOnto', { headName, onto }) : ''
}

function hintOf(operation: BannerProps['operation'], conflictCount: number) {
  if (operation === 'bisect') return 'gitView.operation.bisectHint'
  return conflictCount > 0 ? 'gitView.operation.resolveConflictsHint' : 'gitView.operation.readyToContinueHint'
}
