/*
 * Runs one attempt to reach a server and holds what a form shows about it: whether it is busy, the
 * problem it ended with, and whether the camera was refused. Scanned and typed text both go
 * through `run`, which clears the former result first.
 */
import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { Connect } from './go-to-server'
import { scanCode } from './scan-code'

/** One way to a server at a time, and what stood in the way of the last one. Whoever goes away has called it off. */
export function useConnecting(connect: Connect) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const [isCameraForbidden, setCameraForbidden] = useState(false)
  const isMounted = useRef(true)
  useEffect(() => {
    // Set again on each mount, since React's strict mode runs the cleanup and then the effect once
    // more on the same ref.
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])

  const run = async (action: () => Promise<string | null>) => {
    setBusy(true)
    setProblem(null)
    setCameraForbidden(false)
    const found = await action()
    // After unmounting no state is set, but the caller still gets the result.
    if (isMounted.current) {
      setProblem(found)
      setBusy(false)
    }
    return found
  }
  const connectBy = (text: string) => connect(text, () => isMounted.current)
  const scan = () =>
    run(async () => {
      const answer = await scanCode()
      if (answer.kind === 'read') return connectBy(answer.text)
      setCameraForbidden(answer.kind === 'forbidden')
      // Closing the scanner is no problem to report, so it gives null.
      return answer.kind === 'cancelled' ? null : t(`mobile.connect.scan.${answer.kind}`)
    })
  return {
    isBusy,
    problem,
    isCameraForbidden,
    run,
    scan,
    connectBy: (text: string) => run(() => connectBy(text)),
    forgetProblem: () => setProblem(null),
  }
}

export type Connecting = ReturnType<typeof useConnecting>
