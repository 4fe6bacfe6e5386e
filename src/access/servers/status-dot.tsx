/*
 * Draws a small round dot in the colour of a server's tone; `aria-hidden` keeps it from screen
 * readers, so it tells them nothing.
 */
import { mergeClassNames } from '../../ui/class-names'
import type { ServerTone } from './server-status'

const colours: Record<ServerTone, string> = {
  success: 'bg-success',
  warning: 'bg-warning',
  error: 'bg-error',
  neutral: 'bg-muted-foreground/60',
}

export function StatusDot({ tone }: { tone: ServerTone }) {
  return <span aria-hidden="true" className={mergeClassNames('size-2 shrink-0 rounded-full', colours[tone])} />
}
