/*
 * Renders the open popover from the store and watches for whatever has to end it. Pointer moves
 * and the height its page asks for go back to the functions beside the store, and every end goes
 * through closePopover with a reason. Listeners cover pointer, focus, keys, scrolling and
 * resizing; an interval covers what sends no such event, like an owner that gets hidden.
 */
import { useEffect, useRef } from 'react'
import { useGuestsStore } from '../state/guests-store'
import { ExtensionFrame } from '../frames/extension-frame'
import { closePopover, coversRequest, isCovered, noteActivity, type OpenPopover, resizePopover, usePopover } from './open-popover'

/**
 * In milliseconds.
 */
const lookEvery = 250

/** The small page that an extension has opened beside a place of another one. */
export function PopoverOverlay() {
  const open = usePopover((state) => state.open)
  // A new request gets a new overlay and frame. Resizing keeps the id, so the page lives on.
  return open && <OpenOverlay key={open.request.id} {...open} />
}

function OpenOverlay({ owner, request, place }: OpenPopover) {
  const { guestId, element, directory, sessionId } = owner
  const { id, data, focus } = request
  const ref = useRef<HTMLDivElement>(null)
  const name = useGuestsStore(({ guests }) => guests.find((guest) => guest.id === guestId)?.name)
  const isGone = name === undefined

  useEffect(() => {
    const stopped = new AbortController()
    // Capturing on the window comes before the elements, which could stop the event. The one
    // signal removes all the listeners.
    const options = { capture: true, signal: stopped.signal }
    // The frame of the owner counts as inside, so focus may go back there without closing the
    // popover.
    const isInside = (target: EventTarget | null) => target instanceof Node && (target === element || ref.current?.contains(target))
    const leave = () => closePopover('outside')
    const leaveUnlessInside = ({ target }: Event) => void (isInside(target) || leave())
    window.addEventListener('pointerdown', leaveUnlessInside, options)
    window.addEventListener('focusin', leaveUnlessInside, options)
    window.addEventListener('resize', leave, options)
    // Only scrolling around the owner moves the anchor away; other lists may scroll.
    window.addEventListener('scroll', ({ target }) => target instanceof Node && target.contains(element) && leave(), options)
    window.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape') return void (isInside(event.target) || leave())
        event.preventDefault()
        // No element below may also act on this Escape and close something of its own.
        event.stopPropagation()
        closePopover('escape')
      },
      options,
    )
    const place = () => ref.current!.getBoundingClientRect()
    const watch = setInterval(() => {
      // A tab out of view can keep its frame mounted but inert, so being connected is not enough.
      const isHidden = !element.isConnected || element.closest('[inert]') !== null
      if (isHidden) closePopover('owner')
      else if (isCovered() || coversRequest({ ...toPlace(place()), side: 'left' })) leave()
    }, lookEvery)
    return () => {
      stopped.abort()
      clearInterval(watch)
    }
  }, [element])
  // The name is missing once the extension has left the list, and its popover goes with it.
  useEffect(() => {
    if (isGone) closePopover('owner')
  }, [isGone])

  const { left, top, width, height } = place
  return (
    <div
      ref={ref}
      role="dialog"
      aria-label={name}
      data-guest-popover-overlay=""
      className="fixed z-40 overflow-hidden rounded-lg border border-border bg-elevated shadow-popup"
      style={{ left, top, width, height }}
      onPointerEnter={() => noteActivity('popover', true)}
      onPointerLeave={() => noteActivity('popover', false)}
    >
      <ExtensionFrame
        guestId={guestId}
        surface="popover"
        entry={owner.entry}
        popover={{ id, data }}
        takesFocus={focus}
        directory={directory}
        sessionId={sessionId}
        onDismiss={() => closePopover('closed', id)}
        onResize={resizePopover}
        onFailure={() => closePopover('closed', id)}
      />
    </div>
  )
}

/**
 * A DOMRect has these values as getters on its prototype, which a spread would not copy.
 */
function toPlace({ left, top, width, height }: DOMRect) {
  return { left, top, width, height }
}
