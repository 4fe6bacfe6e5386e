/*
 * Lets the user pick the voice that reads aloud and hear a sample of it. The provider setting
 * decides everything else: which setting stores the voice, where the list comes from, and whether
 * there is a list at all or just a text field. `VoiceSelect` loads the list through `listVoices`,
 * sorts it by the user's languages and labels each voice with its language. For the browser it
 * lists again whenever the browser reports new voices.
 */
import { useEffect, useId, useState } from 'react'
import type { SettingValue } from '../../../contract/settings'
import { sayStatus } from '../../../contract/voice'
import { useI18n } from '../../../i18n/i18n-provider'
import { callServer } from '../../../runtime/call-server'
import { Button } from '../../../ui/button'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { waitForBrowserVoices } from '../../../voice/reading/browser-voice'
import { useReadingStore } from '../../../voice/reading/reading-store'
import { toggleReading } from '../../../voice/reading/toggle-reading'
import { languageOf, type Voice } from '../../../voice/reading/voice-choice'
import { RetryNote } from '../../../kit/settings/retry-note'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { useSetting } from '../../../kit/preferences/setting-values'
import { VoiceTextField } from './voice-text-field'

type Provider = SettingValue<'voiceProvider'>

const openAiVoices = ['alloy', 'ash', 'coral', 'echo', 'fable', 'nova', 'onyx', 'sage', 'shimmer']

/**
 * The last branch is the browser's. A provider of `openai-compatible` does not get here, because
 * `VoiceChoiceRow` shows a text field for it.
 */
async function listVoices(provider: Provider): Promise<Voice[]> {
  if (provider === 'openai') return openAiVoices.map((name) => ({ name, locale: '' }))
  if (provider === 'say') return (await callServer('/api/tts/say/status', sayStatus)).voices
  const voices = await waitForBrowserVoices()
  // Needed to tell a variant from a voice with a plus in its own name: "English+Andrea" is dropped
  // if "English" is listed too, and kept if it is not.
  const names = new Set(voices.map(({ name }) => name))
  // Firefox on Linux also lists each voice in a hundred disguises, such as "English+Andrea".
  const plain = voices.filter(({ name }) => !name.includes('+') || !names.has(name.split('+')[0]!))
  // Some browsers report "en_US", which `Intl.Locale` rejects; with a hyphen it can be read.
  return plain.map(({ name, lang }) => ({ name, locale: lang.replace('_', '-') }))
}

/** Whose voice reads, and how it sounds. `prepare` comes before it is tried. */
export function VoiceChoiceRow({ prepare }: { prepare(): Promise<boolean> | undefined }) {
  const { t } = useI18n()
  const labelId = useId()
  const [provider = 'browser'] = useSetting('voiceProvider')
  const isTrying = useReadingStore(({ reading }) => reading?.key === labelId)
  // `prepare` runs just when a sample is to start, not when the same button stops one. Its promise
  // is handed on without waiting for it here.
  const tryVoice = () => toggleReading(labelId, { text: t('settings.voice.page.field.sample'), isReady: isTrying ? undefined : prepare() })
  const isNamed = provider === 'openai-compatible'
  // The `key` on `VoiceSelect` makes a new one for each provider. Otherwise the voices or the
  // failure of the former provider would still show after a switch.
  return (
    <SettingsCardRow
      label={t('settings.voice.page.field.voice')}
      labelId={labelId}
      settingsItem="voice.voice"
      settings={[voiceSettingOf(provider)]}
    >
      <div className="flex min-w-0 items-center gap-1.5">
        {isNamed ? (
          <VoiceTextField setting="openaiCompatibleVoice" placeholder="alloy" aria-labelledby={labelId} />
        ) : (
          <VoiceSelect key={provider} provider={provider} labelId={labelId} />
        )}
        <Button variant="outline" size="sm" className="shrink-0 pointer-coarse:h-touch" onClick={tryVoice}>
          {t(isTrying ? 'chat.messageBody.tts.stop' : 'settings.voice.page.field.try')}
        </Button>
      </div>
    </SettingsCardRow>
  )
}

