/*
 * Draws the buttons of a window without a system frame and sends each press to the desktop shell
 * as a command. A press on close first passes through mayClose, which can hold it back while a
 * mini chat window still has something to send. Whether the window is maximized is kept in one
 * state, fed by a query when the buttons show, by a window event and by the answer to the maximize
 * command. That state picks the icon and the label of the maximize button.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { isMiniChatWindow } from '../../runtime/platform'
import type { WindowControlsProps } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { Icon, type IconName } from '../../ui/icons/icon'
import { toast } from '../../ui/toast'

type Action = 'close' | 'minimize' | 'maximize'

const orders: Record<WindowControlsProps['position'], Action[]> = {
  left: ['close', 'minimize', 'maximize'],
  right: ['minimize', 'maximize', 'close'],
}
const commands: Record<Action, string> = {
  close: 'desktop_close_current_window',
  minimize: 'desktop_minimize_current_window',
  maximize: 'desktop_toggle_current_window_maximized',
}
const lights: Record<Action, { color: string; icon: IconName }> = {
  close: { color: '#ff5f57', icon: 'close' },
  minimize: { color: '#febc2e', icon: 'subtract' },
  maximize: { color: '#28c940', icon: 'add' },
}

/**
 * Belongs to the module and not to a component, so it outlasts a remount of the buttons.
 */
let wasAskedToWait = false

/** A message that a small window has not sent yet would wait until somebody looks at another one. Whoever presses again means it. */
async function mayClose(): Promise<boolean> {
  // Other windows close at once. In a mini chat window a second press gets through here while the
  // first is still being waited for.
  if (!isMiniChatWindow() || wasAskedToWait) return true
  // Set before the first await: a press that comes during the import or the wait already counts as
  // the second one.
  wasAskedToWait = true
  const module = await import('../mini-chat/hand-over').catch(() => null)
  // If the module fails to load, module is null and the window may close, as there is nothing to
  // ask.
  if (!module || (await module.waitUntilAtRest())) {
    wasAskedToWait = false
    return true
  }
  toast.warning(translateNow('miniChat.actions.stillSendingClose'))
  // What is written after this message waits anew.
  const forget = async () => {
    // An answer of false means not at rest yet, so it is asked again until the answer is true. The
    // press itself does not wait for this.
    while (!(await module.waitUntilAtRest()));
    wasAskedToWait = false
  }
  void forget()
  return false
}

/** Closes, hides and enlarges a window that has no frame of the system's. */
export function WindowControls({ visible, position }: WindowControlsProps) {
  const { t } = useI18n()
  const isRound = useUIStore((state) => state.desktopWindowControlsStyle) === 'traffic-lights'
  const [isMaximized, setMaximized] = useIsMaximized(visible)
  // Stands after the hooks, since React needs them to run in the same order whether or not the
  // buttons show.
  if (!visible) return null

  const press = async (action: Action) => {
    if (action === 'close' && !(await mayClose())) return
    invokeDesktopCommand(commands[action]).then(
      (answer) => {
        // An answer of another shape counts as not maximized. If the command fails, the state
        // stays as it was.
        if (action === 'maximize') setMaximized(isRecord(answer) && answer.maximized === true)
      },
      () => {},
    )
  }
  const icons: Record<Action, IconName> = {
    close: 'close',
    minimize: 'subtract',
    maximize: isMaximized ? 'fullscreen-exit' : 'checkbox-blank',
  }
  return (
    <div
      role="group"
      dir="ltr"
      aria-label={t('header.windowControls.groupAria')}
      // Whoever throws the pointer into the corner of the screen hits the last of them.
      data-in-corner={position === 'right' || undefined}
      className={`group/controls app-region-no-drag flex ${position === 'left' ? 'h-8' : 'h-11'}`}
    >
      {orders[position].map((action) => {
        const label = t(action === 'maximize' && isMaximized ? 'header.windowControls.restore' : `header.windowControls.${action}`)
        const button = { type: 'button', title: label, 'aria-label': label, onClick: () => void press(action) } as const
        if (isRound) {
          return (
            <button key={action} {...button} className="grid w-6 place-items-center active:brightness-90">
              <span
                className="grid size-3.5 place-items-center rounded-full inset-ring inset-ring-[rgb(0_0_0/0.15)]"
                style={{ background: lights[action].color }}
              >
                <Icon name={lights[action].icon} className="size-2.5 text-[rgb(0_0_0/0.7)] opacity-0 group-hover/controls:opacity-100" />
              </span>
            </button>
          )
        }
        const hover = action === 'close' ? 'hover:bg-error hover:text-error-foreground' : 'hover:bg-hover hover:text-foreground'
        return (
          <button
            key={action}
            {...button}
            className={`grid place-items-center text-muted-foreground ${hover} ${position === 'left' ? 'w-8 rounded-md' : 'w-11'}`}
          >
            <Icon name={icons[action]} className={action === 'maximize' ? 'size-3.5' : 'size-4'} />
          </button>
        )
      })}
    </div>
  )
}

function useIsMaximized(isWatched: boolean) {
  const [isMaximized, setMaximized] = useState(false)
  useEffect(() => {
    if (!isWatched) return
    const stop = new AbortController()
    // Aborting removes the listener but can't call back the query. An answer that arrives after
    // the buttons are gone is dropped here.
    const read = (state: unknown) => !stop.signal.aborted && setMaximized(isRecord(state) && state.maximized === true)
    invokeDesktopCommand('desktop_get_current_window_state').then(read, () => {})
    window.addEventListener('morvalen:window-maximized-changed', (event) => read((event as CustomEvent<unknown>).detail), {
      signal: stop.signal,
    })
    return () => stop.abort()
  }, [isWatched])
  return [isMaximized, setMaximized] as const
}
