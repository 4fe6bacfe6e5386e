import type { GuestInputEvent } from '../contract/guest-surface'

const noModifiers = { alt: false, ctrl: false, meta: false, shift: false }

/** The keys and buttons that are pressed on a screen. Whoever leaves it lets go of them, or they stay pressed there for ever. */
export class HeldInput {
  readonly #keys = new Map<string, Extract<GuestInputEvent, { type: 'key' }>>()
  readonly #buttons = new Map<number, Extract<GuestInputEvent, { type: 'pointer' }>>()

  note(event: GuestInputEvent): void {
    if (event.type === 'key') {
      if (event.action === 'down') this.#keys.set(event.code || event.key, event)
      else this.#keys.delete(event.code || event.key)
    } else if (event.type === 'pointer' && event.action !== 'move') {
      if (event.action === 'down') this.#buttons.set(event.button, event)
      else this.#buttons.delete(event.button)
    }
  }

  holds({ key, code }: { key: string; code: string }): boolean {
    return this.#keys.has(code || key)
  }

  /** Letting go of everything. */
  release(): GuestInputEvent[] {
    const held = [...this.#keys.values(), ...this.#buttons.values()].reverse()
    this.#keys.clear()
    this.#buttons.clear()
    return held.map(
      (event) => ({ ...event, action: 'up', modifiers: noModifiers, ...(event.type === 'pointer' && { buttons: 0 }) }) as GuestInputEvent,
    )
  }
}