/**
 * Each provider has its own setting, so switching back and forth does not lose a choice.
 */
function voiceSettingOf(provider: Provider) {
  if (provider === 'openai') return 'openaiVoice'
  if (provider === 'openai-compatible') return 'openaiCompatibleVoice'
  return provider === 'say' ? 'sayVoice' : 'browserVoice'
}

function VoiceSelect({ provider, labelId }: { provider: Provider; labelId: string }) {
  const { t, locale } = useI18n()
  const [value = '', change] = useSetting(voiceSettingOf(provider))
  // Null until a list has arrived; an empty array means that there are no voices. The menu is
  // disabled in both cases, but just the second one says so.
  const [voices, setVoices] = useState<Voice[] | null>(null)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    // After a failure nothing is asked until the retry button sets `hasFailed` back to false,
    // which runs this effect again.
    if (hasFailed) return undefined
    let isCurrent = true
    // Can run several times, as the browser's event calls it too. Each result replaces the list
    // before it.
    const list = () =>
      void listVoices(provider).then(
        (found) => isCurrent && setVoices(sortVoices(found)),
        () => isCurrent && setFailed(true),
      )
    list()
    // Thousands of them can take the browser longer than anybody waits.
    const source = provider === 'browser' && 'speechSynthesis' in window ? speechSynthesis : null
    source?.addEventListener('voiceschanged', list)
    // Both steps are needed: removing the listener prevents further listings, and the flag drops
    // one that is still pending.
    return () => {
      isCurrent = false
      source?.removeEventListener('voiceschanged', list)
    }
  }, [provider, hasFailed])

  if (hasFailed) return <RetryNote problem={t('settings.voice.page.field.voicesFailed')} onRetry={() => setFailed(false)} />

  const languages = new Intl.DisplayNames([locale], { type: 'language' })
  // A voice tagged "fr" and named "Nova" reads "French, Nova" in an English interface. Without a
  // readable tag just the name is left.
  const nameOf = (voice: Voice) => [readLanguage(voice.locale, languages), voice.name].filter(Boolean).join(', ')
  // A stored voice may be missing from this machine's list. The menu then shows the fallback text,
  // and the setting is left untouched.
  const chosen = voices?.find(({ name }) => name === value)
  const fallback = t(voices?.length === 0 ? 'settings.voice.page.field.noVoices' : 'settings.voice.page.field.voiceAny')
  return (
    <Select value={chosen ? value : ''} disabled={!voices?.length} onValueChange={(next) => typeof next === 'string' && change(next)}>
      <SelectTrigger aria-labelledby={labelId} className="min-w-0">
        <SelectValue>{voices && (chosen ? nameOf(chosen) : fallback)}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        {provider !== 'openai' && <SelectItem value="">{t('settings.voice.page.field.voiceAny')}</SelectItem>}
        {voices?.map((voice) => (
          <SelectItem key={voice.name} value={voice.name}>
            {nameOf(voice)}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

/** Voices come with tags that no standard knows. Their names say enough then. */
function readLanguage(tag: string, languages: Intl.DisplayNames): string | undefined {
  // `baseName` leaves out extensions, which `of` would reject: "de-DE-u-co-phonebk" becomes
  // "de-DE". A malformed tag makes the constructor throw, and the caller then leaves the language
  // out.
  try {
    return languages.of(new Intl.Locale(tag).baseName)
  } catch {
    return undefined
  }
}

/** Voices for the user's languages come first. Some browsers have hundreds. */
function sortVoices(voices: Voice[]): Voice[] {
  const own = navigator.languages.map(languageOf)
  // Turns the -1 of an unknown language into the highest rank. With two languages of the user,
  // positions 0 and 1 give 3 % 3 = 0 and 4 % 3 = 1, while -1 gives 2 % 3 = 2 and goes last.
  const rank = ({ locale }: Voice) => (own.indexOf(languageOf(locale)) + own.length + 1) % (own.length + 1)
  // The sort is stable, so voices of equal rank keep the order in which they were listed.
  return voices.toSorted((one, other) => rank(one) - rank(other))
}
