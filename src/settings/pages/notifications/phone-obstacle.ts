import { useEffect, useState } from 'react'
import { isRecord } from '../../../lib/is-record'
import { callPhone } from '../../../runtime/phone-plugins'
import { isPhoneShell } from '../../../runtime/platform'
import { canReachPhones } from '../../../runtime/push/push-api'

export type PhoneObstacle = 'phoneBlocked' | 'phoneUnreachable'

async function findObstacle(): Promise<PhoneObstacle | null> {
  const permission = await callPhone('PushNotifications', 'checkPermissions').catch(() => null)
  if (isRecord(permission) && permission.receive === 'denied') return 'phoneBlocked'
  return (await canReachPhones().catch(() => true)) ? null : 'phoneUnreachable'
}

/** Why no notices come to this phone though it wants them. Null: nothing that is known, and in no other window. */
export function usePhoneObstacle(): PhoneObstacle | null {
  const [obstacle, setObstacle] = useState<PhoneObstacle | null>(null)
  useEffect(() => {
    if (!isPhoneShell()) return
    let isShown = true
    const look = () => void findObstacle().then((found) => isShown && setObstacle(found))
    look()
    // The user may come back from the phone's own settings.
    window.addEventListener('focus', look)
    return () => {
      isShown = false
      window.removeEventListener('focus', look)
    }
  }, [])
  return obstacle
}
