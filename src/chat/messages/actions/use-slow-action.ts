import { useState } from 'react'
import type { MessageAction } from '../../../shell/chat/message-actions'

/** For what takes a moment at the server: the button says so until `act` settles, which never rejects. */
export function useSlowAction(act: () => Promise<unknown>): Pick<MessageAction, 'isBusy' | 'onSelect'> {
  const [isBusy, setBusy] = useState(false)
  const onSelect = () => {
    if (isBusy) return
    setBusy(true)
    void act().finally(() => setBusy(false))
  }
  return { isBusy, onSelect }
}
