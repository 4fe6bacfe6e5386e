import { isImeComposing } from '../../ui/ime-composing'
import type { ShortcutActionRegistry, ShortcutHandler } from './action-registry'
import { chordText, parseShortcutBinding, type ShortcutChord } from './binding'
import { isModifierKey } from './event-keys'
import { matchesChord } from './matching'

/** How long the first chord of two waits for the second, in milliseconds. */
export const chordTimeout = 3000

export type ShortcutDispatcherOptions = {
  registry: ShortcutActionRegistry
  /** The binding of an action as it is now; the user may have changed it since the last key press. */
  getBinding: (id: string) => string
  /** All that keys can do, also what nobody carries out at the moment. Left out: what somebody does. */
  listActions?: () => readonly string[]
  now?: () => number
  timeoutMs?: number
  /** Told the first chord of two when it begins to wait, and null when a key or the loss of the focus ends that. */
  onWaiting?: (chord: string | null) => void
}

type Candidate = { chords: ShortcutChord[]; handler: ShortcutHandler }

/** The first chord of two, waiting for the second. */
type Prefix = { chord: string; target: EventTarget | null; expiresAt: number; suspensionVersion: number }

/** Turns key presses into actions. */
export class ShortcutDispatcher {
  private readonly options: Required<ShortcutDispatcherOptions>
  private prefix: Prefix | null = null
  private readonly capturedPrefixEvents = new WeakSet<KeyboardEvent>()

  constructor(options: ShortcutDispatcherOptions) {
    const listActions = () => options.registry.actionIds()
    this.options = { listActions, now: () => Date.now(), timeoutMs: chordTimeout, onWaiting: () => {}, ...options }
  }

  /** Answers whether the key press was used, be it only as the first chord of two. */
  dispatch(event: KeyboardEvent): boolean {
    if (event.repeat || isImeComposing(event) || isModifierKey(event)) return false
    if (event.key === 'Escape' && this.handleEscape()) return true

    const isSecondUsed = this.takeSecondChord(event)
    if (isSecondUsed !== null) return isSecondUsed

    const begun = this.candidates(([first]) => matchesChord(event, first!))
    return (
      invokeFirst(
        begun.filter(({ chords }) => chords.length === 1),
        event,
      ) || this.startPrefix(event, begun)
    )
  }

  /**
   * Takes a key press before the page sees it, while a first chord waits: the second chord is often a plain letter, which the
   * page would type. The same event arrives again later; `consumeCapturedPrefixEvent` then knows it.
   */
  dispatchActivePrefix(event: KeyboardEvent): boolean {
    this.capturedPrefixEvents.add(event)
    if (!isImeComposing(event)) return this.dispatch(event)
    // With an input method switched on, the second chord arrives as composing, and there is nothing to be composed yet.
    return !event.repeat && !isModifierKey(event) && this.takeSecondChord(event) === true
  }

  consumeCapturedPrefixEvent(event: KeyboardEvent): boolean {
    return this.capturedPrefixEvents.delete(event)
  }

  /** Whether a first chord waits for its second. A menu that opened since then, even if it closed again, has ended that. */
  hasActivePrefix(): boolean {
    const { registry, now } = this.options
    if (!this.prefix) return false
    if (now() < this.prefix.expiresAt && registry.getSuspensionVersion() === this.prefix.suspensionVersion) return true
    this.clear()
    return false
  }

  /** The element that got the waiting chord. */
  getActivePrefixTarget(): EventTarget | null {
    return this.hasActivePrefix() ? (this.prefix?.target ?? null) : null
  }

  /** Answers whether there was a chord to give up. */
  handleEscape(): boolean {
    const wasActive = this.hasActivePrefix()
    this.clear()
    return wasActive
  }

  handleBlur(): void {
    this.clear()
  }

  clear(): void {
    if (this.prefix) this.options.onWaiting(null)
    this.prefix = null
  }

  /** Every letter that is typed comes by here, and fits hardly ever. */
  private candidates(fits: (chords: ShortcutChord[]) => boolean): Candidate[] {
    const { registry } = this.options
    return registry.actionIds().flatMap((id) => {
      const chords = this.chordsOf(id)
      const handler = chords && fits(chords) && registry.get(id)
      return handler ? [{ chords, handler }] : []
    })
  }

  private chordsOf(id: string): ShortcutChord[] | null {
    const chords = parseShortcutBinding(this.options.getBinding(id))
    return chords?.every(({ key }) => key !== '') ? chords : null
  }

  /** Any key ends the wait for a second chord. Answers whether that was used; null when the key is none. */
  private takeSecondChord(event: KeyboardEvent): boolean | null {
    if (!this.hasActivePrefix()) return null
    const waiting = this.prefix?.chord
    this.clear()
    const isMeant = ([first, second]: ShortcutChord[]) =>
      second !== undefined && chordText(first!) === waiting && matchesChord(event, second)
    const seconds = this.candidates(isMeant)
    if (seconds.length > 0) return invokeFirst(seconds, event)
    // What would carry it out may have yet to be drawn. It was no letter for the page all the same.
    return this.options.listActions().some((id) => isMeant(this.chordsOf(id) ?? [])) || null
  }

  private startPrefix(event: KeyboardEvent, begun: Candidate[]): boolean {
    const { registry, now, timeoutMs, onWaiting } = this.options
    const [first] = begun.find(({ chords }) => chords.length > 1)?.chords ?? []
    if (!first) return false
    this.prefix = {
      chord: chordText(first),
      target: event.target,
      expiresAt: now() + timeoutMs,
      suspensionVersion: registry.getSuspensionVersion(),
    }
    onWaiting(this.prefix.chord)
    return true
  }
}

function invokeFirst(candidates: Candidate[], event: KeyboardEvent): boolean {
  return candidates.some(({ handler }) => handler(event) !== false)
}
