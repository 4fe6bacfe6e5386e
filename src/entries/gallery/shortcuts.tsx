/*
 * Lets shortcuts be tried, listed and checked for conflicts. Key presses go from the attached
 * listeners to a ShortcutDispatcher, which gets the action registry and a function that finds the
 * binding for an action id. The trial section supplies handlers for five actions and writes down
 * which of them ran. The lists read the action table and format its bindings, one with the
 * person's overrides and one with the defaults, and the last section checks a typed binding
 * without storing it.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { shortcutActionRegistry } from '../../shell/shortcuts/action-registry'
import { getActionNameKey } from '../../shell/shortcuts/action-names'
import { getShortcutBinding, listUsableShortcutActions, type ShortcutAction, shortcutActionTable } from '../../shell/shortcuts/actions'
import { findShortcutConflicts, isBrowserReservedBinding } from '../../shell/shortcuts/conflicts'
import { ShortcutDispatcher } from '../../shell/shortcuts/dispatcher'
import { KeyCap } from '../../shell/shortcuts/key-cap'
import { attachShortcutKeys } from '../../shell/shortcuts/key-listeners'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from '../../ui/dialogs/dialog'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Input } from '../../ui/input'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Keyboard shortcuts',
  sections: [
    { title: 'Try them', render: TryShortcuts },
    { title: 'All actions', render: AllActions },
    { title: 'A new binding', render: NewBinding },
  ],
}

/**
 * Listens for shortcuts as long as the calling component is mounted. What attachShortcutKeys
 * returns is handed to React as the effect's cleanup, so it must stay returned, or the listeners
 * would outlive the component.
 */
function useShortcutKeys() {
  useEffect(() => {
    // Reads the store at the time of each lookup instead of subscribing to it. A changed override
    // therefore counts for the next lookup, and the effect can run once without rebuilding the
    // dispatcher.
    const getBinding = (id: string) => getShortcutBinding(id, useUIStore.getState().shortcutOverrides)
    return attachShortcutKeys(new ShortcutDispatcher({ registry: shortcutActionRegistry, getBinding }))
  }, [])
}

function TryShortcuts() {
  // Keeps every run in order, duplicates included: using the sidebar shortcut twice gives
  // “sidebar, sidebar”.
  const [done, setDone] = useState<string[]>([])
  // Uses the updater form, so a handler registered in an earlier render still adds to the newest
  // list and doesn't overwrite it with an old one.
  const tell = (name: string) => setDone((names) => [...names, name])
  useShortcutKeys()
  // The keys are action ids and must be spelled as in the action table. The handlers only note a
  // name, so no sidebar or dialog opens from here.
  useShortcutActions({
    toggle_sidebar: () => tell('sidebar'),
    open_timeline_dialog: () => tell('timeline'),
    open_go_to_line: () => tell('line'),
    add_selection_to_chat: () => tell('selection'),
    open_model_selector: () => tell('model'),
  })
  // An empty list joins to an empty text, which is falsy, so “nothing” is shown. The menu asks for
  // global shortcuts to be disabled and the dialog doesn't, which lets the two be compared. The
  // dialog lists the actions that are usable while it is open.
  return (
    <div className="flex flex-col items-start gap-3">
      <p>
        Done: <output>{done.join(', ') || 'nothing'}</output>
      </p>
      <div className="flex flex-wrap items-center gap-2">
        <Input aria-label="Message" placeholder="Message" className="w-48" />
        <DropdownMenu disableGlobalShortcuts>
          <DropdownMenuTrigger asChild>
            <Button variant="outline">Menu</Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start">
            <DropdownMenuItem>No shortcut runs now</DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
        <Dialog>
          <DialogTrigger asChild>
            <Button variant="outline">Dialog</Button>
          </DialogTrigger>
          <DialogContent className="max-w-sm">
            <DialogTitle>These work here</DialogTitle>
            <UsableActions />
          </DialogContent>
        </Dialog>
      </div>
    </div>
  )
}

/**
 * Falls back to the action's id when it has no name key, so an action without a translated name
 * still gets a label.
 */
function nameOf(action: ShortcutAction, t: Translate): string {
  const nameKey = getActionNameKey(action)
  return nameKey ? t(nameKey) : action.id
}

function UsableActions() {
  const { t } = useI18n()
  // Subscribes to the overrides, so the key caps follow a changed binding. The list of usable
  // actions is simply asked for again at each render.
  const overrides = useUIStore((state) => state.shortcutOverrides)
  return (
    <ul className="flex flex-col gap-1.5">
      {listUsableShortcutActions().map((action) => (
        <li key={action.id} className="flex items-center justify-between">
          {nameOf(action, t)}
          <KeyCap>{formatShortcutBinding(getShortcutBinding(action.id, overrides))}</KeyCap>
        </li>
      ))}
    </ul>
  )
}

function AllActions() {
  const { t } = useI18n()
  // Shows default bindings, so overrides have no effect here. The category key is put together at
  // run time, so each category in the table needs a text under that prefix, and a search for the
  // full key won't find this use. The second argument to the formatter is the wording for an
  // action without a binding.
  return (
    <div className="columns-xs gap-8">
      {shortcutActionTable.map(({ category, actions }) => (
        <section key={category} className="mb-5 break-inside-avoid">
          <h3 className="mb-1 font-medium">{t(`settings.morvalen.keyboardShortcuts.category.${category}`)}</h3>
          {actions.map((action) => (
            <div key={action.id} className="flex min-h-7 items-center justify-between gap-3 text-muted-foreground">
              {nameOf(action, t)}
              <KeyCap>{formatShortcutBinding(action.defaultBinding, t('settings.morvalen.keyboardShortcuts.unassigned'))}</KeyCap>
            </div>
          ))}
        </section>
      ))}
    </div>
  )
}

function NewBinding() {
  const [binding, setBinding] = useState('mod+j')
  // Runs on every keystroke with the raw text, so half-typed input such as “mod+” gets here too.
  // The empty object stands for no overrides: the check is made as if the person had changed
  // nothing. The binding is tested on behalf of toggle_sidebar.
  const conflicts = findShortcutConflicts('toggle_sidebar', binding, {})
  return (
    <div className="flex max-w-sm flex-col gap-2">
      <Input aria-label="Binding for the sidebar" dir="ltr" value={binding} onChange={(event) => setBinding(event.target.value)} />
      <ul aria-label="Conflicts" className="text-meta text-muted-foreground">
        {conflicts.map(({ action, kind }) => (
          <li key={action.id}>
            {kind}: {action.id}
          </li>
        ))}
        {isBrowserReservedBinding(binding) && <li>Kept by browsers</li>}
      </ul>
    </div>
  )
}
