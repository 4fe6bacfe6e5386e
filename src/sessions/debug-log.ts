import { getLocalStorage } from '../runtime/storage'

/** Tells a developer what the window does: localStorage.morvalen_stream_debug = '1'. */
export function logDebug(...texts: unknown[]): void {
  if (getLocalStorage().getItem('morvalen_stream_debug') === '1') console.log(...texts)
}
