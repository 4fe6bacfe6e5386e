import { type KeyboardEvent, useId } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { capitalize } from '../../../lib/capitalize'
import { foldText } from '../../../lib/fold-text'
import type { Locale } from '../../../lib/locales'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'

/** Chinese is told apart by its writing, not by country. */
function nameIn(language: Locale, locale: Locale): string {
  const tag = locale === 'zh-CN' ? 'zh-Hans' : locale === 'zh-TW' ? 'zh-Hant' : locale
  return capitalize(new Intl.DisplayNames(language, { type: 'language' }).of(tag) ?? locale, language)
}

/** In milliseconds. Letters that follow each other sooner are one name. */
const longestPause = 750

let lastLetterAt = -Infinity
let typedName = ''

/** The list itself knows one name for each language. Answers what was typed of one until now, or null where the key has another use. */
function takeTypedName(event: KeyboardEvent): string | null {
  // What chooses or closes ends the name.
  if (event.key === 'Enter' || event.key === 'Escape') lastLetterAt = -Infinity
  const isInName = event.timeStamp - lastLetterAt < longestPause
  const isShortcut = event.ctrlKey || event.metaKey || event.altKey
  if ([...event.key].length !== 1 || isShortcut || (event.key === ' ' && !isInName)) return null
  lastLetterAt = event.timeStamp
  typedName = (isInName ? typedName : '') + event.key
  event.preventDefault()
  event.stopPropagation()
  return typedName
}

/** Whoever can't read the language that the page is in finds theirs by its own name, or the English one. */
export function LanguageRow() {
  const { t, locale, locales, setLocale, label } = useI18n()
  const labelId = useId()

  /** A letter that is repeated leads on to the next one. */
  function findTyped(event: KeyboardEvent, current: string): Locale | undefined {
    const typed = takeTypedName(event)
    if (typed === null) return undefined
    const isRepeated = new Set(typed).size === 1
    const wanted = ` ${foldText(isRepeated ? typed[0]! : typed)}`
    const start = locales.findIndex((one) => one === current) + (isRepeated ? 1 : 0)
    const names = (one: Locale) => foldText(` ${label(one)} ${nameIn(one, one)} ${nameIn('en', one)}`)
    return [...locales.slice(start), ...locales.slice(0, start)].find((one) => names(one).includes(wanted))
  }

  return (
    <SettingsCardRow label={t('settings.appearance.language.label')} labelId={labelId} settingsItem="appearance.language">
      <Select value={locale} onValueChange={(next) => setLocale(next as Locale)}>
        <SelectTrigger
          aria-labelledby={labelId}
          onKeyDownCapture={(event) => {
            const found = findTyped(event, locale)
            if (found) setLocale(found)
          }}
        >
          <SelectValue>{label(locale)}</SelectValue>
        </SelectTrigger>
        <SelectContent
          onKeyDownCapture={(event) => {
            const options = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-locale]')]
            const current = options.find((option) => option === document.activeElement)?.dataset.locale
            const found = findTyped(event, current ?? locale)
            options.find(({ dataset }) => dataset.locale === found)?.focus()
          }}
        >
          {locales.map((one) => (
            <SelectItem key={one} value={one} data-locale={one}>
              {label(one)}
              {one !== locale && (
                <span lang={one} className="text-muted-foreground">
                  {nameIn(one, one)}
                </span>
              )}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingsCardRow>
  )
}
