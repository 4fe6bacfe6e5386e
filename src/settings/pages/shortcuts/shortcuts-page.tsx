/*
 * Draws the page on which shortcuts are searched, changed and reset. The overrides in the UI store
 * are the one source: rows, matches and the number of changes are worked out from them on each
 * render, and edits go back there through saveShortcuts. Editing a row sets a request, which opens
 * the recorder. Resetting a row writes the default keys directly or, if they clash with another
 * action, opens the same recorder with them.
 */
import { useDeferredValue, useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { byCount } from '../../../i18n/plural-forms'
import { foldText } from '../../../lib/fold-text'
import { getShortcutBinding, type ShortcutAction, type ShortcutOverrides, shortcutActionTable } from '../../../shell/shortcuts/actions'
import { isUnassignedShortcut } from '../../../shell/shortcuts/binding'
import { formatShortcutBinding } from '../../../shell/shortcuts/labels'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { IconButton } from '../../../ui/icon-button'
import { SearchInput } from '../../../ui/search-input'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { assignShortcut, isChanged, saveShortcuts } from './change-shortcuts'
import { judgeBinding } from './judge-binding'
import { allShortcutsItem, shortcutItem, useShortcutQuery } from './shortcut-items'
import { listCustomizableShortcutActions } from './customizable-actions'
import { digitsOf, nameOf, ShortcutKeys, spellKeys } from './shortcut-keys'
import { type RecorderRequest, ShortcutRecorder } from './shortcut-recorder'

export function ShortcutsPage() {
  const { t } = useI18n()
  const overrides = useUIStore((state) => state.shortcutOverrides)
  const query = useShortcutQuery()
  // The second argument replaces the state, which is a plain string and can't be merged.
  const setQuery = (text: string) => useShortcutQuery.setState(text, true)
  // The store outlives the page, so the search is emptied on leaving. Otherwise the next visit
  // would begin with a narrowed list.
  useEffect(() => () => useShortcutQuery.setState('', true), [])
  const [request, setRequest] = useState<RecorderRequest | null>(null)
  // The field itself shows query at once, while the list may lag behind during fast typing. A
  // search for 'new  tab' gives the two words 'new' and 'tab'. An empty one gives no words, and
  // every() is true for an empty list, so all actions are found.
  const words = foldText(useDeferredValue(query)).split(/\s+/).filter(Boolean)
  const actions = listCustomizableShortcutActions()
  const found = actions.filter((action) => {
    // The spelled-out keys and their short form are both searched, so either way of writing them
    // leads to the action.
    const keys = `${spellKeys(action, overrides, t)} ${formatShortcutBinding(getShortcutBinding(action.id, overrides))}`
    const text = foldText(`${nameOf(action, t)} ${keys}`)
    // All words have to occur, but in any order, as parts of longer words, and spread over name
    // and keys.
    return words.every((word) => text.includes(word))
  })
  // Counted over all actions listed here and not just those found, so that searching doesn't make
  // the button for resetting everything come and go.
  const changed = actions.filter(({ id }) => isChanged(id, overrides)).length

  // Builds on the overrides at the time of saving and not on those of this render, so a change
  // made in between isn't lost.
  const assign = (id: string, binding: string) => saveShortcuts((current) => assignShortcut(current, id, binding))
  const reset = (action: ShortcutAction) => {
    const { id, defaultBinding } = action
    // Another action may have these keys by now: then it is a choice like any other.
    const { isRefused, takesOver } = judgeBinding(action, defaultBinding, overrides, t)
    // The recorder begins with the default keys already settled. The user sees at once which
    // action stands in the way, and a single confirmation takes the keys over unless they are
    // refused. In the other case assignShortcut drops the override, as default keys aren't stored.
    if (isRefused || takesOver) setRequest({ action, proposed: defaultBinding })
    else assign(id, defaultBinding)
  }
  const resetAll = async () => {
    const isConfirmed = await confirmQuestion.ask({
      title: t('settings.morvalen.keyboardShortcuts.resetAll.question'),
      message: t(`settings.morvalen.keyboardShortcuts.resetAll.${byCount(changed, 'one', 'many')}`, { count: changed }),
      action: t('settings.morvalen.keyboardShortcuts.actions.resetAll'),
      destructive: true,
    })
    // Without overrides each action falls back to its default keys, so there are no conflicts to
    // judge one by one.
    if (isConfirmed) saveShortcuts(() => ({}))
  }

  return (
    <SettingsPageFrame
      title={t('settings.page.shortcuts.title')}
      description={t('settings.page.shortcuts.description')}
      showSaveStatus
      headerEnd={
        changed > 0 && (
          <Button variant="outline" size="sm" onClick={() => void resetAll()}>
            {t('settings.morvalen.keyboardShortcuts.actions.resetAll')}
          </Button>
        )
      }
    >
      <div data-settings-item={allShortcutsItem} className="mb-6">
        <SearchInput value={query} onValueChange={setQuery} label={t('settings.morvalen.keyboardShortcuts.search')} />
      </div>
      <div>
        {shortcutActionTable.map(({ category }) => {
          // The table gives the order of the cards. A category without a match is left out
          // together with its title.
          const ofCategory = found.filter((action) => action.category === category)
          return (
            ofCategory.length > 0 && (
              <SettingsCard key={category} title={t(`settings.morvalen.keyboardShortcuts.category.${category}`)}>
                {ofCategory.map((action) => (
                  <ShortcutRow
                    key={action.id}
                    action={action}
                    overrides={overrides}
                    onEdit={() => setRequest({ action })}
                    onReset={() => reset(action)}
                  />
                ))}
              </SettingsCard>
            )
          )
        })}
      </div>
      {found.length === 0 && (
        <p role="status" className="text-ui text-muted-foreground">
          {t('settings.morvalen.keyboardShortcuts.noMatch', { query })}
        </p>
      )}
      <ShortcutRecorder request={request} onSave={assign} onClose={() => setRequest(null)} />
    </SettingsPageFrame>
  )
}

type ShortcutRowProps = { action: ShortcutAction; overrides: ShortcutOverrides; onEdit: () => void; onReset: () => void }

function ShortcutRow({ action, overrides, onEdit, onReset }: ShortcutRowProps) {
  const { t } = useI18n()
  const { id, defaultBinding } = action
  const name = nameOf(action, t)
  // Names the default keys for the reset button, so the user knows what would come back, while the
  // other button shows the present ones.
  const original = isUnassignedShortcut(defaultBinding)
    ? t('settings.morvalen.keyboardShortcuts.unassigned')
    : formatShortcutBinding(defaultBinding) + digitsOf(action)
  // The reversed row puts the button with the keys first for the keyboard and screen readers, but
  // last to the eye. The keys thus stay in place at the end of the row whether or not there is a
  // reset button beside them.
  return (
    <SettingsCardRow label={name} settingsItem={shortcutItem(id)}>
      <span className="flex flex-row-reverse items-center gap-1">
        <Button
          variant="ghost"
          size="sm"
          className="-me-1.5 px-1.5"
          aria-label={`${t('common.labelled', { label: name, value: spellKeys(action, overrides, t) })}. ${t('settings.morvalen.keyboardShortcuts.actions.edit')}`}
          onClick={onEdit}
        >
          <ShortcutKeys action={action} binding={getShortcutBinding(id, overrides)} />
        </Button>
        {isChanged(id, overrides) && (
          <IconButton
            icon="arrow-go-back"
            label={t('settings.morvalen.keyboardShortcuts.actions.reset', { keys: original })}
            onClick={onReset}
          />
        )}
      </span>
    </SettingsCardRow>
  )
}
