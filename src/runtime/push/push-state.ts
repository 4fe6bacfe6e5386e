import { getRuntimeKey } from '../endpoint'

/** The server that was last told of this browser's push subscription. All windows of the browser share it. */
const storageKey = 'mv.pushServer'

/** Holds the token under which servers reach this phone: each of them keeps it until it is told otherwise. */
export const phoneTokenKey = 'morvalen.push.token'

/** Whether the server of this window reaches the browser by itself. */
export function isPushOn(): boolean {
  try {
    return window.localStorage.getItem(storageKey) === getRuntimeKey()
  } catch {
    return false
  }
}

export function rememberPush(isOn: boolean): void {
  try {
    if (isOn) window.localStorage.setItem(storageKey, getRuntimeKey())
    else window.localStorage.removeItem(storageKey)
  } catch {
    // Without storage each window shows notices by itself, too.
  }
}
