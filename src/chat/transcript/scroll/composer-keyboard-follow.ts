/**
 * Keeps the end of a scroll node in view while window events report a changing composer or a
 * sliding keyboard. The first hold or glide asks canFollow, and a yes stands until the release,
 * which resets the shared state and calls onRelease. A new glide replaces the frame loop of the
 * one before and starts from the current scroll position.
 */
type Morph = { phase: string; delta?: number; direction?: string; durationMs?: number }
type Slide = { phase: 'show' | 'hide'; slide: number; durationMs: number }

type Options = {
  scrollNode: Pick<HTMLElement, 'scrollTop' | 'scrollHeight' | 'clientHeight'>
  scrollTo(top: number): void
  canFollow(): boolean
  onRelease(): void
}

/**
 * Fast at first and slow towards the end: at half the time, 1 - 0.5 ** 3 = 0.875 of the way is
 * done.
 */
const ease = (progress: number) => 1 - (1 - progress) ** 3

/** Moves the end of the transcript in step with a composer that changes its shape and a phone's keyboard that slides. */
export function createComposerKeyboardFollow({ scrollNode, scrollTo, canFollow, onRelease }: Options) {
  let isHeld = false
  let composerDelta = 0
  let mode: Slide['phase'] | null = null
  let frame = 0
  const end = () => Math.max(0, scrollNode.scrollHeight - scrollNode.clientHeight)

  function glide({ phase, slide, durationMs }: Slide): void {
    isHeld ||= canFollow()
    if (!isHeld) return
    cancelAnimationFrame(frame)
    mode = phase
    const [from, startedAt] = [scrollNode.scrollTop, performance.now()]
    let fixedTarget: number | undefined
    const step = () => {
      // A hide fixes its target on its first frame: with the end at 700, a slide of 200 and a
      // delta of 60, that is 440. The delta is used up here, so a later hide doesn't subtract it
      // again. A show reads the end on each frame instead and so follows growing content.
      if (phase === 'hide' && fixedTarget === undefined) {
        fixedTarget = Math.max(0, end() - slide - composerDelta)
        composerDelta = 0
      }
      const progress = durationMs > 0 ? Math.min(1, (performance.now() - startedAt) / durationMs) : 1
      scrollTo(from + ((fixedTarget ?? end()) - from) * ease(progress))
      if (progress < 1) frame = requestAnimationFrame(step)
    }
    frame = requestAnimationFrame(step)
  }

  function release(): void {
    if (!isHeld) return
    cancelAnimationFrame(frame)
    // The glide may be cut short here, or content may have grown since its last frame. A hide
    // keeps the position it has.
    if (mode === 'show' && Math.abs(end() - scrollNode.scrollTop) > 1) scrollTo(end())
    isHeld = false
    composerDelta = 0
    mode = null
    onRelease()
  }

  const stopped = new AbortController()
  function listen<Detail>(type: string, handle: (detail: Detail) => void): void {
    window.addEventListener(type, (event) => handle((event as CustomEvent<Detail>).detail), { signal: stopped.signal })
  }
  listen<Morph>('mv:composer-morph', ({ phase, delta = 0, direction, durationMs = 0 }) => {
    if (phase === 'glide') return glide({ phase: direction === 'expand' ? 'show' : 'hide', slide: 0, durationMs })
    if (phase !== 'hold') return release()
    isHeld ||= canFollow()
    if (isHeld) composerDelta = delta
  })
  listen<Slide>('mv:keyboard-anim', glide)
  listen<{ open: boolean }>('mv:keyboard-settled', ({ open }) => {
    if (mode === (open ? 'show' : 'hide')) release()
  })

  return {
    isHeld: () => isHeld,
    dispose(): void {
      // Unlike a release, this neither moves the view nor calls onRelease.
      cancelAnimationFrame(frame)
      isHeld = false
      stopped.abort()
    },
  }
}
