/*
 * Declares the dictation section as plain data: its title, its description and its rows in order.
 */
import type { PreferenceSection } from '../preferences/preference'

/**
 * Rows with the control `own` are drawn by `VoicePage`, which looks them up by these ids, so an id
 * must be changed in both places. The switch names its setting instead. Titles, labels and
 * descriptions are translation keys, while the keywords are plain words.
 */
export const dictationSection: PreferenceSection = {
  title: 'settings.voice.page.section.dictation',
  description: 'settings.voice.page.section.dictationInfo',
  rows: [
    {
      id: 'voice.address', control: 'own', label: 'settings.voice.page.field.serverUrl', description: 'settings.voice.page.field.serverUrlInfo',
      keywords: 'dictation speech to text transcription whisper openai server url engine stt microphone',
    },
    { id: 'voice.key', control: 'own', label: 'settings.voice.page.field.apiKey', keywords: 'dictation speech api key token secret openai' },
    { id: 'voice.model', control: 'own', label: 'settings.voice.page.field.model', keywords: 'dictation speech whisper transcription' },
    {
      id: 'voice.language', control: 'own', label: 'settings.voice.page.field.language', description: 'settings.voice.page.field.languageInfo',
      keywords: 'dictation speech spoken',
    },
    {
      id: 'voice.dictation', control: 'switch', setting: 'dictationEnabled', label: 'settings.voice.page.field.dictationEnabled',
      keywords: 'dictation speech voice input turn off disable hide',
    },
  ],
}
