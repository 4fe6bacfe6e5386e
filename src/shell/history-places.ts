import { isVSCodeWebView } from '../runtime/platform'

// What lies open above the page, and is to be closed by Back, has entries of the browser's history, one each, with the
// address of the page. Entries of what was closed otherwise stay until they are used again, or until Back skips them.

type Place = { layers: number; address: string }

const readPlace = (): Place => ({ layers: (history.state as { layers?: number } | null)?.layers ?? 0, address: location.search })

/** The entry that the window is at. */
let here = typeof history === 'undefined' ? { layers: 0, address: '' } : readPlace()

export const countLayerEntries = (): number => here.layers

/** Goes back to the place itself, and leaves open what lies there. Answers whether there were such entries. */
export function leaveLayerEntries(): boolean {
  const { layers } = here
  here = { ...here, layers: 0 }
  if (layers > 0) history.go(-layers)
  return layers > 0
}

/** Another place. It takes that of an entry for something that lay open, unless it lies over that. */
export function enterPlace(state: object | null, address?: string, isAbove = false): void {
  if (here.layers > 0 && !isAbove) history.replaceState(state, '', address)
  else history.pushState(state, '', address)
  here = readPlace()
}

export function replacePlace(state: object | null, address: string): void {
  history.replaceState(state, '', address)
  here = readPlace()
}

let layers: Layers | null = null

/** What lies open: entries of what was closed otherwise don't count. */
export const countOpenLayers = (): number => layers?.count() ?? 0

/** Closes what lies on top, as Back does. Answers whether there was something: else Back would leave the page. */
export function closeTopLayer(): boolean {
  if (!layers || layers.count() === 0) return false
  // What has only just opened has no entry yet, and some things never get one.
  if (Math.min(here.layers, layers.countEntries()) < layers.count()) layers.closeTop()
  else history.back()
  return true
}

type Layers = {
  /** How many things lie open. */
  count(): number
  /** How many of them Back closes. The others are closed only by what the application has for it, such as a swipe. */
  countEntries(): number
  closeTop(): void
}

/** What closes says so a moment later than what closed it. */
const settleTime = 50

/** Answers what to call when something may have opened, and how to stop. */
export function closeLayersOnBack(watched: Layers): { follow: () => void; stop: () => void } {
  const { countEntries, closeTop } = watched
  layers = watched
  let isSteppingOff = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function follow(): void {
    // In an editor the history is the host's.
    if (!isVSCodeWebView()) timer ??= setTimeout(addEntries, settleTime)
  }

  function addEntries(): void {
    timer = undefined
    if (isSteppingOff) return
    for (const open = countEntries(); here.layers < open; here = readPlace()) {
      history.pushState({ ...(history.state as object | null), layers: here.layers + 1 }, '')
    }
  }

  /** Once what was left has closed. New entries would do harm: browsers skip all that a page adds between two presses of Back. */
  function settle(isAhead: boolean): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      const open = countEntries()
      timer = undefined
      if (here.layers > open) {
        // Nothing of it is open any longer.
        isSteppingOff = true
        history.go(open - here.layers)
      } else if (isAhead && here.layers < open) history.forward()
    }, settleTime)
  }

  function answerStep(event: PopStateEvent): void {
    const left = here
    here = readPlace()
    const isSamePlace = here.address === left.address
    // Those who only note that somebody has stepped listen as early as this.
    if (isSteppingOff || (isSamePlace && here.layers < left.layers)) event.stopPropagation()
    if (isSteppingOff) isSteppingOff = false
    else if (isSamePlace && here.layers < left.layers) {
      if (countEntries() > here.layers) {
        closeTop()
        // What does not let itself be closed, such as a dialog that is saving, needs its entry again.
        settle(true)
      } else history.back()
    } else settle(false)
  }

  window.addEventListener('popstate', answerStep, { capture: true })
  const stop = () => {
    layers = null
    clearTimeout(timer)
    window.removeEventListener('popstate', answerStep, { capture: true })
  }
  return { follow, stop }
}
