/*
 * Keeps the registered phones in a JSON file and passes notifications for them to the sender at
 * phonePushUrl. A phone's entry holds its token, its key and who registered it. Sending builds the
 * message, seals the texts if there is a key, and removes the phone when the sender says it is
 * gone.
 */
import { createCipheriv, randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { z } from 'zod'
import { phoneRegistration, type PhonePush, type PushPayload } from '../../src/contract/push'
import type { Holder } from '../access/caller'
import type { ServerIdentity } from '../access/server-identity'
import { JsonFile } from '../storage/json-file'

// Phones whose application is closed. Only the maker of an application can reach them, so one sender does it for all servers.

const heldPhone = phoneRegistration.extend({ holder: z.object({ kind: z.enum(['local', 'session', 'client']), id: z.string() }) })
export type HeldPhone = z.output<typeof heldPhone>

const mostPhones = 100
const patience = 20_000

export async function openPhones({
  dataDirectory,
  phonePushUrl,
  identity,
}: {
  dataDirectory: string
  phonePushUrl: string | null
  identity: Pick<ServerIdentity, 'serverId'>
}) {
  const file = await JsonFile.open<HeldPhone[]>(join(dataDirectory, 'push-phones.json'), [], (raw) => z.array(heldPhone).parse(raw))
  const remove = (token: string) =>
    file.change((all) => (all.some((one) => one.token === token) ? all.filter((one) => one.token !== token) : all))

  return {
    areReachable: phonePushUrl !== null,
    list: (): readonly HeldPhone[] => file.value,
    remove,
    register: (phone: z.output<typeof phoneRegistration>, { kind, id }: Holder) =>
      file.change((all) => {
        // Either match replaces the old entry, so a new token for the same installation leaves no
        // second one. The new entry goes last, and with 101 the oldest falls out.
        const others = all.filter(({ token, installId }) => token !== phone.token && installId !== phone.installId)
        return [...others, { ...phone, holder: { kind, id } }].slice(-mostPhones)
      }),
    async send(phone: HeldPhone, payload: PushPayload): Promise<void> {
      if (!phonePushUrl) return
      const response = await fetch(phonePushUrl, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(describe(phone, payload, identity.serverId)),
        signal: AbortSignal.timeout(patience),
      })
      // Only these two answers mean that the phone is gone. Other failures and the timeout reject
      // and leave it registered.
      if (response.status === 404 || response.status === 410) await remove(phone.token)
      else if (!response.ok) throw new Error(`The sender answered ${response.status}`)
    },
  }
}

/** What the sender learns. The texts are for the phone alone where that has given a key. */
function describe(
  { token, platform, environment, pushKey }: HeldPhone,
  { title, body, tag, data }: PushPayload,
  serverId: string,
): PhonePush {
  // Tag and data stay readable to the sender even with a key, so no text of the notice belongs in
  // them.
  const texts = pushKey ? { sealed: seal(JSON.stringify({ title, body }), pushKey) } : { title, body }
  return { token, platform, ...(environment && { environment }), tag, data: { ...data, serverId }, ...texts }
}

/** AES-256-GCM: 12 bytes of a number that is used once, the text, 16 bytes that prove it. */
function seal(text: string, key: string): string {
  // Must be new for each message: GCM loses its protection when a number repeats under the same
  // key.
  const once = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', Buffer.from(key, 'base64'), once)
  // The tag exists only after final(), so the order matters. 27 bytes of text give 12 + 27 + 16 =
  // 55 before base64.
  return Buffer.concat([once, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]).toString('base64')
}
