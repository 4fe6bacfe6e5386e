import { hasOperationEnded, type Transfer, type TransferTarget } from '../../contract/git-network'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { pause } from '../../lib/pause'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { explainFailure } from '../../sessions/describe-failure'
import { getGitRemotes } from '../../sessions/worktrees/read-remotes'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { askForAuthor } from '../api/change-repository'
import { openConflicts } from '../merging/conflicts-store'
import { nameElsewhere } from '../state/name-elsewhere'
import { MalformedOperationError } from './check-answer'
import { describeFailure, describeReason, describeSuccess } from './transfer-texts'
import { cancelTransfer, closeTransfer, executeTransfer, getCurrentTransfer, planTransfer, readTransfer } from './transfers-api'
import { isUnderWay, showRemotes, showTransfer, useTransfersStore } from './transfers-store'

// A transfer belongs to its folder, not to the view that began it: it is followed to its end wherever the user goes meanwhile.

export function isTransferring(directory: string): boolean {
  return isUnderWay(useTransfersStore.getState().transfers.get(directory))
}

/**
 * Never rejects: the user is told how it ends. Does nothing while another one runs in the folder. `settle` may take its time to say
 * what exactly is transferred, which shows as a part of it. Answers whether it succeeded.
 */
export async function runTransfer(path: string, target: TransferTarget, settle?: () => Promise<TransferTarget>): Promise<boolean> {
  const directory = normalizePath(path)
  if (isTransferring(directory)) return false
  const runtime = captureRuntime()
  showTransfer(directory, { target, transfer: null })
  try {
    const ready = settle ? await settle() : target
    runtime.assertCurrent()
    const plan = await planAndAsk(directory, ready)
    if (plan) {
      await follow(directory, plan, true)
      const ended = useTransfersStore.getState().transfers.get(directory)?.transfer
      const isNameless = ended?.error?.code === 'NO_IDENTITY' && ended.operationId === plan.operationId
      if (isNameless && (await askForAuthor(directory)) && runtime.isCurrent()) return runTransfer(directory, target, settle)
      const isUnseen = ended?.error?.code === 'PROGRAMS_UNSEEN' && ended.operationId === plan.operationId
      if (isUnseen && (await askAboutPrograms(directory)) && runtime.isCurrent()) return runTransfer(directory, target, settle)
      const isTakenOff = ended?.error?.code === 'REPLACED' && ended.operationId === plan.operationId
      const again = isTakenOff && (await (await import('./ask-to-push-again')).askToPushAgain(ended))
      if (again && runtime.isCurrent()) return runTransfer(directory, again)
      return ended?.state === 'succeeded'
    }
    showTransfer(directory, null)
  } catch (error) {
    if (!runtime.isCurrent()) return false
    showTransfer(directory, null)
    // Another window was quicker. Its work shows instead.
    if (error instanceof ServerCallError && error.code === 'busy') {
      if (!watched.get(directory)) toast.info(translateNow('gitView.transfer.otherWindow'))
      await findTransfer(directory)
    } else {
      toast.failure(describeFailure(target), error)
      void loadRemotes(directory)
    }
  }
  return false
}

/** What a stranger's commits would start. */
async function askAboutPrograms(directory: string): Promise<boolean> {
  const { askToAllow } = await import('../worktrees/withheld-parts')
  return askToAllow(directory)
}

/** Null: the user doesn't want to push there. */
async function planAndAsk(directory: string, target: TransferTarget): Promise<Transfer | null> {
  try {
    return await planTransfer(directory, target)
  } catch (error) {
    if (!(error instanceof ServerCallError) || error.code !== 'other-host') throw error
    const isMeant = await confirmQuestion.ask({
      title: translateNow('gitView.sync.otherHost.title'),
      message: explainFailure(error),
      action: translateNow('gitView.sync.otherHost.confirm'),
    })
    return isMeant ? planTransfer(directory, target, true) : null
  }
}

const followed = new Set<string>()
/** Transfers whose end was told, or closed. An older answer of the server must not bring them back. */
const settled = new Set<string>()

const longestPause = 5_000
const progressInterval = 500

async function follow(directory: string, known: Transfer, isOwn: boolean): Promise<void> {
  if (followed.has(known.operationId)) return
  followed.add(known.operationId)
  const runtime = captureRuntime()
  const show = (transfer: Transfer, isLost?: boolean) => {
    const { isCancelling } = useTransfersStore.getState().transfers.get(directory) ?? {}
    showTransfer(directory, { target: known.target, transfer, isCancelling, isLost })
  }
  show(known)
  const look = () =>
    readTransfer(known).then(
      (fresh) => followed.has(known.operationId) && runtime.isCurrent() && show(fresh),
      () => {},
    )
  const progress = setInterval(() => void look(), progressInterval)
  try {
    const ended = await untilEnded(directory, known, () => show(known, true))
    clearInterval(progress)
    followed.delete(known.operationId)
    if (runtime.isCurrent()) tellEnd(directory, ended, isOwn)
  } finally {
    clearInterval(progress)
    followed.delete(known.operationId)
  }
}

