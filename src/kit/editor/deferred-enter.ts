const memoryTime = 500

/**
 * On phones the editor holds Enter back until the keyboard has done its work, and then makes up a key press that has no
 * modifiers, and the code of a real keyboard. This gives it those of the real one.
 */
export class DeferredEnter {
  private last: { time: number; code: string; shiftKey: boolean; ctrlKey: boolean; metaKey: boolean } | null = null

  remember({ key, code, isTrusted, shiftKey, ctrlKey, metaKey }: KeyboardEvent): void {
    if (key === 'Enter' && isTrusted) this.last = { time: performance.now(), code, shiftKey, ctrlKey, metaKey }
  }

  restore(event: KeyboardEvent, keepsShift: boolean): void {
    const { last } = this
    if (event.key !== 'Enter' || event.isTrusted || !last) return
    this.last = null
    if (performance.now() - last.time > memoryTime) return
    Object.defineProperties(event, {
      code: { value: last.code },
      shiftKey: { value: keepsShift && last.shiftKey },
      ctrlKey: { value: last.ctrlKey },
      metaKey: { value: last.metaKey },
    })
  }
}
