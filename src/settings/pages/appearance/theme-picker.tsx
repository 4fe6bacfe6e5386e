/*
 * Shows the themes of one variant as cards to press, with a search field once there are many. The
 * themes, the chosen ids and the setters come from `useThemeSystem`; the picker narrows the themes
 * by variant, then by name, and each card reports its id back through `choose`. Local state is
 * only the search text and, per delete button, whether a deletion is running. Imported themes also
 * get a button that asks first and then deletes through the same theme system.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { foldText } from '../../../lib/fold-text'
import type { ExpandedTheme, ThemeVariant } from '../../../theme/theme-definition'
import { useThemeSystem } from '../../../theme/theme-system'
import { mergeClassNames } from '../../../ui/class-names'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { IconButton } from '../../../ui/icon-button'
import { SearchInput } from '../../../ui/search-input'
import { toast } from '../../../ui/toast'
import { SettingsCardRow } from '../../../kit/settings/settings-card'

/** Up to this many themes are found at a glance. */
const mostUnsearched = 12

/** The themes of one variant as small pictures. Without "as the system", choosing one also shows it. */
export function ThemePicker({ variant }: { variant: ThemeVariant }) {
  const { t } = useI18n()
  const {
    availableThemes,
    customThemeIds,
    lightThemeId,
    darkThemeId,
    themeMode,
    setTheme,
    setLightThemePreference,
    setDarkThemePreference,
  } = useThemeSystem()
  const isLight = variant === 'light'
  // Light and dark have a chosen theme each, so this picker marks its own choice even while a
  // theme of the other variant is on the page.
  const chosenId = isLight ? lightThemeId : darkThemeId
  const label = t(isLight ? 'settings.appearance.lightTheme.label' : 'settings.appearance.darkTheme.label')
  // The length of this list, before the search, decides about the search field: 12 themes go
  // without, 13 get one. Measured on `found`, the field would vanish as soon as typing narrowed
  // the list.
  const themes = availableThemes.filter(({ metadata }) => metadata.variant === variant)
  const [query, setQuery] = useState('')
  // Name and query go through the same folding, otherwise they couldn't be compared. Spaces around
  // the query don't count, and those within it do.
  const found = themes.filter(({ metadata }) => foldText(metadata.name).includes(foldText(query.trim())))
  const choose = (id: string) => {
    // With the mode 'system', only the preference for this picker's variant is stored: choosing a
    // dark theme leaves the light one as it is. In every other mode the id goes to `setTheme`,
    // whatever its variant.
    if (themeMode !== 'system') return setTheme(id)
    if (isLight) setLightThemePreference(id)
    else setDarkThemePreference(id)
  }
  return (
    <SettingsCardRow
      label={label}
      settingsItem={isLight ? 'appearance.light-theme' : 'appearance.dark-theme'}
      footer={
        <div role="group" aria-label={label} className="grid grid-cols-[repeat(auto-fill,minmax(8rem,1fr))] gap-2 pb-1">
          {found.map((theme) => (
            <ThemeCard
              key={theme.metadata.id}
              theme={theme}
              isChosen={theme.metadata.id === chosenId}
              isOwn={customThemeIds.includes(theme.metadata.id)}
              onChoose={choose}
            />
          ))}
          {found.length === 0 && (
            <p role="status" className="col-span-full text-meta text-muted-foreground">
              {t('settings.appearance.noThemeFound')}
            </p>
          )}
        </div>
      }
    >
      {themes.length > mostUnsearched && (
        <SearchInput label={t('settings.appearance.searchThemes')} value={query} className="w-56" onValueChange={setQuery} />
      )}
    </SettingsCardRow>
  )
}

/**
 * `onChoose` takes the id, so one function serves all cards. `isOwn` adds the delete button and
 * must hold only for themes that can be deleted.
 */
type ThemeCardProps = { theme: ExpandedTheme; isChosen: boolean; isOwn: boolean; onChoose: (id: string) => void }

function ThemeCard({
  theme: {
    metadata: { id, name },
    colors,
  },
  isChosen,
  isOwn,
  onChoose,
}: ThemeCardProps) {
  const { surface, primary, interactive } = colors
  // The delete button lies beside the card's button, not inside it, as HTML allows no button
  // within a button. The relative wrapper lets it sit over the lower corner, and `pe-8` keeps a
  // long name from running beneath it.
  return (
    <div className="relative flex flex-col">
      <button
        type="button"
        aria-pressed={isChosen}
        className="overflow-hidden rounded-md border border-border text-start outline-offset-2 hover:border-border-strong aria-pressed:border-primary aria-pressed:ring aria-pressed:ring-primary"
        onClick={() => onChoose(id)}
      >
        <span aria-hidden className="flex h-13 flex-col gap-1.5 p-2.5" style={{ background: surface.background }}>
          <span className="h-1.5 w-2/5 rounded-full" style={{ background: primary.base }} />
          <span className="h-1.5 w-4/5 rounded-full" style={{ background: interactive.border }} />
          <span className="h-1.5 w-3/5 rounded-full" style={{ background: interactive.border }} />
        </span>
        <span className={mergeClassNames('block truncate border-t border-border px-2.5 py-1.5 text-meta', isOwn && 'pe-8')}>
          <bdi>{name}</bdi>
        </span>
      </button>
      {isOwn && <DeleteTheme id={id} name={name} />}
    </div>
  )
}

function DeleteTheme({ id, name }: { id: string; name: string }) {
  const { t } = useI18n()
  const { deleteImportedTheme } = useThemeSystem()
  const [isBusy, setBusy] = useState(false)

  // Asks, deletes, and reports a failure as a toast. Nobody awaits the result, so errors have to
  // be dealt with in here.
  async function remove(): Promise<void> {
    const question = {
      title: t('settings.themeImport.deleteQuestion', { name }),
      message: t('settings.themeImport.deleteMessage'),
      action: t('settings.themeImport.deleteAction'),
      destructive: true,
    }
    // A refusal ends here with nothing changed. The button is disabled only after the consent, for
    // the time of the deletion itself.
    if (!(await confirmQuestion.ask(question))) return
    setBusy(true)
    // The rejection is caught on this line, so the next one runs after a failure too and the
    // button can be pressed again.
    await deleteImportedTheme(id).catch(() => toast.error(t('settings.themeImport.deleteError')))
    setBusy(false)
  }

  return (
    <IconButton
      icon="delete-bin"
      label={t('settings.themeImport.delete', { name })}
      disabled={isBusy}
      className="mv-touch-target absolute end-0.5 bottom-0.5 size-6"
      onClick={() => void remove()}
    />
  )
}
