import { useState } from 'react'
import { hasUncommittedChanges } from '../../contract/git'
import { hasOperationEnded, type RemoteBranch, type Transfer, type TransferErrorCode } from '../../contract/git-network'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { useHasLasted } from '../../ui/has-lasted'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { PanelNotice } from '../../ui/panel-notice'
import { Spinner } from '../../ui/spinner'
import { askToTrustHostsOf } from '../identities/trust-host'
import { mergeBesideChanges } from '../merging/merge-beside-changes'
import { useGitStore } from '../state/git-store'
import { publishElsewhere, replaceOnRemote, syncBranch } from '../sync/run-sync'
import { writableOf } from '../sync/sync-plan'
import { cancelShownTransfer, closeShownTransfer, runTransfer } from './run-transfer'
import { describeFailure, describeReason, describeRunning, describeSuccess, ownReasons, placeOf } from './transfer-texts'
import { useTransfersStore, type ShownTransfer } from './transfers-store'
import { useTransfers } from './use-transfers'

type TransferNoticeProps = {
  directory: string
  visible: boolean
  /** Leads to where it is chosen who signs in to remotes and submodules. */
  onConfigure: () => void
}

/** What runs between the folder and its remotes, or how the last one failed. Draws nothing otherwise. */
export function TransferNotice({ directory: path, visible, onConfigure }: TransferNoticeProps) {
  const { t } = useI18n()
  const directory = normalizePath(path)
  useTransfers(directory, visible)
  const shown = useTransfersStore((state) => state.transfers.get(directory))
  const { transfer } = shown ?? {}
  const isOver = transfer ? hasOperationEnded(transfer) : false
  const isRunning = shown !== undefined && !isOver
  return (
    // What only comes for a moment lies over the end of the panel: files that moved down and up again would be pressed by mistake.
    <section aria-label={t('gitView.transfer.title')} className={isRunning ? 'sticky bottom-0 z-10 order-last shrink-0' : 'shrink-0'}>
      {/* With the attribute "aria-live" in its place, open dialogs would hide the panel only piece by piece, and miss what comes later. */}
      <div role="status" aria-atomic="false" className={isRunning ? 'absolute inset-x-0 bottom-0 bg-elevated' : undefined}>
        {isRunning && <Running directory={directory} shown={shown} />}
        {/* The button shows it. */}
        {transfer?.state === 'succeeded' && <p className="sr-only">{describeSuccess(transfer)}</p>}
        {/* A merge that stopped has a notice of its own. */}
        {transfer && isOver && !['succeeded', 'conflicted'].includes(transfer.state) && (
          <Failure directory={directory} transfer={transfer} onConfigure={onConfigure} />
        )}
      </div>
    </section>
  )
}

/** Most are over before anybody could read a line, or wants to cancel. */
const quickTime = 800

function Running({ directory, shown }: { directory: string; shown: ShownTransfer }) {
  const { t } = useI18n()
  const { target, transfer, isCancelling, isLost } = shown
  const { progress } = transfer ?? {}
  const isLong = useHasLasted(quickTime)
  if (!isLong) return null
  return (
    <PanelNotice
      side="bottom"
      icon={<Spinner className="size-3.5" />}
      actions={
        <>
          {/* Read aloud, each percent would be one more interruption. */}
          {progress && !isLost && (
            <span aria-hidden className="text-meta text-muted-foreground tabular-nums">
              {progress.percent} %
            </span>
          )}
          <Button size="xs" variant="outline" disabled={!transfer || isCancelling} onClick={() => void cancelShownTransfer(directory)}>
            {t('gitView.common.cancel')}
          </Button>
        </>
      }
    >
      {isCancelling ? t('gitView.transfer.cancelling') : isLost ? t('gitView.transfer.lost') : describeRunning(target)}
    </PanelNotice>
  )
}

const adviceCodes = [
  'AUTHENTICATION_REQUIRED',
  'UNKNOWN_HOST',
  'CHANGED_HOST',
  'UNTRUSTED_SERVER',
  'UNREACHABLE',
  ...ownReasons,
] as const satisfies TransferErrorCode[]

