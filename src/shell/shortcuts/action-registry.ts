import { createShortcutSuspension, shortcutSuspension, type ShortcutSuspension } from '../../ui/shortcut-suspension'
import { makeRoomForAction } from './shortcut-guard'

/** Runs an action. False declines: the key press then goes to the next one that wants it. */
export type ShortcutHandler = (event: KeyboardEvent) => unknown

/** Who carries out which action at the moment. Views enter their handlers while they are shown. */
export class ShortcutActionRegistry {
  private readonly handlers = new Map<string, { handler: ShortcutHandler }[]>()
  private readonly suspension: ShortcutSuspension
  private readonly makeRoom: (id: string) => boolean

  /** `makeRoom`: is told what comes. False: the user would not see it. */
  constructor(suspension = createShortcutSuspension(), makeRoom: (id: string) => boolean = () => true) {
    this.suspension = suspension
    this.makeRoom = makeRoom
  }

  /** Of several handlers for an action the one that came first has it. The answered function takes the handler out again. */
  register(id: string, handler: ShortcutHandler): () => void {
    const entry = { handler }
    this.handlers.set(id, [...(this.handlers.get(id) ?? []), entry])
    return () => {
      const others = (this.handlers.get(id) ?? []).filter((other) => other !== entry)
      if (others.length > 0) this.handlers.set(id, others)
      else this.handlers.delete(id)
    }
  }

  /** The handler for a key press: none while menus hold the shortcuts back. What would happen unseen does not happen. */
  get(id: string): ShortcutHandler | undefined {
    const handler = this.isSuspended() ? undefined : this.firstHandler(id)
    if (!handler) return undefined
    // The browser must not do something else with the keys instead. Those that work without a modifier, as Tab does, are for the dialog.
    return (event) => (this.makeRoom(id) ? handler(event) : event.ctrlKey || event.metaKey)
  }

  /** Runs an action that was chosen by its name, in a menu for instance. Answers whether anything happened. */
  invoke(id: string): boolean {
    const handler = this.firstHandler(id)
    if (!handler) return false
    this.makeRoom(id)
    return handler(new KeyboardEvent('keydown')) !== false
  }

  /** Holds all shortcuts back until the answered function is called. */
  suspend(): () => void {
    return this.suspension.suspend()
  }

  isSuspended(): boolean {
    return this.suspension.isSuspended()
  }

  getSuspensionVersion(): number {
    return this.suspension.getVersion()
  }

  actionIds(): string[] {
    return [...this.handlers.keys()]
  }

  private firstHandler(id: string): ShortcutHandler | undefined {
    return this.handlers.get(id)?.[0]?.handler
  }
}

/** The shortcuts of this window. */
export const shortcutActionRegistry = new ShortcutActionRegistry(shortcutSuspension, makeRoomForAction)
