import { ChangedElsewhere } from '../../../config/catalogues/edited-texts'
import { ConfigRequestError, requestConfig } from '../../../config/config-requests'
import type { BehaviorFileAnswer } from '../../../contract/config'
import { settings, type SettingsRecord, type SettingValue } from '../../../contract/settings'
import { loadSettings } from '../../../runtime/settings/settings-record'

/** What the page edits: a file that OpenCode reads, and settings. */
export type BehaviorRecord = {
  path: string
  /** Null: there is no file. */
  fileText: string | null
  isStyled: boolean
  preset: SettingValue<'responseStylePreset'>
  customStyle: string
}

const path = '/api/behavior/agents-md'

export async function readInstructionsFile(): Promise<Pick<BehaviorRecord, 'path' | 'fileText'>> {
  const request = { failure: 'The file could not be read', signal: new AbortController().signal }
  const file = (await requestConfig(path, request)) as BehaviorFileAnswer
  return { path: file.path, fileText: file.exists ? (file.content ?? '') : null }
}

export async function readBehavior(): Promise<BehaviorRecord> {
  const [file, record] = await Promise.all([readInstructionsFile(), loadSettings()])
  if (!record) throw new Error('The settings could not be read')
  return { ...file, ...readStyle(record) }
}

function readStyle({ responseStyleEnabled, responseStylePreset, responseStyleCustomInstructions }: SettingsRecord) {
  return {
    isStyled: responseStyleEnabled ?? settings.responseStyleEnabled.initial,
    preset: responseStylePreset ?? settings.responseStylePreset.initial,
    customStyle: responseStyleCustomInstructions ?? settings.responseStyleCustomInstructions.initial,
  }
}

/** Replaces only what the caller has seen. */
export async function writeInstructionsFile(content: string, expectedContent: string | null): Promise<void> {
  const request = { method: 'PUT', body: { content, expectedContent }, failure: 'The file could not be written' }
  await requestConfig(path, request).catch((error: unknown) => {
    throw error instanceof ConfigRequestError && error.status === 409 ? new ChangedElsewhere() : error
  })
}
