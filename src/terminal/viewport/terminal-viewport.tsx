/*
 * Puts a canvas terminal into React. The surface is created asynchronously inside the container,
 * kept in state and offered to the parent through onScreen; until then it is null, and whatever
 * uses it has to allow for that. It is created once for each attempt, and later changes of theme,
 * font and visibility are pushed into it by effects. The callbacks it gets at creation are effect
 * events, so a surface that lives long still reaches the newest props. The find bar, the quick
 * keys and the menu act on the same surface.
 */
import { type Ref, useEffect, useEffectEvent, useImperativeHandle, useRef, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import { loadMonoFont } from '../../theme/fonts/fonts'
import { settleFocus } from '../../shell/awaited-focus'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { spellShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { measureTerminalGrid } from '../canvas/cell-metrics'
import type { HeldModifiers } from '../canvas/keyboard-input'
import { TerminalCanvas } from '../canvas/terminal-canvas'
import { QuickKeys } from './quick-keys'
import { isFindKey, TerminalFindBar } from './terminal-find-bar'
import { type MenuRequest, TerminalMenu } from './terminal-menu'
import { surfaceThemeOf } from './terminal-palette'
import { followTouches } from './touch-scrolling'
import type { TerminalViewportHandle, TerminalViewportProps } from './viewport-props'

/** Shows the output of one tab and takes what is typed for it. */
export function TerminalViewport(props: TerminalViewportProps & { ref?: Ref<TerminalViewportHandle> }) {
  const { ref, sessionKey, onScreen, onInput, onResize, theme, monoFont, fontFamily, fontSize, onOpenLink, onAddToChat, onClear } = props
  const { enableTouchScroll = false, hasQuickKeys = false, isVisible = true } = props
  const { t } = useI18n()
  const container = useRef<HTMLDivElement>(null)
  const [surface, setSurface] = useState<TerminalCanvas | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    if (!hasFailed) return
    // Its files can't be fetched while the server is away.
    return useConfigStore.subscribe(({ isConnected }, before) => {
      // Only the step from away to connected counts. Raising the attempt runs the creating effect
      // again, and a further failure subscribes anew.
      if (!isConnected || before.isConnected) return
      setFailed(false)
      setAttempt((count) => count + 1)
    })
  }, [hasFailed])
  // What the quick keys show as pressed. It is set together with the surface's own modifiers and
  // emptied when the surface reports them used.
  const [held, setHeld] = useState<HeldModifiers>({})
  /** How often finding was asked for; 0 while its field is closed. */
  const [findRequest, setFindRequest] = useState(0)
  // Remembers the session it was opened in, so that its link and selection aren't offered once
  // another session is shown.
  const [menu, setMenu] = useState<(MenuRequest & { sessionKey: string }) | null>(null)

  // The field is there before the rest of the surface, and keeps what is typed into it.
  const findInput = () => container.current?.querySelector('textarea') ?? null

  useImperativeHandle(ref, () => ({
    focus: () => findInput()?.focus({ preventScroll: true }),
    leave: () => findInput()?.blur(),
    takeOutput: () => {
      const taken = surface?.takeOutput()
      return taken ? { text: taken.text, startLine: taken.span.start.y + 1, endLine: taken.span.end.y + 1 } : null
    },
  }))

  // Tells the parent a size measured from the container and the font, which needs no surface and
  // so can come before there is one.
  const guessSize = useEffectEvent(() => {
    const grid = container.current && measureTerminalGrid(container.current, fontFamily, fontSize)
    if (grid) onResize(grid.cols, grid.rows)
  })
  useEffect(() => guessSize(), [fontFamily, fontSize])

  const sendInput = useEffectEvent((text: string) => onInput(text))
  const sendSize = useEffectEvent((cols: number, rows: number) => onResize(cols, rows))
  const openLink = useEffectEvent((link: string) => onOpenLink(link))
  const openMenu = useEffectEvent((event: MouseEvent) => {
    if (!isVisible) return
    // Comes before the check for touch, so that the browser's own menu stays away for a resting
    // finger too.
    event.preventDefault()
    // A finger that rests may still select more: its menu comes when it leaves.
    if (enableTouchScroll && event.type === 'contextmenu' && (event as PointerEvent).pointerType === 'touch') return
    const { clientX: x, clientY: y } = event
    const link = surface?.linkAt(x, y) ?? null
    const selection = surface?.getSelection() ?? ''
    setMenu({ x, y, link, selection, sessionKey })
  })
  const startFinding = useEffectEvent((event: KeyboardEvent) => {
    if (!isFindKey(event)) return true
    event.preventDefault()
    event.stopPropagation()
    // A count, not a flag: asking again while the field is open changes focusRequest, which true
    // after true would not.
    setFindRequest((count) => count + 1)
    return false
  })
  const create = useEffectEvent((mount: HTMLElement) => {
    const shortcut = spellShortcutBinding(getShortcutBinding('toggle_terminal', useUIStore.getState().shortcutOverrides))
    return TerminalCanvas.create(mount, {
      theme: surfaceThemeOf(theme),
      font: { family: fontFamily, size: fontSize },
      loadFont: () => loadMonoFont(monoFont),
      visible: isVisible,
      labels: {
        text: t('terminalView.viewport.textAria'),
        input: t('terminalView.viewport.inputAria'),
        inputHint: shortcut && t('terminalView.viewport.inputHint', { shortcut }),
        scrollbar: t('terminalView.viewport.scrollbarAria'),
      },
      handleTouchPointer: !enableTouchScroll,
      onData: sendInput,
      onResize: sendSize,
      onLinkActivate: openLink,
      onContextMenu: openMenu,
      beforeKey: startFinding,
      onModifiersUsed: () => setHeld({}),
      onCopyFailed: () => toast.error(t('terminalView.toast.copyFailed')),
    })
  })

  useEffect(() => {
    const mount = container.current
    if (!mount) return
    // Creation may end after the cleanup has run. Such a late surface is disposed of at once and
    // never reaches the state; one that came in time is disposed of by the cleanup through the
    // variable below.
    let isCurrent = true
    let created: TerminalCanvas | null = null
    create(mount).then(
      (made) => {
        if (!isCurrent) return made.dispose()
        created = made
        setSurface(made)
      },
      (error: unknown) => {
        console.error('[terminal] failed to initialize the terminal renderer', error)
        if (!isCurrent) return
        setFailed(true)
        settleFocus('terminal')
      },
    )
    return () => {
      isCurrent = false
      created?.dispose()
      // A disposed surface must not stay in state, where the effects below and the parent would go
      // on using it.
      setSurface(null)
    }
  }, [attempt])

  useEffect(() => surface?.setVisible(isVisible), [surface, isVisible])
  useEffect(() => surface?.setTheme(surfaceThemeOf(theme)), [surface, theme])
  useEffect(() => void surface?.setFont({ family: fontFamily, size: fontSize }), [surface, fontFamily, fontSize])
  const offerScreen = useEffectEvent(onScreen)
  useEffect(() => offerScreen(surface), [surface])
  // With touch scrolling on, the surface is created with handleTouchPointer off, and touches on
  // the container are followed here instead. The menu that the resting finger didn't get is opened
  // through the last callback.
  useEffect(() => {
    if (!enableTouchScroll || !surface || !container.current) return
    return followTouches(
      container.current,
      () => surface,
      (event) => openMenu(event),
    )
  }, [surface, enableTouchScroll])

  // Gets a new object whenever the surface, the session or the visibility changes, so comparing
  // objects tells whether anything has changed since.
  const current = useRef({ surface, sessionKey, isVisible })
  useEffect(() => void (current.current = { surface, sessionKey, isVisible }), [surface, sessionKey, isVisible])
  const paste = async () => {
    // Reading the clipboard can take long, as when the browser asks for permission. Hiding the
    // terminal and showing it again makes two new objects, so a paste begun before that is no
    // longer current, although the values are the same.
    const started = current.current
    const isCurrent = () => current.current === started && started.isVisible
    try {
      await surface?.pasteFromClipboard(() => navigator.clipboard.readText(), isCurrent)
    } catch {
      // Somebody who has moved on to another session isn't told about a paste left behind.
      if (isCurrent()) toast.error(t('terminalView.toast.pasteFailed'))
    }
  }

  return (
    <div className="flex size-full flex-col">
      <div className="relative min-h-0 grow overflow-hidden">
        <div ref={container} data-terminal-owner="main" className="absolute inset-0" />
        {surface && findRequest > 0 && (
          <TerminalFindBar
            surface={surface}
            focusRequest={findRequest}
            onClose={() => {
              // Zero unmounts the find bar, whose cleanup ends the search in the surface. The
              // focus then goes back to the terminal.
              setFindRequest(0)
              surface.focus()
            }}
          />
        )}
      </div>
      {hasQuickKeys && (
        <QuickKeys
          held={held}
          onHold={(modifiers) => {
            setHeld(modifiers)
            surface?.holdModifiers(modifiers)
          }}
          onPress={(key) => surface?.pressKey(key)}
        />
      )}
      {hasFailed && <p className="p-3 text-muted-foreground">{t('terminalView.viewport.failed')}</p>}
      <TerminalMenu
        request={isVisible && menu?.sessionKey === sessionKey ? menu : null}
        onClose={() => setMenu(null)}
        onOpenLink={onOpenLink}
        onPaste={() => void paste()}
        onFind={() => setFindRequest((count) => count + 1)}
        onClear={onClear}
        onAddToChat={onAddToChat}
        findFocus={findInput}
      />
    </div>
  )
}
