type Wake = { users: number; timer?: ReturnType<typeof setTimeout>; letRest(): void }

const awake = new WeakMap<HTMLElement, Wake>()

/** Between two actions the agent thinks. A page that shrinks meanwhile would change its form each time. */
const restsAfter = 20_000
const smallestRoom = 200
/** One whose visibility fades in a closed panel would get no new size from Chromium. */
const unseen = 'transition:none;visibility:visible;content-visibility:visible;opacity:0;pointer-events:none;z-index:-1;'
const roomWithoutPanel = 'position:fixed;inset:0 auto auto 0;width:1280px;height:800px;'

const isResting = (surface: HTMLElement) => surface.classList.contains('mv-resting-surface')

/**
 * A page behind another tab or in a closed panel rests: it may have no size, and draws nothing. This wakes it without showing it, until
 * a while after the answered function was called.
 */
export function keepSurfaceAwake(element: HTMLElement): () => void {
  const surface = element.closest<HTMLElement>('[data-surface-body]')
  if (!surface || !isResting(surface)) return () => {}
  const wake = awake.get(surface) ?? wakeUp(surface)
  wake.users += 1
  clearTimeout(wake.timer)
  return () => {
    wake.users -= 1
    if (wake.users === 0) wake.timer = setTimeout(wake.letRest, restsAfter)
  }
}

function wakeUp(surface: HTMLElement): Wake {
  // Nothing in a closed panel is laid out.
  const closed: HTMLElement[] = []
  for (let around = surface.parentElement; around; around = around.parentElement) {
    if (getComputedStyle(around).contentVisibility === 'hidden') closed.push(around)
  }
  for (const panel of closed) panel.style.contentVisibility = 'visible'
  surface.style.cssText = unseen
  const { width, height } = surface.getBoundingClientRect()
  if (width < smallestRoom || height < smallestRoom) surface.style.cssText = unseen + roomWithoutPanel
  surface.inert = false

  const watch = new MutationObserver(() => !isResting(surface) && wake.letRest())
  const wake: Wake = {
    users: 0,
    letRest() {
      watch.disconnect()
      clearTimeout(wake.timer)
      awake.delete(surface)
      for (const panel of closed) panel.style.contentVisibility = ''
      surface.style.cssText = ''
      surface.inert = isResting(surface)
    },
  }
  // Whoever turns to the page meanwhile sees it as always.
  watch.observe(surface, { attributeFilter: ['class'] })
  awake.set(surface, wake)
  return wake
}
