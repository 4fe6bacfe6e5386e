import type { ComponentProps } from 'react'
import { useState } from 'react'
import { Input } from '../../../ui/input'
import { fieldWidth } from '../../../kit/settings/field-width'
import { useSetting } from '../../../kit/preferences/setting-values'

export type VoiceTextSetting = 'sttServerUrl' | 'sttModel' | 'openaiCompatibleUrl' | 'openaiCompatibleTtsModel' | 'openaiCompatibleVoice'

/** The text is saved when the field is left: half an address leads nowhere, or to somebody else. */
export function VoiceTextField({ setting, ...field }: { setting: VoiceTextSetting } & ComponentProps<typeof Input>) {
  const [value = '', change] = useSetting(setting)
  const [typed, setTyped] = useState<string | null>(null)
  const save = () => {
    setTyped(null)
    if (typed === null) return
    const next = field.type === 'url' ? completeAddress(typed.trim()) : typed.trim()
    if (next !== value) change(next)
  }
  return (
    <Input
      dir="ltr"
      className={fieldWidth}
      value={typed ?? value}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={save}
      onKeyDown={(event) => event.key === 'Enter' && save()}
      {...field}
    />
  )
}

/** People leave out the beginning. Engines of one's own have a port, and seldom a certificate. */
function completeAddress(address: string): string {
  if (!address || address.includes('://')) return address
  return `${/^(localhost\b|[^/]+:\d)/.test(address) ? 'http' : 'https'}://${address}`
}
