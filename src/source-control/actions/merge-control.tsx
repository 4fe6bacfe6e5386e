import type { SourceControlContext } from '../../contract/source-control'
import type { PullReference, RepositoryFacts } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { writeText, readText } from '../../sessions/browser-storage'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuRadioGroup, DropdownMenuRadioItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { useState } from 'react'
import { useRepositoryFacts } from '../data/references'
import { itemLabel } from '../items/item-looks'
import { findLocalWork } from './local-work'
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
  const [isAsking, setAsking] = useState(false)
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
    setAsking(true)
    const { unpushed, hasAgent } = await findLocalWork(pull, directory)
    const isMeant = await confirmQuestion.ask({
      title: t('sourceBoard.merge.confirmTitle', { reference }),
      message: [
        t(`sourceBoard.merge.message.${method}`, { base }),
        unpushed > 0 && t('sourceBoard.merge.unpushed', { count: unpushed }),
        hasAgent && t('sourceBoard.merge.agentAtWork'),
      ].filter(Boolean).join('\n\n'),
      action: t('sourceBoard.actions.merge'),
    })
    setAsking(false)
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
      <Button size="sm" className={methods.length > 1 ? 'rounded-e-none' : undefined} disabled={actions.busy !== null || isAsking} onClick={() => void merge()}>
        {actions.busy === 'merge' ? <Spinner className="size-3.5" /> : <Icon name="git-merge" />}
        {t(`sourceBoard.merge.method.${method}`)}
      </Button>
      {methods.length > 1 && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button size="sm" className="rounded-s-none border-s-primary-foreground/25 px-1 pointer-coarse:px-3" aria-label={t('sourceBoard.merge.methodAria')} disabled={actions.busy !== null}>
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
