import { translateNow } from '../i18n/translate-now'
import { copyTextToClipboard, type CopyResult } from '../runtime/clipboard'
import { toast } from './toast'

/** For buttons that show a tick once their text is copied. Where the browser refuses, a notice says so. Answers whether it is copied. */
export function copyText(text: string): Promise<boolean> {
  return tellWhenRefused(copyTextToClipboard(text))
}

export async function tellWhenRefused(copying: Promise<CopyResult>): Promise<boolean> {
  const { ok } = await copying
  if (!ok) toast.error(translateNow('common.copy.refused'), { id: 'copy-refused', description: translateNow('common.copy.byHand') })
  return ok
}
