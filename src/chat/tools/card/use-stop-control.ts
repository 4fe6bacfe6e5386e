import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { toast } from '../../../ui/toast'
import type { ToolPartHeader } from './card-props'

/** Goes as soon as it is pressed, and comes back only if stopping fails. Without `stop` there is nothing to stop. */
export function useStopControl(texts: 'background' | 'subagent', stop: (() => Promise<void>) | undefined): ToolPartHeader['stop'] {
  const { t } = useI18n()
  const [isStopping, setStopping] = useState(false)
  if (!stop || isStopping) return undefined
  const onStop = () => {
    setStopping(true)
    stop().catch(() => {
      setStopping(false)
      toast.error(t(`chat.toolPart.${texts}.stopFailed`))
    })
  }
  return { onStop, ariaLabel: t(`chat.toolPart.${texts}.stop`) }
}
