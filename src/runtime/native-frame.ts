// Whether the windows of the desktop application have the frame of the system on Linux. That is a matter of this computer, and a
// window may work with the server of another one.

const key = 'mv.desktop.native-frame'

export const hadNativeFrame = (): boolean => localStorage.getItem(key) === 'true'

export function rememberNativeFrame(isWanted: boolean): void {
  localStorage.setItem(key, String(isWanted))
}
