import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { useSessionSpace } from '../../sessions/spaces/session-spaces'
import { useFocusWhenAsked } from '../../shell/awaited-focus'
import { useUIStore } from '../../shell/ui-store'
import { monoFontStack } from '../../theme/fonts/font-options'
import { useThemeSystem } from '../../theme/theme-system'
import { isActionLive } from '../actions/action-folders'
import { useActionPlaceOf } from '../actions/action-place'
import { openTerminalLink } from '../actions/open-served-page'
import { runAction, stopAction } from '../actions/run-action'
import { startShell } from '../sessions/start-shell'
import { clearTerminal } from '../sessions/clear-terminal'
import { changeTab, type TerminalTab } from '../sessions/terminal-store'
import { themeToTerminalPalette } from '../viewport/terminal-palette'
import { TerminalViewport } from '../viewport/terminal-viewport'
import type { TerminalScreen, TerminalViewportHandle } from '../viewport/viewport-props'
import { AddOutputButton } from './add-output-button'
import { addOutputToChat } from './add-output-to-chat'
import { TerminalNotice } from './terminal-notice'
import { useTerminal } from './use-terminal'

/** In milliseconds. Whoever writes a command makes no longer pauses. */
const longestPause = 1_000
/** Enter, and Ctrl+C and Ctrl+D, which stop a program. */
const lineEnds: ReadonlySet<string> = new Set(['\r', '\x03', '\x04'])

type TerminalPaneProps = { directory: string; tab: TerminalTab; isVisible: boolean }

/** One terminal with its shell. Out of sight it rests: what is printed meanwhile comes when it is seen again. */
export function TerminalPane({ directory, tab, isVisible }: TerminalPaneProps) {
  const viewport = useRef<TerminalViewportHandle>(null)
  const { currentTheme } = useThemeSystem()
  const theme = useMemo(() => themeToTerminalPalette(currentTheme), [currentTheme])
  const monoFont = useUIStore((state) => state.monoFont)
  const customMonoFont = useUIStore((state) => state.customMonoFont)
  const fontSize = useUIStore((state) => state.terminalFontSize)
  const hasQuickKeys = useUIStore((state) => state.terminalQuickKeys)
  const { hasTouchOnlyPointer } = useDeviceInfo()
  const [screen, setScreen] = useState<TerminalScreen | null>(null)
  const { write, resize, announceSize, size } = useTerminal(directory, tab, isVisible, screen)

  const start = () => void startShell(directory, tab.id, size.current)
  const startFirst = useEffectEvent(start)
  // The shell begins in the size it will have: its first lines would break elsewhere.
  const [isMeasured, setMeasured] = useState(false)
  const isAwaited = tab.status === 'new' && isVisible && isMeasured
  useEffect(() => {
    if (isAwaited) startFirst()
  }, [isAwaited])

  // A space that stood still refuses every shell. Once it runs, the terminal begins as if it were new.
  const isStill = useSessionSpace(directory)?.isRunning === false
  const beginAgain = useEffectEvent(() => {
    if (tab.status === 'failed' && tab.actionId === null) changeTab(directory, tab.id, { status: 'new' })
  })
  useEffect(() => {
    if (!isStill) beginAgain()
  }, [isStill])

  // Before its screen is there, a terminal takes text only, and the arrows and Ctrl+R would be lost. Phones show their keyboard
  // for nothing but a focus that comes at once.
  useFocusWhenAsked('terminal', isVisible && (screen !== null || hasTouchOnlyPointer), () => viewport.current?.focus())

  const { t } = useI18n()
  const place = useActionPlaceOf(directory)
  const hasEnded = ['exited', 'lost', 'failed'].includes(tab.status)
  const { actionId } = tab
  const restart = () => {
    if (actionId === null) start()
    else if (place) void runAction(place, { id: actionId, name: tab.label }, t)
    viewport.current?.focus()
  }
  /** When the last letter was typed of a line that began while the shell was still there. */
  const inLineAt = useRef(-Infinity)
  const type = (text: string) => {
    const isGone = tab.status === 'lost'
    const isInLine = !isGone || performance.now() - inLineAt.current < longestPause
    inLineAt.current = isInLine && !lineEnds.has(text) ? performance.now() : -Infinity
    if (!hasEnded) write(text)
    // No stray key may deploy something once more. Nor does the end of a command, which is lost, begin another shell: nobody would see why.
    else if (text === '\r' && actionId === null && !(isGone && isInLine)) restart()
  }
  // A run that has ended, or serves its page by now, asks for nothing more: what is typed next is for the message again.
  const settled = hasEnded && actionId !== null ? 'ended' : tab.isServing && 'serving'
  useEffect(() => {
    if (!settled) return undefined
    let timer: ReturnType<typeof setTimeout>
    const leave = () => {
      const rest = inLineAt.current + longestPause - performance.now()
      if (rest > 0) timer = setTimeout(leave, rest)
      else viewport.current?.leave()
    }
    leave()
    return () => clearTimeout(timer)
  }, [settled])
  const isStoppable = place && actionId !== null && isActionLive(tab.status)
  const stop = isStoppable ? () => void stopAction(place, { id: actionId }, t) : undefined
  const addToChat = () => {
    const output = viewport.current?.takeOutput()
    if (output) addOutputToChat(tab, output)
  }
  return (
    <div className="absolute inset-0 flex flex-col" hidden={!isVisible}>
      {isVisible && <AddOutputButton onAdd={addToChat} />}
      {/* Another device may have had a look meanwhile, while this window kept the focus. */}
      <div className="min-h-0 grow py-1 ps-2" onPointerDownCapture={announceSize} onWheelCapture={announceSize}>
        <TerminalViewport
          ref={viewport}
          sessionKey={tab.id}
          onScreen={setScreen}
          theme={theme}
          onOpenLink={(link) => openTerminalLink(link, directory)}
          monoFont={monoFont}
          fontFamily={monoFontStack(monoFont, customMonoFont)}
          fontSize={fontSize}
          isVisible={isVisible}
          enableTouchScroll={hasTouchOnlyPointer}
          hasQuickKeys={hasTouchOnlyPointer && hasQuickKeys && !hasEnded}
          onInput={type}
          onClear={() => clearTerminal(directory)}
          onAddToChat={addToChat}
          onResize={(cols, rows) => {
            resize(cols, rows)
            setMeasured(true)
          }}
        />
      </div>
      <TerminalNotice directory={directory} tab={tab} onRestart={hasEnded ? restart : undefined} onStop={stop} />
    </div>
  )
}
