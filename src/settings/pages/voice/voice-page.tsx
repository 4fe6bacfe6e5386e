/*
 * Draws the settings page for dictation and for reading aloud as two cards, one for each section
 * table. The rows that the tables mark as 'own' are handed over in `own` under the same ids, so an
 * id changed in one place has to be changed in the other. Both cards share one set of speech
 * models and one record of stored keys, which is fetched after mounting and replaced through
 * `onStored`. Choosing a voice also reaches over to the key row of the same card, through a ref to
 * its save function.
 */
import { useEffect, useId, useRef, useState } from 'react'
import { openAiAddress, voiceKeys } from '../../../contract/voice'
import { useI18n } from '../../../i18n/i18n-provider'
import { callServer } from '../../../runtime/call-server'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { isDictationSupported } from '../../../voice/is-dictation-supported'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { PreferenceCard } from '../../../kit/preferences/preference-card'
import { useSetting } from '../../../kit/preferences/setting-values'
import { ListeningModelList, SpeakingModelList } from './speech-model-list'
import { useSpeechModels } from './use-speech-models'
import { type StoredVoiceKeys, VoiceApiKeyRow } from './voice-api-key'
import { VoiceChoiceRow } from './voice-choice-row'
import { dictationSection, readingSection } from './voice-preferences'
import { VoiceTextField, type VoiceTextSetting } from './voice-text-field'

export function VoicePage() {
  const { t } = useI18n()
  const [stored, onStored] = useState<StoredVoiceKeys>({})
  const [writer] = useSetting('sttProvider')
  // Unset and empty count the same here: the key row then gets `openAiAddress`, while the address
  // field stays empty and shows that address as its placeholder. The address for reading has no
  // such fallback and is passed on as it is.
  const [dictationAddress = ''] = useSetting('sttServerUrl')
  const [provider] = useSetting('voiceProvider')
  // One call serves both lists, the one for listening and the one for speaking. The flag is true
  // as soon as either side is local: with dictation by a service and reading by 'local' it is
  // false || true.
  const models = useSpeechModels(writer === 'local' || provider === 'local')
  const [readingAddress = ''] = useSetting('openaiCompatibleUrl')
  // Whatever isn't 'openai' takes the second case, also 'browser', 'say' and 'local'; for those
  // three the table's condition for the key row is false. The kind is the React key of that row
  // too: going from 'openai' to 'openai-compatible' mounts a new row, so that no local state
  // passes from one service to the other.
  const reader =
    provider === 'openai' ? { kind: provider, address: openAiAddress } : { kind: 'openai-compatible' as const, address: readingAddress }
  // The key row gets this as `saveRef`, and the voice row calls it through `prepare`, so that a
  // key can be saved before the voices are dealt with. While it is null, `prepare` returns
  // undefined instead of a promise.
  const saveKeyRef = useRef<() => Promise<boolean>>(null)
  useEffect(() => {
    // The fields can be used without knowing.
    callServer('/api/voice/keys', voiceKeys).then(
      ({ keys }) => onStored(keys),
      () => {},
    )
  }, [])
  return (
    <SettingsPageFrame title={t('settings.page.voice.title')} description={t('settings.page.voice.description')} showSaveStatus>
      {!isDictationSupported() && (
        <p role="status" className="text-ui text-warning">
          {t('chat.dictation.unsupported')}
        </p>
      )}
      <PreferenceCard
        section={dictationSection}
        own={{
          'voice.local-model': <ListeningModelList key="local-model" models={models} />,
          'voice.address': (
            <TextRow
              key="address"
              id="voice.address"
              setting="sttServerUrl"
              type="url"
              placeholder={openAiAddress}
              label={t('settings.voice.page.field.serverUrl')}
              description={t('settings.voice.page.field.serverUrlInfo')}
            />
          ),
          'voice.key': (
            <VoiceApiKeyRow
              key="key"
              settingsItem="voice.key"
              label={t('settings.voice.page.field.apiKey')}
              kind="dictation"
              address={dictationAddress || openAiAddress}
              {...{ stored, onStored }}
            />
          ),
          'voice.model': (
            <TextRow key="model" id="voice.model" setting="sttModel" placeholder="whisper-1" label={t('settings.voice.page.field.model')} />
          ),
          'voice.language': <LanguageRow key="language" />,
        }}
      />
      <PreferenceCard
        section={readingSection}
        own={{
          'voice.reading-address': (
            <TextRow
              key="address"
              id="voice.reading-address"
              setting="openaiCompatibleUrl"
              type="url"
              placeholder="http://localhost:8880/v1"
              label={t('settings.voice.page.field.speakingUrl')}
              description={t('settings.voice.page.field.speakingUrlInfo')}
            />
          ),
          'voice.reading-key': (
            <VoiceApiKeyRow
              key={reader.kind}
              settingsItem="voice.reading-key"
              label={t('settings.voice.page.field.speakingKey')}
              {...{ ...reader, stored, onStored }}
              saveRef={saveKeyRef}
            />
          ),
          'voice.reading-model': (
            <TextRow
              key="model"
              id="voice.reading-model"
              setting="openaiCompatibleTtsModel"
              placeholder="tts-1"
              label={t('settings.voice.page.field.speakingModel')}
            />
          ),
          'voice.voice':
            provider === 'local' ? (
              <SpeakingModelList key="models" models={models} />
            ) : (
              <VoiceChoiceRow key="voice" prepare={() => saveKeyRef.current?.()} />
            ),
        }}
      />
    </SettingsPageFrame>
  )
}

