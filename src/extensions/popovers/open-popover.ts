/*
 * Holds the one popover of the window and decides whether it may open, where it stands and when it
 * ends. Opening either throws or puts owner, request and place into the store, from which the
 * overlay renders. The overlay reports size and closing back, and each end goes through
 * closePopover, which tells the owner the reason. The activity flags and the timer belong to the
 * module, not to a single popover, so opening has to reset them.
 */
import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { ExtensionHostError, type FrameSurface, type HostMessage, type PopoverEnd, type PopoverRequest } from '../frames/frame-messages'
import { placePopover, type PopoverPlace } from './place-popover'

/** The page that has opened it. */
type Owner = {
  guestId: string
  entry: string
  element: HTMLIFrameElement
  directory: string | null
  sessionId: string | null
  post(message: HostMessage): void
}

export type OpenPopover = { owner: Owner; request: PopoverRequest; place: PopoverPlace }

/** A window has one popover at a time. */
export const usePopover = create<{ open: OpenPopover | null }>()(() => ({ open: null }))

registerRuntimeReset('caches', () => closePopover('owner'))

/** Some way from the place in the page to the popover, the pointer is in neither. */
const longestWay = 250

/** Where the pointer or the keyboard is. */
const active = { anchor: false, popover: false }
let leaving: ReturnType<typeof setTimeout> | undefined

/**
 * 'popover' is not among them, so a popover cannot open another one.
 */
const surfacesWithPopovers: readonly FrameSurface[] = ['panel', 'page', 'status']

export function openPopover(owner: Owner, surface: FrameSurface, request: PopoverRequest): void {
  const { element } = owner
  if (!surfacesWithPopovers.includes(surface)) throw new ExtensionHostError('UNSUPPORTED', 'This frame cannot open a popover.')
  if (isCovered()) throw new ExtensionHostError('HOST_REJECTED', 'A host dialog is active.')
  // While the focus is within the page of a frame, the document outside names the iframe as its
  // active element.
  if (request.focus && document.activeElement !== element) {
    throw new ExtensionHostError('HOST_REJECTED', 'Popover focus requires keyboard interaction with its owner.')
  }
  const place = findPlace(element, request)
  if (!place) throw new ExtensionHostError('HOST_REJECTED', 'The popover anchor is not visible.')
  if (coversRequest(place)) throw new ExtensionHostError('HOST_REJECTED', 'The agent asks something there.')
  // Comes after all checks, so a refused request leaves the current popover open. It also stops a
  // running timer, which would otherwise close the new one.
  closePopover('owner')
  Object.assign(active, { anchor: true, popover: false })
  usePopover.setState({ open: { owner, request, place } })
}

/** `id`: only this one. */
export function closePopover(reason: PopoverEnd, id?: string): void {
  const { open } = usePopover.getState()
  clearTimeout(leaving)
  // The id keeps a late call for an earlier popover from closing its successor.
  if (!open || (id !== undefined && open.request.id !== id)) return
  // Cleared before the focus moves and the message goes out: a close that either sets off finds
  // nothing open, and the owner hears of it once.
  usePopover.setState({ open: null })
  if (reason === 'escape') open.owner.element.focus()
  open.owner.post({ type: 'popover-closed', payload: { id: open.request.id, reason } })
}

/**
 * Closing starts only when both parts are inactive. Whoever leaves the anchor and reaches the
 * popover 100 ms later stops the timer in time.
 */
export function noteActivity(part: keyof typeof active, isActive: boolean): void {
  active[part] = isActive
  clearTimeout(leaving)
  if (!active.anchor && !active.popover) leave(part === 'anchor' ? 'anchor' : 'outside')
}

/** Somebody who types in it may put the pointer anywhere. */
function leave(reason: PopoverEnd): void {
  leaving = setTimeout(
    () => (document.activeElement?.closest('[data-guest-popover-overlay]') ? leave(reason) : closePopover(reason)),
    longestWay,
  )
}

export function resizePopover(height: number): void {
  const { open } = usePopover.getState()
  if (!open) return
  // A height of 200 becomes 202, 10 becomes 32 and 700 becomes 640. The place is then found anew,
  // since another height can change the side.
  const request = { ...open.request, height: Math.min(640, Math.max(32, height + 2)) }
  const place = findPlace(open.owner.element, request)
  if (!place || coversRequest(place)) closePopover('anchor')
  else usePopover.setState({ open: { ...open, request, place } })
}

function findPlace(element: HTMLIFrameElement, request: PopoverRequest): PopoverPlace | null {
  // The rectangle includes scaling and the client size does not; placePopover gets the zoom from
  // their ratio.
  const { left, top, width, height } = element.getBoundingClientRect()
  const { clientWidth, clientHeight } = element
  return placePopover({
    ...request,
    frame: { left, top, width, height, clientWidth, clientHeight },
    viewport: { width: innerWidth, height: innerHeight },
  })
}

export function isCovered(): boolean {
  return document.documentElement.classList.contains('mv-dialog-open')
}

/** What the agent asks for must be read before it is answered. */
export function coversRequest({ left, top, width, height }: PopoverPlace): boolean {
  return [...document.querySelectorAll('[data-request-dock]')].some((request) => {
    const box = request.getBoundingClientRect()
    // The comparisons are strict, so boxes that merely touch do not count: a popover from 100 to
    // 200 is clear of a box that begins at 200.
    return box.left < left + width && left < box.right && box.top < top + height && top < box.bottom
  })
}
