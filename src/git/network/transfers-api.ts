import { gitSuccessSchema } from '../../contract/git'
import { currentTransferSchema, hasOperationEnded, transferSchema, type Transfer, type TransferTarget } from '../../contract/git-network'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { isSameContent } from '../../sync/same-content'
import { changeRepository } from '../api/change-repository'
import { checkNetworkOperationAnswer, MalformedOperationError } from './check-answer'

// Fetch, pull, push and sync run on the server, which goes on when the window is gone. Answers are checked like those of clones.

const path = 'network-operations'

export async function removeGitRemote(directory: string, remote: string): Promise<void> {
  await changeRepository('remotes', gitSuccessSchema, { method: 'DELETE', directory, body: { remote } })
}

/** A transfer that already does the same is answered instead of a new one. */
export async function planTransfer(directory: string, target: TransferTarget, isHostConfirmed?: true): Promise<Transfer> {
  const runtime = captureRuntime()
  const body = { target, transportMode: 'system', isHostConfirmed }
  const plan = await callServer(`/api/git/${path}`, transferSchema, { method: 'POST', directory, body })
  runtime.assertCurrent()
  if (hasOperationEnded(plan) || !isSameContent(plan.target, target)) throw new MalformedOperationError()
  return plan
}

/** Answers when it has ended, however long that takes. Joins one that runs. */
export async function executeTransfer(directory: string, known: Transfer): Promise<Transfer> {
  return checkNetworkOperationAnswer(known, await changeRepository(`${path}/${known.operationId}/execute`, transferSchema, { directory }))
}

export async function readTransfer(known: Transfer): Promise<Transfer> {
  return checkNetworkOperationAnswer(known, await callServer(`/api/git/${path}/${known.operationId}`, transferSchema))
}

export async function cancelTransfer({ operationId }: Transfer): Promise<void> {
  await callServer(`/api/git/${path}/${operationId}/cancel`, transferSchema, { method: 'POST' })
}

/** What runs in a checkout, or how the last one failed. */
export async function getCurrentTransfer(directory: string): Promise<Transfer | null> {
  return (await callServer(`/api/git/${path}`, currentTransferSchema, { directory })).operation
}

/** Forgets a transfer whose failure has been read. */
export async function closeTransfer({ operationId }: Transfer): Promise<void> {
  await callServer(`/api/git/${path}/${operationId}`, gitSuccessSchema, { method: 'DELETE' })
}
