/*
 * Shows the screen of a guest on a canvas, with a status line and buttons, and sends input back to
 * it. `GuestSurfacePane` decides whether there is a screen to show; `GuestScreen` runs one effect
 * for each id, which owns the connection, the size observer and the forwarding of input. What the
 * connection reports goes into React state, except for the pixels, which `draw` puts straight onto
 * the canvas. Input takes the other way through closures in the effect, without waiting for a
 * render.
 */
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { type Guest, isGuestActive } from '../../contract/extensions'
import type { GuestSurfaceControl } from '../../contract/guest-surface'
import { useI18n } from '../../i18n/i18n-provider'
import { copyTextToClipboard } from '../../runtime/clipboard'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { spellShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Placeholder } from '../../ui/placeholder'
import { useGuestsStore } from '../state/guests-store'
import { forwardInput } from './forward-input'
import { GuestSurfaceConnection, type GuestSurfaceConnectionState, type GuestSurfaceFrame } from './guest-surface-connection'

/** The screen that the service of an extension shows. The agent works on it, and people can take over. */
export function GuestSurfacePane({ guestId }: { guestId: string }) {
  const { t } = useI18n()
  const guest = useGuestsStore(({ guests }) => guests.find(({ id }) => id === guestId))
  if (!guest) return null
  if (!isGuestActive(guest) || !guest.surface) return <Placeholder icon="puzzle" title={t('contextPanel.surface.unavailable')} />
  // Another `filesKey` mounts the screen anew, with a fresh connection, an empty canvas and state
  // from the beginning.
  return <GuestScreen key={guest.filesKey} guest={guest} />
}

/** In milliseconds. */
const pauseBeforeResize = 250
/**
 * In milliseconds, from the request for copied text to its answer. What comes later is thrown
 * away.
 */
const longestCopy = 5_000