type TextRowProps = {
  id: string
  setting: VoiceTextSetting
  label: string
  description?: string
  placeholder: string
  type?: string
}

function TextRow({ id, setting, label, description, ...field }: TextRowProps) {
  const labelId = useId()
  return (
    <SettingsCardRow label={label} description={description} labelId={labelId} settingsItem={id} settings={[setting]}>
      <VoiceTextField setting={setting} aria-labelledby={labelId} {...field} />
    </SettingsCardRow>
  )
}

/** The languages that the common models know well. */
const languages = [
  'ar',
  'bg',
  'ca',
  'cs',
  'da',
  'de',
  'el',
  'en',
  'es',
  'et',
  'fa',
  'fi',
  'fr',
  'he',
  'hi',
  'hr',
  'hu',
  'id',
  'it',
  'ja',
  'ko',
  'lt',
  'lv',
  'ms',
  'nl',
  'no',
  'pl',
  'pt',
  'ro',
  'ru',
  'sk',
  'sl',
  'sr',
  'sv',
  'ta',
  'th',
  'tr',
  'uk',
  'ur',
  'vi',
  'zh',
]

function LanguageRow() {
  const { t, locale } = useI18n()
  const labelId = useId()
  const [value = '', change] = useSetting('sttLanguage')
  const names = new Intl.DisplayNames([locale], { type: 'language' })
  // The empty code stands for any language. It has to be caught first, because
  // `Intl.DisplayNames.of` throws a RangeError for an empty string.
  const nameOf = (code: string) => (code ? (names.of(code) ?? code) : t('settings.voice.page.field.languageAny'))
  // Sorted by the names on display, not by the codes: in English, 'fr' (French) comes before 'de'
  // (German). `toSorted` makes a copy, so the list of the module keeps its order whatever the
  // locale.
  const sorted = languages.toSorted((one, other) => nameOf(one).localeCompare(nameOf(other), locale))
  // The empty code is put in front after sorting, so that "any" stays on top in every locale.
  return (
    <SettingsCardRow
      label={t('settings.voice.page.field.language')}
      description={t('settings.voice.page.field.languageInfo')}
      labelId={labelId}
      settingsItem="voice.language"
      settings={['sttLanguage']}
    >
      <Select value={value} onValueChange={(next) => typeof next === 'string' && change(next)}>
        <SelectTrigger aria-labelledby={labelId}>
          <SelectValue>{nameOf(value)}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          {['', ...sorted].map((code) => (
            <SelectItem key={code} value={code}>
              {nameOf(code)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingsCardRow>
  )
}
