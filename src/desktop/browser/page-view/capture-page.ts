/*
 * Asks the desktop shell for a picture of a page and checks the answer's shape before handing it
 * on.
 */
import { z } from 'zod'
import { invokeDesktopCommand } from '../../../runtime/desktop-bridge'
import type { PageView } from './page-view'

const capture = z.object({ base64: z.string().min(1), mime: z.string(), width: z.number(), height: z.number() })
export type PageCapture = z.output<typeof capture>

/** Null when the page can't be captured. */
export async function capturePage(view: PageView): Promise<PageCapture | null> {
  const answer = await invokeDesktopCommand('desktop_browser_capture', { webContentsId: view.getWebContentsId() }).catch(() => null)
  // A failed command gives null, which the schema refuses just like a malformed answer.
  return capture.safeParse(answer).data ?? null
}
