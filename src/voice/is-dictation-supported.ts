/** Only pages on https, and those of this computer, get a microphone. */
export function isDictationSupported(): boolean {
  return window.isSecureContext && 'mediaDevices' in navigator && 'AudioWorkletNode' in window
}
