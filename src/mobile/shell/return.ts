import { followPhone } from '../../runtime/phone-plugins'

/** Several signs may tell of one return. */
const shortestPause = 1000

/** The phone held all connections while the application was away: whoever has one looks at once whether it still lives. */
export function followReturn(): () => void {
  let toldAt = 0
  const tell = () => {
    if (Date.now() - toldAt < shortestPause) return
    toldAt = Date.now()
    window.dispatchEvent(new Event('morvalen:system-resume'))
  }
  const stops = [
    followPhone<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => isActive && tell()),
    followPhone('App', 'resume', tell),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}
