import { getRuntimeKey } from '../endpoint'

/** The server that was last told of this browser's push subscription. All windows of the browser share it. */
const storageKey = 'mv.pushServer'

/** Holds the token under which servers reach this phone: each of them keeps it until it is told otherwise. */
export const phoneTokenKey = 'morvalen.push.token'

function readServerKey(): string | null {
  try {
    return window.localStorage.getItem(storageKey)
  } catch {
    return null
  }
}

/** Whether the server of this window reaches the browser by itself. */
export const isPushOn = (): boolean => readServerKey() === getRuntimeKey()

/** The browser has one subscription, and another server that was at this address reaches it by that. */
export const isPushOfOther = (): boolean => readServerKey() !== null && !isPushOn()

export function rememberPush(isOn: boolean): void {
  try {
    if (isOn) window.localStorage.setItem(storageKey, getRuntimeKey())
    else window.localStorage.removeItem(storageKey)
  } catch {
    // Without storage each window shows notices by itself, too.
  }
}