/** The server goes on when the connection is lost, and after a restart it finds out what has become of it. */
async function untilEnded(directory: string, known: Transfer, onLost: () => void): Promise<Transfer> {
  const runtime = captureRuntime()
  for (let wait = 300; ; wait = Math.min(wait * 2, longestPause)) {
    try {
      return await executeTransfer(directory, known)
    } catch (error) {
      runtime.assertCurrent()
      const status = error instanceof ServerCallError ? error.status : 0
      if (status === 404) throw new Error(translateNow('gitView.transfer.neverBegan'), { cause: error })
      if (status === 409 || error instanceof MalformedOperationError) throw error
      onLost()
    }
    await pause(wait)
    runtime.assertCurrent()
  }
}

const watched = new Map<string, number>()

export function watchTransfers(directory: string): () => void {
  const change = (by: number) => watched.set(directory, (watched.get(directory) ?? 0) + by)
  change(1)
  return () => void change(-1)
}

/** Whether the git view of this folder shows. It tells by itself how things end; a toast would lie over its buttons. */
export function isGitViewShown(directory: string): boolean {
  return Boolean(watched.get(directory))
}

const successTime = 3_000

function tellEnd(directory: string, ended: Transfer, isOwn: boolean): void {
  const { state, operationId, target } = ended
  const isSeen = isGitViewShown(directory)
  settled.add(operationId)
  showTransfer(directory, state === 'cancelled' ? null : { target, transfer: ended })
  if (state === 'succeeded') {
    if (!isSeen) toast.success(nameElsewhere(directory, describeSuccess(ended)))
    setTimeout(() => hideSuccess(directory, operationId), successTime)
  } else if (state !== 'cancelled' && !isSeen) {
    const text = nameElsewhere(directory, describeFailure(target, ended.completedSteps))
    toast.error(text, { description: describeReason(ended)?.split('\n')[0] })
  }
  if (state === 'conflicted' && isOwn) openConflicts(directory)
}

function hideSuccess(directory: string, operationId: string): void {
  if (useTransfersStore.getState().transfers.get(directory)?.transfer?.operationId === operationId) showTransfer(directory, null)
}

export async function cancelShownTransfer(directory: string): Promise<void> {
  const shown = useTransfersStore.getState().transfers.get(directory)
  if (!shown?.transfer) return
  showTransfer(directory, { ...shown, isCancelling: true })
  await cancelTransfer(shown.transfer).catch((error: Error) => {
    const now = useTransfersStore.getState().transfers.get(directory)
    if (now?.isCancelling) showTransfer(directory, { ...now, isCancelling: undefined })
    toast.failure(translateNow('gitView.transfer.cancelFailed'), error)
  })
}

/** Takes a failure off the screen, of all windows. */
export function closeShownTransfer(directory: string): void {
  const { transfer } = useTransfersStore.getState().transfers.get(directory) ?? {}
  if (!transfer || !hasOperationEnded(transfer)) return
  settled.add(transfer.operationId)
  showTransfer(directory, null)
  // Another window, or a reload, would show it once more.
  closeTransfer(transfer).catch(() => {})
}

/** Finds what another window began, or this one before it was closed, and follows it to its end. */
export async function findTransfer(directory: string): Promise<void> {
  const runtime = captureRuntime()
  const found = await getCurrentTransfer(directory).catch(() => undefined)
  if (found === undefined || !runtime.isCurrent() || isTransferring(directory)) return
  if (found && settled.has(found.operationId)) return
  if (!found && useTransfersStore.getState().transfers.get(directory)?.transfer?.state === 'succeeded') return
  if (!found || hasOperationEnded(found)) return showTransfer(directory, found && { target: found.target, transfer: found })
  await follow(directory, found, false).catch(() => runtime.isCurrent() && showTransfer(directory, null))
}

export async function loadRemotes(directory: string): Promise<void> {
  const runtime = captureRuntime()
  const remotes = await getGitRemotes(directory).catch(() => null)
  if (remotes && runtime.isCurrent()) showRemotes(directory, remotes)
}

registerRuntimeReset('caches', () => [followed, settled].forEach((known) => known.clear()))