function Failure({ directory, transfer, onConfigure }: { directory: string; transfer: Transfer; onConfigure: () => void }) {
  const { t } = useI18n()
  const { target, state, error } = transfer
  const advice = adviceCodes.find((code) => code === error?.code)
  // Whoever signs in to the repository may have no say there.
  const isPartRefused = target.operation === 'hydrate' && advice === 'AUTHENTICATION_REQUIRED'
  const hasMerged = target.operation === 'sync' && transfer.completedSteps.includes('pull')
  const isUnknown = state === 'outcome-unknown' && 'to' in target && 'branch' in target
  const hasOthers = useHasOtherRemotes(directory)
  const isDirty = useIsDirty(directory)
  // The server knows who that is.
  const isDenied = /error: 403|denied to /.test(error?.message ?? '')
  const needsFork = target.operation === 'push' && isDenied && !hasOthers
  return (
    <PanelNotice
      tone="failure"
      title={
        isUnknown
          ? t('gitView.transfer.unknown', { branch: target.branch, to: placeOf(target.to) })
          : describeFailure(target, transfer.completedSteps)
      }
      actions={
        <>
          {isPartRefused && (
            <Button size="xs" variant="outline" onClick={onConfigure}>
              {t('gitView.context.configure')}
            </Button>
          )}
          <OtherRemote directory={directory} transfer={transfer} />
          <WayOut directory={directory} transfer={transfer} />
          <IconButton icon="close" label={t('gitView.transfer.close')} className="size-6" onClick={() => closeShownTransfer(directory)} />
        </>
      }
    >
      {/* What ssh says of it is long, and the advice says the same. */}
      {advice !== 'UNKNOWN_HOST' && (
        <p className="max-h-32 overflow-y-auto whitespace-pre-line text-foreground">
          <bdi>{describeReason(transfer)}</bdi>
        </p>
      )}
      {hasMerged && <p>{t('gitView.transfer.merged', { branch: target.branch, from: placeOf(target.from) })}</p>}
      {advice && <p>{t(`gitView.transfer.advice.${isPartRefused ? 'partRefused' : needsFork ? 'needsFork' : advice}`)}</p>}
      {advice === 'UNCOMMITTED_CHANGES' && isDirty && <p>{t('gitView.transfer.advice.mergeBeside')}</p>}
    </PanelNotice>
  )
}

/** They may have been committed since. */
const useIsDirty = (directory: string) =>
  useGitStore((state) => {
    const status = state.directories.get(directory)?.status
    return Boolean(status && hasUncommittedChanges(status))
  })

const useHasOtherRemotes = (directory: string) => useTransfersStore((state) => writableOf(state.remotes.get(directory) ?? []).length > 1)

/** Whoever may not push to a project has a copy of it that takes the branch. */
function OtherRemote({ directory, transfer: { target, error } }: { directory: string; transfer: Transfer }) {
  const { t } = useI18n()
  const hasOthers = useHasOtherRemotes(directory)
  const current = useGitStore((state) => state.directories.get(directory)?.status?.current)
  const isRefused = error?.code === 'AUTHENTICATION_REQUIRED' || error?.code === 'FAILED'
  if (target.operation !== 'push' || target.branch !== current || !isRefused || !hasOthers) return null
  return (
    <Button size="xs" variant="outline" onClick={() => void publishElsewhere(directory, target.to.remote)}>
      {t(target.configureUpstream ? 'gitView.publish.elsewhere' : 'gitView.sync.pushElsewhere')}
    </Button>
  )
}

function WayOut({ directory, transfer }: { directory: string; transfer: Transfer }) {
  const { t } = useI18n()
  const [isBeginning, setBeginning] = useState(false)
  const isDirty = useIsDirty(directory)
  const { target, error } = transfer
  const isForUser = error?.code === 'BRANCH_GONE' || error?.code === 'BUILT_UPON' || error?.code === 'REPLACED'
  if (isForUser || target.operation === 'delete') return null
  const trustAndTry = async () => {
    if (await askToTrustHostsOf(directory, target)) await runTransfer(directory, target)
  }
  const mergeAndGoOn = async (branch: string, from: RemoteBranch) => {
    const hasHappened = await mergeBesideChanges(directory, branch, from, () => void runTransfer(directory, target))
    // A conflict has a notice of its own.
    if (hasHappened) closeShownTransfer(directory)
  }
  const [label, act] =
    error?.code === 'REWRITTEN'
      ? ([t('gitView.transfer.replace'), () => replaceOnRemote(directory, transfer)] as const)
      : error?.code === 'UNKNOWN_HOST'
        ? ([t('gitView.transfer.checkHost'), trustAndTry] as const)
        : error?.code === 'REJECTED' && 'to' in target
          ? ([t('gitView.transfer.syncInstead'), () => syncBranch(directory, target.branch, { to: target.to })] as const)
          : error?.code === 'UNCOMMITTED_CHANGES' && isDirty && 'from' in target && 'branch' in target
            ? ([t('gitView.transfer.mergeBeside'), () => mergeAndGoOn(target.branch, target.from)] as const)
            : ([t('common.tryAgain'), () => runTransfer(directory, target)] as const)
  const begin = async () => {
    setBeginning(true)
    await act()
    setBeginning(false)
  }
  return (
    // It keeps the focus: a question may come first.
    <Button size="xs" variant="outline" aria-disabled={isBeginning} onClick={() => !isBeginning && void begin()}>
      {isBeginning && <Spinner />}
      {label}
    </Button>
  )
}
