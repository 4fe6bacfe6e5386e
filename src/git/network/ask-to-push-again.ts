import type { Transfer, TransferTarget } from '../../contract/git-network'
import { translateNow } from '../../i18n/translate-now'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { placeOf } from './transfer-texts'

/** Somebody has taken commits off the remote, and a push would bring them back. Null: it would not, or nobody wants that. */
export async function askToPushAgain({ target, error }: Transfer): Promise<TransferTarget | null> {
  if (target.operation !== 'push' || !error?.remoteCommit) return null
  const isMeant = await confirmQuestion.ask({
    title: translateNow('gitView.transfer.againTitle'),
    message: translateNow('gitView.transfer.againMessage', { to: placeOf(target.to), branch: target.branch }),
    action: translateNow('gitView.publish.push'),
  })
  return isMeant ? { ...target, forceWithLease: error.remoteCommit } : null
}
