import type { SourceControlContext } from '../../contract/source-control'
import type { PullReference, RepositoryFacts } from '../../contract/trackers'
import { useGitStore } from '../../git/state/git-store'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { listKnownSessions } from '../../sessions/lists/session-queries'
import { resolveSessionDirectory } from '../../sessions/lists/session-records'
import { writeText, readText } from '../../sessions/browser-storage'
import { getSessionStatusType } from '../../sync/sync-reads'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuRadioGroup, DropdownMenuRadioItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { useState } from 'react'
import { useRepositoryFacts } from '../data/references'
import { itemLabel } from '../items/item-looks'
import type { ItemActions } from './use-host-actions'

type Method = RepositoryFacts['mergeMethods'][number]

/** How the user last merged. */
const preferredKey = 'morvalen.merge-method'

type MergeControlProps = {
  pull: PullReference
  context: SourceControlContext
  actions: ItemActions
  /** The commit that the user has seen: no other is merged. */
  headSha: string
  /** The folder that shows the pull request. */
  directory: string
}

/** Merges an open pull request, or first takes its draft mark off. */
export function MergeControl({ pull, context, actions, headSha, directory }: MergeControlProps) {
  const { t } = useI18n()
  const methods = useRepositoryFacts(pull.draft ? null : context).value?.mergeMethods ?? []
  const [preferred, setPreferred] = useState(() => readText(preferredKey))
  const method = methods.find((each) => each === preferred) ?? methods[0]
  const { number, base } = pull
  const reference = itemLabel(pull)

  if (pull.draft) {
    const markReady = () => actions.run({ type: 'mark-ready', number, headSha }, {
      done: t('sourceBoard.toast.markedReady', { reference }), failed: t('sourceBoard.toast.markReadyFailed', { reference }),
    })
    return (
      <Button size="sm" disabled={actions.busy !== null} onClick={() => void markReady()}>
        {actions.busy === 'mark-ready' ? <Spinner className="size-3.5" /> : <Icon name="git-pull-request" />}
        {t('sourceBoard.actions.markReady')}
      </Button>
    )
  }
  if (!method) return null

  const merge = async () => {
    const unpushed = missingCommits(pull, directory)
    const isMeant = await confirmQuestion.ask({
      title: t('sourceBoard.merge.confirmTitle', { reference }),
      message: [
        t(`sourceBoard.merge.message.${method}`, { base }),
        unpushed > 0 && t('sourceBoard.merge.unpushed', { count: unpushed }),
        hasAgentAtWork(directory) && t('sourceBoard.merge.agentAtWork'),
      ].filter(Boolean).join('\n\n'),
      action: t('sourceBoard.actions.merge'),
    })
    if (!isMeant) return
    await actions.run({ type: 'merge', number, headSha, method }, {
      done: t('sourceBoard.toast.merged', { reference }), failed: t('sourceBoard.toast.mergeFailed', { reference }),
    })
  }
  const choose = (chosen: string) => {
    setPreferred(chosen)
    writeText(preferredKey, chosen)
  }
  return (
    <div className="flex">
      <Button size="sm" className={methods.length > 1 ? 'rounded-e-none' : undefined} disabled={actions.busy !== null} onClick={() => void merge()}>
        {actions.busy === 'merge' ? <Spinner className="size-3.5" /> : <Icon name="git-merge" />}
        {t(`sourceBoard.merge.method.${method}`)}
      </Button>
      {methods.length > 1 && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button size="sm" className="rounded-s-none border-s-primary-foreground/25 px-1" aria-label={t('sourceBoard.merge.methodAria')} disabled={actions.busy !== null}>
              <Icon name="arrow-down-s" />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuRadioGroup value={method} onValueChange={(chosen) => choose(chosen as Method)}>
              {methods.map((each) => (
                <DropdownMenuRadioItem key={each} value={each} closeOnClick>{t(`sourceBoard.merge.method.${each}`)}</DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </div>
  )
}

/** Commits of its branch that only this computer has. */
function missingCommits({ head }: PullReference, directory: string): number {
  const status = useGitStore.getState().directories.get(normalizePath(directory))?.status
  return status?.current === head ? status.ahead : 0
}

/** The work of an agent that still runs would not be in what is merged. */
function hasAgentAtWork(directory: string): boolean {
  const place = normalizePath(directory)
  return listKnownSessions().some((session) => {
    return normalizePath(resolveSessionDirectory(session)) === place && ['busy', 'retry'].includes(getSessionStatusType(session.id) ?? 'idle')
  })
}
