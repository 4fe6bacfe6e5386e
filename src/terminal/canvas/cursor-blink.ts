const interval = 600

/** Lets the cursor blink, except for people who asked for less motion. */
export class CursorBlink {
  isOn = true
  private timer: ReturnType<typeof setInterval> | undefined
  private readonly reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')

  constructor(
    signal: AbortSignal,
    private readonly onStep: () => void,
  ) {
    signal.addEventListener('abort', () => this.stop())
  }

  update(isBlinking: boolean): void {
    if (!isBlinking || this.reducedMotion.matches) return this.stop()
    this.timer ??= setInterval(() => {
      this.isOn = !this.isOn
      this.onStep()
    }, interval)
  }

  /** While something happens the cursor stays visible. */
  restart(): void {
    this.stop()
  }

  private stop(): void {
    clearInterval(this.timer)
    this.timer = undefined
    this.isOn = true
  }
}
