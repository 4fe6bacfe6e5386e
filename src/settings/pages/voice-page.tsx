/*
 * Builds the settings page for dictation. The card takes its rows and their order from
 * `dictationSection`, and this page supplies the elements for the rows that the section marks as
 * `own`, matched by row id. Address and model share one text row that holds a draft until the
 * field is left, while the language row writes its setting as soon as an item is picked.
 */
import { useId, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { isDictationSupported } from '../../voice/is-dictation-supported'
import { Input } from '../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { fieldWidth } from '../kit/field-width'
import { SettingsPageFrame } from '../kit/page-frame'
import { PreferenceCard, SettingsCardRow } from '../preferences/preference-section'
import { useSetting } from '../preferences/setting-values'
import { dictationSection } from './voice-preferences'
import { VoiceApiKeyRow } from './voice-api-key'

/**
 * The keys of `own` must equal the ids of the `own` rows in `dictationSection`. The row
 * `voice.dictation` has no entry here, since it is declared there as a switch with a setting.
 */
export function VoicePage() {
  const { t } = useI18n()
  return (
    <SettingsPageFrame title={t('settings.page.voice.title')} showSaveStatus>
      {!isDictationSupported() && <p role="status" className="text-ui text-warning">{t('chat.dictation.unsupported')}</p>}
      <PreferenceCard
        section={dictationSection}
        own={{
          'voice.address': (
            <TextRow
              key="address" id="voice.address" setting="sttServerUrl" type="url" placeholder="https://api.openai.com/v1"
              label={t('settings.voice.page.field.serverUrl')} description={t('settings.voice.page.field.serverUrlInfo')}
            />
          ),
          'voice.key': <VoiceApiKeyRow key="key" />,
          'voice.model': (
            <TextRow key="model" id="voice.model" setting="sttModel" placeholder="whisper-1" label={t('settings.voice.page.field.model')} />
          ),
          'voice.language': <LanguageRow key="language" />,
        }}
      />
    </SettingsPageFrame>
  )
}

type TextRowProps = {
  id: string
  /**
   * Limited to settings that hold free text, because the row trims what is typed and stores it as
   * a string.
   */
  setting: 'sttServerUrl' | 'sttModel'
  label: string
  description?: string
  placeholder: string
  type?: string
}

/** It is saved when the field is left: half an address leads nowhere, or to somebody else. */
function TextRow({ id, setting, label, description, ...field }: TextRowProps) {
  const labelId = useId()
  const [value = '', change] = useSetting(setting)
  // The draft. Null means that nobody is typing and the stored value shows. Empty text is a real
  // draft, so a field that was cleared is saved as empty.
  const [typed, setTyped] = useState<string | null>(null)
  // Runs on blur and on Enter. Trimming comes before the comparison: with "whisper-1" stored, a
  // draft of " whisper-1 " changes nothing. The draft then goes back to null, so the blur that
  // follows an Enter finds nothing left to save.
  const save = () => {
    if (typed !== null && typed.trim() !== value) change(typed.trim())
    setTyped(null)
  }
  return (
    <SettingsCardRow label={label} description={description} labelId={labelId} settingsItem={id} settings={[setting]}>
      <Input
        dir="ltr"
        spellCheck={false}
        autoComplete="off"
        aria-labelledby={labelId}
        className={fieldWidth}
        value={typed ?? value}
        onChange={(event) => setTyped(event.target.value)}
        onBlur={save}
        onKeyDown={(event) => event.key === 'Enter' && save()}
        {...field}
      />
    </SettingsCardRow>
  )
}

/** Those that the common models know well. */
const languages = [
  'ar', 'bg', 'ca', 'cs', 'da', 'de', 'el', 'en', 'es', 'et', 'fa', 'fi', 'fr', 'he', 'hi', 'hr', 'hu', 'id', 'it', 'ja', 'ko', 'lt', 'lv', 'ms',
  'nl', 'no', 'pl', 'pt', 'ro', 'ru', 'sk', 'sl', 'sr', 'sv', 'ta', 'th', 'tr', 'uk', 'ur', 'vi', 'zh',
]

function LanguageRow() {
  const { t, locale } = useI18n()
  const labelId = useId()
  const [value = '', change] = useSetting('sttLanguage')
  // Language names appear in the language of the interface, not each in its own.
  const names = new Intl.DisplayNames([locale], { type: 'language' })
  const nameOf = (code: string) => (code ? (names.of(code) ?? code) : t('settings.voice.page.field.languageAny'))
  // Sorted by the name shown, with the rules of the interface language, so the order differs
  // between locales. `toSorted` returns a copy and leaves the shared list as it is. The entry for
  // any language is put in front afterwards, so it stays first whatever it is called.
  const sorted = languages.toSorted((one, other) => nameOf(one).localeCompare(nameOf(other), locale))
  return (
    <SettingsCardRow
      label={t('settings.voice.page.field.language')}
      description={t('settings.voice.page.field.languageInfo')}
      labelId={labelId}
      settingsItem="voice.language"
      settings={['sttLanguage']}
    >
      <Select value={value} onValueChange={(next) => typeof next === 'string' && change(next)}>
        <SelectTrigger aria-labelledby={labelId}><SelectValue>{nameOf(value)}</SelectValue></SelectTrigger>
        <SelectContent>
          {['', ...sorted].map((code) => <SelectItem key={code} value={code}>{nameOf(code)}</SelectItem>)}
        </SelectContent>
      </Select>
    </SettingsCardRow>
  )
}
