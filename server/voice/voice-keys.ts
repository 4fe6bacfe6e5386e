import { join } from 'node:path'
import { z } from 'zod'
import { type VoiceKeyKind, voiceKeyKinds } from '../../src/contract/voice'
import { parseUrl } from '../../src/lib/parse-url'
import { JsonFile } from '../storage/json-file'

const storedKeys = z.partialRecord(z.enum(voiceKeyKinds), z.object({ key: z.string(), origin: z.string() }))

/** The keys of speech services. Only the user can read the file. */
export type VoiceKeysFile = JsonFile<z.output<typeof storedKeys>>

export function openVoiceKeys(dataDirectory: string): Promise<VoiceKeysFile> {
  return JsonFile.open(join(dataDirectory, 'voice-keys.json'), {}, storedKeys.parse)
}

/**
 * A key goes only to the service that it was entered for: the address is an ordinary setting that other windows can change. One
 * service may write down and speak, and wants the same key for both.
 */
export function keyFor({ value }: VoiceKeysFile, kind: VoiceKeyKind, address: string): string | null {
  const origin = parseUrl(address)?.origin
  const stored = [value[kind], ...Object.values(value)].find((one) => one?.origin === origin)
  return stored?.key ?? null
}
