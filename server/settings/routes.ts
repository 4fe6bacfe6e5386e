import { z } from 'zod'
import type { SettingKey } from '../../src/contract/settings'
import { isRecord } from '../../src/lib/is-record'
import { refuseBadPassword, requirePresentPassword } from '../access/password-rules'
import { refuseGuests } from '../access/refuse-guests'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import type { Room } from '../services'
import { settingsAnswer } from './settings-answer'

// The values are checked key by key where they are stored, and kept as they were sent.
const patch = z.custom<Record<string, unknown>>(isRecord)

/** They decide who gets in, and for how long. */
const entranceSettings = ['desktopLanAccessEnabled', 'tunnelBootstrapTtlMs', 'tunnelSessionTtlMs'] satisfies SettingKey[]

export const settingsRoom: Room<'authority'> = ({ http }, services) => {
  const answer = () => answerJson(settingsAnswer(services))
  services.settings.onChange((keys) => services.notices.publish('morvalen:settings-changed', { keys: [...keys] }))

  http.get('/api/config/settings', async () => {
    // A page that is left saves its last changes, and the next one asks for them while they are still being written.
    await services.settings.change({})
    return answer()
  })
  http.put('/api/config/settings', async (context) => {
    const { presentUiPassword, ...changes } = await readBody(context.req.raw, patch)
    const { desktopUiPassword: password } = changes
    if (entranceSettings.some((key) => key in changes)) refuseGuests(context.req.raw)
    if (typeof password === 'string') {
      refuseBadPassword(context.req.raw, password, services.environment)
      await requirePresentPassword(context.req.raw, services, presentUiPassword)
    }
    await services.settings.change(changes)
    return answer()
  })
}