function GuestScreen({ guest: { id, name } }: { guest: Guest }) {
  const { t } = useI18n()
  const area = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const connection = useRef<GuestSurfaceConnection>(null)
  const [state, setState] = useState<GuestSurfaceConnectionState>({ status: 'connecting' })
  const [control, setControl] = useState<GuestSurfaceControl>({ controller: 'none', mine: false })
  const [shown, setShown] = useState<Pick<GuestSurfaceFrame, 'title' | 'agentActive'> | null>(null)
  const [isFocused, setFocused] = useState(false)
  // `control` keeps its last value while the connection is lost, so it can't tell alone whether
  // this viewer still drives.
  const isDriving = state.status === 'open' && control.controller === 'user' && control.mine
  // Reads the value of the latest render, so the effect needn't depend on it. As a dependency it
  // would tear down the connection whenever control changes hands.
  const isDrivingNow = useEffectEvent(() => isDriving)
  // Stays true from the first drawn picture on, so the last one remains visible during a
  // reconnect.
  const hasPicture = shown !== null
  const leaveShortcut = useUIStore(({ shortcutOverrides }) => spellShortcutBinding(getShortcutBinding('focus_input', shortcutOverrides)))

  useEffect(() => {
    const copies = new Map<string, number>()
    // Plain variables rather than state, because the closures below must see a change at once and
    // not after the next render.
    let [count, isOpen, hasDrawn, hasFailed] = [0, false, false, false]
    const sendSize = () => {
      // Turns CSS pixels into device pixels: a width of 800 at a ratio of 1.5 is sent as 1200. An
      // area that isn't laid out measures 0, and then nothing is sent.
      const [width, height] = [area.current!.clientWidth, area.current!.clientHeight].map((length) =>
        Math.round(length * (devicePixelRatio || 1)),
      )
      if (width! > 0 && height! > 0) own.send({ type: 'resize', width: width!, height: height! })
    }
    const own = new GuestSurfaceConnection(id, {
      onConnection(next) {
        isOpen = next.status === 'open'
        setState(next)
      },
      onControl: setControl,
      onViewer: sendSize,
      async onFrame(frame) {
        const isDrawn = await draw(canvas.current, frame)
        // Comes after drawing is over, whether it succeeded or not, so a picture that can't be
        // read is acknowledged too.
        own.send({ type: 'ack', seq: frame.seq })
        if (!isDrawn && !hasFailed) console.warn(`[guests] The screen of "${id}" has sent a picture that can’t be read.`)
        hasFailed ||= !isDrawn
        hasDrawn ||= isDrawn
        // Returning the same object lets React skip the render, so a stream of pictures with the
        // same title and `agentActive` costs no rendering.
        if (isDrawn)
          setShown((before) =>
            before?.title === frame.title && before?.agentActive === frame.agentActive && before
              ? before
              : { title: frame.title, agentActive: frame.agentActive },
          )
      },
      onClipboard(copyId, text) {
        // Only what was asked for: nobody else may change what the user has in hand.
        const askedAt = copies.get(copyId)
        // Removed at the first answer, so each id works once. An id that was never requested gives
        // undefined above and leaves the clipboard alone.
        copies.delete(copyId)
        if (askedAt !== undefined && Date.now() - askedAt < longestCopy) void copyTextToClipboard(text)
      },
    })
    connection.current = own
    own.start()
    let timer: ReturnType<typeof setTimeout> | undefined
    const sizes = new ResizeObserver(() => {
      // Each change restarts the wait, so while an edge is being dragged the size goes out only
      // after it has rested for 250 ms.
      clearTimeout(timer)
      timer = setTimeout(sendSize, pauseBeforeResize)
    })
    sizes.observe(area.current!)
    const stopInput = forwardInput({
      area: area.current!,
      canvas: canvas.current!,
      field: field.current!,
      // An open connection isn't enough: until the first picture is drawn, the canvas doesn't have
      // the size of the screen, by which pointer positions are calculated.
      isReady: () => isOpen && hasDrawn,
      isDriving: () => isDrivingNow(),
      send(events, isCopy) {
        // The request for the text must follow the key press that copies it. If the input could
        // not be sent, nothing was copied there, and nothing is requested.
        if (!own.sendInput(events) || !isCopy) return
        const copyId = `copy-${++count}`
        copies.set(copyId, Date.now())
        own.send({ type: 'clipboard-read', id: copyId })
      },
    })
    return () => {
      // Has to come before `dispose`: it lets go of held keys with a last message, which needs the
      // socket to be open still.
      stopInput()
      clearTimeout(timer)
      sizes.disconnect()
      own.dispose()
    }
  }, [id])

  // The order is the precedence. The state of the connection comes first, since what is known
  // about control may be out of date without one, and a user in control comes before an agent at
  // work.
  const status = (() => {
    if (state.status === 'connecting' || state.status === 'reconnecting') return t(`contextPanel.surface.status.${state.status}`)
    if (state.status === 'ended') return t(`contextPanel.surface.ended.${state.reason}`)
    // The socket is open here, but with nothing drawn yet the viewer is still told that it is
    // connecting.
    if (!hasPicture) return t('contextPanel.surface.status.connecting')
    if (control.controller === 'user')
      return t(control.mine ? 'contextPanel.surface.status.youControl' : 'contextPanel.surface.status.otherControls')
    if (control.controller === 'agent' || shown?.agentActive) return t('contextPanel.surface.status.agentWorking')
    return t(isFocused ? 'contextPanel.surface.status.readyFocused' : 'contextPanel.surface.status.ready')
  })()
  // An empty title gives way to the name as well, which `??` would not do.
  const title = shown?.title || name

  return (
    <div className="flex size-full min-h-0 flex-col">
      <div className="flex min-h-9 shrink-0 items-center gap-2 border-b px-3 py-1">
        <bdi className="min-w-0 truncate font-medium" title={title}>
          {title}
        </bdi>
        <span
          role="status"
          className={mergeClassNames('min-w-0 flex-1 truncate text-muted-foreground', isDriving && 'text-foreground')}
          title={status}
        >
          {status}
        </span>
        {hasPicture && state.status === 'open' && (
          <Button variant="outline" size="sm" className="not-pointer-coarse:hidden" onClick={() => field.current?.focus()}>
            {t('contextPanel.surface.type')}
          </Button>
        )}
        {isDriving && (
          <Button variant="outline" size="sm" onClick={() => connection.current?.send({ type: 'release' })}>
            {t('contextPanel.surface.handBack')}
          </Button>
        )}
        {state.status === 'ended' && (
          <Button variant="outline" size="sm" onClick={() => connection.current?.retry()}>
            {t('contextPanel.surface.retry')}
          </Button>
        )}
      </div>
      <div
        ref={area}
        tabIndex={0}
        role="application"
        aria-label={t('contextPanel.surface.canvasAria', { name })}
        aria-description={leaveShortcut ? t('contextPanel.surface.leaveHint', { shortcut: leaveShortcut }) : undefined}
        data-terminal-owner={`surface:${id}`}
        className="relative flex min-h-0 flex-1 items-center justify-center overflow-hidden outline-none has-focus-visible:ring-2 focus-visible:ring-2 ring-ring ring-inset"
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
      >
        {/* Input methods and keyboards on the screen write into a field only. */}
        <textarea
          ref={field}
          tabIndex={-1}
          aria-label={t('contextPanel.surface.canvasAria', { name })}
          autoCapitalize="off"
          autoComplete="off"
          autoCorrect="off"
          spellCheck={false}
          className="pointer-events-none absolute bottom-0 h-px w-1/2 resize-none opacity-0"
        />
        <Picture canvas={canvas} isHidden={!hasPicture} isTaken={control.controller === 'user' && !control.mine} />
        {(!hasPicture || state.status !== 'open') && (
          <div className="pointer-events-none absolute inset-0 flex items-center justify-center p-6 text-center">
            <span aria-hidden className="rounded-md border bg-background px-3 py-1.5 text-muted-foreground">
              {status}
            </span>
          </div>
        )}
      </div>
    </div>
  )
}

/**
 * Hidden by a class and not left out, since the effect hands the canvas element to `forwardInput`
 * on mounting, before there is a picture.
 */
function Picture({ canvas, isHidden, isTaken }: { canvas: RefObject<HTMLCanvasElement | null>; isHidden: boolean; isTaken: boolean }) {
  return (
    <canvas
      ref={canvas}
      className={mergeClassNames(
        'max-h-full max-w-full touch-none',
        isHidden && 'invisible',
        isTaken ? 'cursor-not-allowed' : 'cursor-default',
      )}
    />
  )
}

/** Every picture is the whole screen. Answers false for one that no browser can read. */
async function draw(canvas: HTMLCanvasElement | null, { bytes, mime, width, height }: GuestSurfaceFrame): Promise<boolean> {
  try {
    // Rejects when the bytes can't be decoded, which the catch turns into false.
    const image = await createImageBitmap(new Blob([bytes], { type: mime }))
    // Setting the width or height wipes a canvas, even with the same value, so this is done only
    // when the size differs.
    if (canvas && (canvas.width !== width || canvas.height !== height)) Object.assign(canvas, { width, height })
    canvas?.getContext('2d')?.drawImage(image, 0, 0, width, height)
    // Frees the decoded pixels at once instead of leaving them to garbage collection, which
    // matters with a picture in quick succession.
    image.close()
    return canvas !== null
  } catch {
    return false
  }
}
