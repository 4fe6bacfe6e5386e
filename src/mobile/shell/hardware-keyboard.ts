import { writeHostGlobal } from '../../runtime/host-globals'

/** The phone says once at its start whether there is one, and then whenever that changes. Answers how to stop. */
export function subscribeHardwareKeyboard(): () => void {
  const note = (event: Event) => {
    const { detail } = event as CustomEvent<{ attached?: unknown } | null>
    writeHostGlobal('__MORVALEN_HARDWARE_KEYBOARD__', detail?.attached === true)
  }
  window.addEventListener('mv:hardware-keyboard', note)
  return () => window.removeEventListener('mv:hardware-keyboard', note)
}
