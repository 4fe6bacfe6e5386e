/*
 * Draws the button that marks a draft as ready, or the one that merges, with a menu when the
 * repository allows several methods. A press on merge first looks for local work on the branch,
 * then puts all warnings into one question, and only a yes sends the action. The busy state in
 * `actions` is shared by all these buttons, so none starts while another's work runs.
 */
import type { SourceControlContext } from '../../contract/source-control'
import type { PullDetail, PullReference, RepositoryFacts } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { writeText, readText } from '../../runtime/browser-storage'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Icon } from '../../ui/icons/icon'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { recoverFocus } from '../../ui/row-focus'
import { Spinner } from '../../ui/spinner'
import { useRef, useState } from 'react'
import { useRepositoryFacts } from '../data/references'
import { itemLabel } from '../items/item-looks'
import { findLocalWork } from './local-work'
import type { ItemActions } from './use-host-actions'

type Method = RepositoryFacts['mergeMethods'][number]

/** How the user last merged. */
const preferredKey = 'morvalen.merge-method'

type MergeControlProps = {
  pull: PullReference
  detail: PullDetail
  context: SourceControlContext
  actions: ItemActions
  /** The commit that the user has seen: no other is merged. */
  headSha: string
  /** The folder that shows the pull request. */
  directory: string
}

/** Merges an open pull request, or first takes its draft mark off. */
export function MergeControl({ pull, detail, context, actions, headSha, directory }: MergeControlProps) {
  const { t } = useI18n()
  // A draft needs no methods and passes null. The hook itself has to be called either way, as
  // React wants the same hooks in each render.
  const methods = useRepositoryFacts(pull.draft ? null : context).value?.mergeMethods ?? []
  const [preferred, setPreferred] = useState(() => readText(preferredKey))
  // The stored method may not be allowed in this repository, and then the first one offered
  // counts. While no methods are known this is undefined.
  const method = methods.find((each) => each === preferred) ?? methods[0]
  // A ref, as it changes at once: a second press before the next render would still see the old
  // state. `isLooking` is only there for the spinner.
  const isAsking = useRef(false)
  const [isLooking, setLooking] = useState(false)
  const box = useRef<HTMLDivElement>(null)
  const { number, base } = pull
  const reference = itemLabel(pull)

  /** What comes in place of the buttons has the focus that they had. */
  const keepFocus = async (work: () => Promise<unknown>) => {
    // Looked up before the work, because afterwards the box may be gone and could no longer lead
    // to its article.
    const view = box.current?.closest('article') ?? null
    await work()
    recoverFocus(() => box.current?.querySelector('button') ?? view)
  }

  if (pull.draft) {
    const markReady = () =>
      actions.run(
        { type: 'mark-ready', number, headSha },
        {
          done: t('sourceBoard.toast.markedReady', { reference }),
          failed: t('sourceBoard.toast.markReadyFailed', { reference }),
        },
      )
    // `aria-disabled` leaves the button focusable but doesn't stop clicks, so the handler has to
    // check for itself whether something runs.
    return (
      <div ref={box}>
        <Button size="sm" aria-disabled={actions.isBusy()} onClick={() => void (actions.isBusy() || keepFocus(markReady))}>
          {actions.isBusy('mark-ready') ? <Spinner className="size-3.5" /> : <Icon name="git-pull-request" />}
          {t('sourceBoard.actions.markReady')}
        </Button>
      </div>
    )
  }
  // Either the methods haven't arrived yet or none is allowed.
  if (!method) return null

  const { checks, reviewDecision, mergeableState } = detail
  const isWaiting = reviewDecision === 'review_required' || reviewDecision === 'changes_requested'
  // Changes only the look. With conflicts or failed checks the button is outlined but still works,
  // and the question names the reasons. A pull request without checks counts as ready in that
  // respect.
  const isReady = (!checks || checks.state === 'success') && !isWaiting && mergeableState !== 'dirty'
  const variant = isReady ? 'default' : 'outline'

  const merge = async () => {
    // Covers the search for local work and the open question, during which `actions` isn't busy
    // yet.
    if (isAsking.current || actions.isBusy()) return
    isAsking.current = true
    setLooking(true)
    // Requests that fail in there come back as zeros, so they cost a warning but don't keep the
    // question from being asked.
    const { uncommitted, unpushed, hasAgent } = await findLocalWork(pull, directory)
    setLooking(false)
    // What is known of the pull request forms one paragraph with a line for each point, and each
    // kind of local work gets its own. Pending checks are named only when none has failed: 2
    // failed and 1 pending give just the line about the failed ones.
    const isMeant = await confirmQuestion.ask({
      title: t('sourceBoard.merge.confirmTitle', { reference }),
      message: [
        t(`sourceBoard.merge.message.${method}`, { base }),
        [
          mergeableState === 'dirty' && `${t('sessions.sidebar.group.pr.status.mergeConflicts')}.`,
          checks &&
            checks.failure > 0 &&
            `${t('references.picker.preview.checksFailed', { failed: checks.failure, total: checks.total })}.`,
          checks &&
            checks.failure === 0 &&
            checks.pending > 0 &&
            `${t('references.picker.preview.checksPending', { pending: checks.pending, total: checks.total })}.`,
          isWaiting && `${t(`references.picker.decision.${reviewDecision}`)}.`,
        ]
          .filter(Boolean)
          .join('\n'),
        uncommitted > 0 && t('gitView.pr.uncommitted', { count: uncommitted }),
        unpushed > 0 && t('sourceBoard.merge.unpushed', { count: unpushed }),
        hasAgent && t('sourceBoard.merge.agentAtWork'),
      ]
        .filter(Boolean)
        .join('\n\n'),
      action: t('sourceBoard.actions.merge'),
    })
    // Released after a no as well, or the button would stay dead. After a yes the busy state of
    // `actions` takes over.
    isAsking.current = false
    if (!isMeant) return
    // `method` is still the one from the render that was pressed, the same that the question
    // named.
    await actions.run(
      { type: 'merge', number, headSha, method },
      {
        done: t('sourceBoard.toast.merged', { reference }),
        failed: t('sourceBoard.toast.mergeFailed', { reference }),
      },
    )
  }
  const choose = (chosen: string) => {
    // The state redraws this button now; the stored value is read when a control is next mounted.
    setPreferred(chosen)
    writeText(preferredKey, chosen)
  }
  // The merge button stays focusable while busy, since `merge` checks that itself. The menu's
  // trigger has no such check and is really disabled.
  return (
    <div ref={box} className="flex">
      <Button
        size="sm"
        variant={variant}
        className={methods.length > 1 ? 'rounded-e-none' : undefined}
        aria-disabled={actions.isBusy()}
        onClick={() => void keepFocus(merge)}
      >
        {isLooking || actions.isBusy('merge') ? <Spinner className="size-3.5" /> : <Icon name="git-merge" />}
        {t(`sourceBoard.merge.method.${method}`)}
      </Button>
      {methods.length > 1 && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button
              size="sm"
              variant={variant}
              className={`rounded-s-none px-1 pointer-coarse:px-3 ${isReady ? 'border-s-primary-foreground/25' : 'border-s-0'}`}
              aria-label={t('sourceBoard.merge.methodAria')}
              disabled={actions.isBusy()}
            >
              <Icon name="arrow-down-s" />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuRadioGroup value={method} onValueChange={(chosen) => choose(chosen as Method)}>
              {methods.map((each) => (
                <DropdownMenuRadioItem key={each} value={each} closeOnClick>
                  {t(`sourceBoard.merge.method.${each}`)}
                </DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </div>
  )
}
