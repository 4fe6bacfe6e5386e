import { ChangedElsewhere } from '../../../config/catalogues/edited-texts'
import { requestConfig } from '../../../config/config-requests'
import type { BehaviorFileAnswer } from '../../../contract/config'
import type { SettingValue } from '../../../contract/settings'
import { ServerCallError } from '../../../runtime/call-server'
import { loadSettings } from '../../../runtime/settings/settings-record'

// What the page edits: a file that OpenCode reads, and settings.

export type InstructionsFile = {
  path: string
  /** Null: there is no file. */
  fileText: string | null
}

export type ResponseStyle = {
  isStyled: boolean
  preset: SettingValue<'responseStylePreset'>
  customStyle: string
}

const path = '/api/behavior/agents-md'

export async function readInstructionsFile(): Promise<InstructionsFile> {
  const file = (await requestConfig(path, { signal: new AbortController().signal })) as BehaviorFileAnswer
  return { path: file.path, fileText: file.exists ? (file.content ?? '') : null }
}

/** Answers the file once the settings are known, too. */
export async function readBehavior(): Promise<InstructionsFile> {
  const [file, record] = await Promise.all([readInstructionsFile(), loadSettings()])
  if (!record) throw new Error('The settings could not be read')
  return file
}

/** Replaces only what the caller has seen. */
export async function writeInstructionsFile(content: string, expectedContent: string | null): Promise<void> {
  await requestConfig(path, { method: 'PUT', body: { content, expectedContent } }).catch((error: unknown) => {
    throw error instanceof ServerCallError && error.status === 409 ? new ChangedElsewhere() : error
  })
}
