import { createShortcutSuspension, shortcutSuspension, type ShortcutSuspension } from '../../ui/shortcut-suspension'

/** Runs an action. False declines: the key press then goes to the next one that wants it. */
export type ShortcutHandler = (event: KeyboardEvent) => unknown

/** Who carries out which action at the moment. Views enter their handlers while they are shown. */
export class ShortcutActionRegistry {
  private readonly handlers = new Map<string, { handler: ShortcutHandler }[]>()
  private readonly suspension: ShortcutSuspension

  constructor(suspension = createShortcutSuspension()) {
    this.suspension = suspension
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

  /** The handler for a key press: none while menus hold the shortcuts back. */
  get(id: string): ShortcutHandler | undefined {
    return this.isSuspended() ? undefined : this.firstHandler(id)
  }

  /** Runs an action by its name, also while shortcuts are held back. Answers whether anything happened. */
  invoke(id: string): boolean {
    const handler = this.firstHandler(id)
    return handler !== undefined && handler(new KeyboardEvent('keydown')) !== false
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
export const shortcutActionRegistry = new ShortcutActionRegistry(shortcutSuspension)
