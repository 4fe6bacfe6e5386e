/*
 * Describes the two voice sections as tables: which rows there are, in which order, which setting
 * each one changes and when it is offered. The conditions are functions that look into the config
 * store when they are called, so the tables themselves stay constant while the offered rows follow
 * the chosen providers. Rows with the control 'own' hold no setting here; the voice page supplies
 * their content under the same id.
 */
import { useConfigStore } from '../../../config/config-store'
import { notOnPhone, type PreferenceSection } from '../../../kit/preferences/preference'

/**
 * Gives back a function instead of a result: the comparison has to happen at each call, since one
 * made while the module loads would freeze the provider of that moment. `getState` doesn't
 * subscribe to anything, so whoever draws the rows has to ask again after a change.
 */
const isWrittenBy = (provider: string) => () => useConfigStore.getState().sttProvider === provider
/**
 * The same for reading aloud, with several providers: `isSpokenBy('openai', 'openai-compatible')`
 * holds for either of the two. A provider that is in none of the lists simply leaves those rows
 * out.
 */
const isSpokenBy =
  (...providers: string[]) =>
  () =>
    providers.includes(useConfigStore.getState().voiceProvider)

/**
 * The first row decides about the next four. With 'local' only the model list follows; with
 * 'openai-compatible' it is address, key and model. Both model rows bear the same label, which
 * can't confuse anybody because their conditions exclude each other. Language and the switch have
 * no condition and stay in either case. The page draws the 'own' rows with labels of its own, so a
 * new label has to be set there as well.
 */
export const dictationSection: PreferenceSection = {
  title: 'settings.voice.page.section.dictation',
  description: 'settings.voice.page.section.dictationInfo',
  rows: [
    {
      id: 'voice.writer',
      control: 'choice',
      setting: 'sttProvider',
      label: 'settings.voice.page.field.writer',
      description: 'settings.voice.page.field.writerInfo',
      keywords: 'dictation speech to text transcription local offline private provider engine stt',
      options: [
        { value: 'local', label: 'settings.voice.page.writer.local' },
        { value: 'openai-compatible', label: 'settings.voice.page.writer.service' },
      ],
    },
    {
      id: 'voice.local-model',
      control: 'own',
      label: 'settings.voice.page.field.model',
      keywords: 'dictation speech whisper download local offline',
      isOffered: isWrittenBy('local'),
    },
    {
      id: 'voice.address',
      control: 'own',
      label: 'settings.voice.page.field.serverUrl',
      description: 'settings.voice.page.field.serverUrlInfo',
      isOffered: isWrittenBy('openai-compatible'),
      keywords: 'dictation speech to text transcription whisper openai server url engine stt microphone',
    },
    {
      id: 'voice.key',
      control: 'own',
      label: 'settings.voice.page.field.apiKey',
      keywords: 'dictation speech api key token secret openai',
      isOffered: isWrittenBy('openai-compatible'),
    },
    {
      id: 'voice.model',
      control: 'own',
      label: 'settings.voice.page.field.model',
      keywords: 'dictation speech whisper transcription',
      isOffered: isWrittenBy('openai-compatible'),
    },
    {
      id: 'voice.language',
      control: 'own',
      label: 'settings.voice.page.field.language',
      description: 'settings.voice.page.field.languageInfo',
      keywords: 'dictation speech spoken',
    },
    {
      id: 'voice.dictation',
      control: 'switch',
      setting: 'dictationEnabled',
      label: 'settings.voice.page.field.dictationEnabled',
      keywords: 'dictation speech voice input turn off disable hide',
    },
  ],
}

/**
 * Without a condition a row is there for each provider. With 'say', for example, voice, speed,
 * volume, answer language and length remain, while address, key, model and pitch go. 'openai' asks
 * for a key but neither for an address, which is fixed, nor for a model. The voice row is offered
 * throughout, and the page changes what is in it: the model list for 'local', the choice of a
 * voice otherwise. `notOnPhone` is passed uncalled, like the other conditions, to be asked later.
 */
export const readingSection: PreferenceSection = {
  title: 'settings.voice.page.section.reading',
  description: 'settings.voice.page.section.readingInfo',
  rows: [
    {
      id: 'voice.provider',
      control: 'choice',
      setting: 'voiceProvider',
      label: 'settings.voice.page.field.provider',
      keywords: 'read aloud text to speech tts speaker listen openai engine',
      options: [
        { value: 'browser', label: 'settings.voice.page.provider.browser' },
        { value: 'say', label: 'settings.voice.page.provider.system' },
        { value: 'local', label: 'settings.voice.page.provider.local' },
        { value: 'openai', label: 'settings.voice.page.provider.openai' },
        { value: 'openai-compatible', label: 'settings.voice.page.provider.compatible' },
      ],
    },
    {
      id: 'voice.reading-address',
      control: 'own',
      label: 'settings.voice.page.field.speakingUrl',
      keywords: 'read aloud tts server url',
      isOffered: isSpokenBy('openai-compatible'),
    },
    {
      id: 'voice.reading-key',
      control: 'own',
      label: 'settings.voice.page.field.speakingKey',
      keywords: 'read aloud tts api key token secret',
      isOffered: isSpokenBy('openai', 'openai-compatible'),
    },
    {
      id: 'voice.reading-model',
      control: 'own',
      label: 'settings.voice.page.field.speakingModel',
      keywords: 'read aloud tts',
      isOffered: isSpokenBy('openai-compatible'),
    },
    { id: 'voice.voice', control: 'own', label: 'settings.voice.page.field.voice', keywords: 'read aloud tts speaker' },
    {
      id: 'voice.speed',
      control: 'number',
      setting: 'speechRate',
      step: 0.25,
      label: 'settings.voice.page.field.speed',
      keywords: 'read aloud tts rate fast slow',
    },
    {
      id: 'voice.pitch',
      control: 'number',
      setting: 'speechPitch',
      step: 0.25,
      label: 'settings.voice.page.field.pitch',
      keywords: 'read aloud tts high low',
      isOffered: isSpokenBy('browser'),
    },
    {
      id: 'voice.volume',
      control: 'number',
      setting: 'speechVolume',
      step: 0.1,
      label: 'settings.voice.page.field.volume',
      keywords: 'read aloud tts loud quiet',
    },
    {
      id: 'voice.answer-language',
      control: 'switch',
      setting: 'ttsFollowTextLanguage',
      label: 'settings.voice.page.field.followLanguage',
      description: 'settings.voice.page.field.followLanguageInfo',
      keywords: 'read aloud tts language voice',
      // The voices of services speak every language.
      isOffered: isSpokenBy('browser', 'say', 'local'),
    },
    {
      id: 'voice.length',
      control: 'choice',
      setting: 'ttsInputMode',
      label: 'settings.voice.page.field.length',
      description: 'settings.voice.page.field.lengthInfo',
      keywords: 'read aloud tts summary summarize short',
      options: [
        { value: 'cleaned', label: 'settings.voice.page.length.all' },
        { value: 'summarized', label: 'settings.voice.page.length.summary' },
      ],
    },
    {
      id: 'voice.button',
      control: 'switch',
      setting: 'showMessageTTSButtons',
      label: 'settings.voice.page.field.button',
      keywords: 'read aloud tts speaker',
      isOffered: notOnPhone,
    },
  ],
}
