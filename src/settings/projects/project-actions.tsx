/*
 * Lists a project's actions as editable rows, followed by a form that adds another.
 * `ProjectActions` takes the setup from `useProjectSetup` and hands `change` down; rows and form
 * describe an edit with the helpers of `action-entries` and pass it to that one function. The
 * answer of `change` decides about typed text: after false it stays in its field, after true it
 * goes. Without a setup there is neither list nor form, only a retry row if loading failed.
 */
import { useState, type FormEvent } from 'react'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { addressValues, readNamedAddress } from '../../terminal/actions/named-address'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { growWithText } from '../../ui/grow-with-text'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { DropdownMenuCheckboxItem, DropdownMenuItem, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { toast } from '../../ui/toast'
import { RetryRow } from '../../kit/settings/retry-row'
import { SettingsCard } from '../../kit/settings/settings-card'
import { addAction, editAction, hideAction, listActions, moveAction, removeAction, type ActionEntry } from './action-entries'
import { ActionForward } from './action-forward'
import { ActionIconButton } from './action-icon-button'
import { ActionPlatforms, describePlatforms } from './action-platforms'
import { CommandField } from './command-field'
import { projectCards } from './project-tabs'
import { SetupEntryRow } from './setup-entry-row'
import { SharedTrustRow } from './shared-trust-row'
import { useProjectSetup, type ProjectSetupState } from './use-project-setup'

/** Commands that the user starts by name. */
export function ProjectActions({ project }: { project: ProjectRecord }) {
  const { t } = useI18n()
  // `hasFailed` counts only while there is no setup; with one at hand the list stays. The scope is
  // part of each row's key, so a shared and a personal action with the same id remain two rows,
  // each with its own drafts.
  const { setup, hasFailed, reload, change } = useProjectSetup(project)
  return (
    <SettingsCard
      title={t('settings.projects.actions.title')}
      description={t('settings.projects.actions.description')}
      settingsItem={projectCards.actions.id}
    >
      {!setup && hasFailed && <RetryRow problem={t('settings.projects.setup.loadFailed')} onRetry={reload} />}
      {setup && (
        <>
          <SharedTrustRow project={project} setup={setup} onChanged={reload} />
          {listActions(setup).map((entry) => (
            <ActionRow
              key={`${entry.scope} ${entry.action.id}`}
              entry={entry}
              canShare={setup.shared.status !== 'invalid'}
              change={change}
            />
          ))}
          <NewAction change={change} />
        </>
      )}
    </SettingsCard>
  )
}

type ActionRowProps = Pick<ProjectSetupState, 'change'> & { entry: ActionEntry; canShare: boolean }

/**
 * The menu stores only what differs from the default. `runIn` is 'parent' or undefined, and
 * `autoOpenUrl` is false or undefined, so an action without `autoOpenUrl` shows that box ticked.
 */
function ActionRow({ entry, canShare, change }: ActionRowProps) {
  const { t } = useI18n()
  const { scope, action, isHidden } = entry
  // A missing address becomes an empty string, so that it can be the field's value and be compared
  // with typed text.
  const { name, command, openUrl = '' } = action
  // Needed for the icon button and for the menu items that edit the action. With an invalid shared
  // setup, personal actions still have it. Hiding and showing a shared action doesn't depend on
  // it.
  const canChange = canShare || scope === 'personal'
  // Set from the menu to bring up the address field for an action that has no address yet. With an
  // address the field is there anyway.
  const [isAddressAsked, setAddressAsked] = useState(false)
  // Null when there is no limit to tell. The row has one note, and being hidden goes before the
  // systems.
  const systems = describePlatforms(action)
  // Answers whether the field may drop its draft. As the field has `canBeEmpty`, this also runs
  // when it is left unchanged or with Escape.
  const changeAddress = async (text: string) => {
    // Empty text skips the parser and stays an empty string, which stands for no address. Only
    // null from the parser means that the text was refused.
    const address = text && readNamedAddress(text)
    if (address === null) {
      toast.error(t('settings.projects.actions.addressInvalid'))
      // Keeps the refused text in the field, to be mended there.
      return false
    }
    // The comparison comes first, so an unchanged address isn't saved again. Leaving a newly asked
    // field empty compares '' with '' and counts as done. Emptying a stored address differs from
    // it and is sent as undefined.
    const isSaved = address === openUrl || (await change(editAction(entry, { openUrl: address || undefined })))
    // After a failed save the field must stay, since it holds the typed address. After a
    // successful one `openUrl` keeps it in view, unless the address is empty.
    if (isSaved) setAddressAsked(false)
    return isSaved
  }
  return (
    <SetupEntryRow
      scope={scope}
      summary={`${name}\n${command}`}
      note={isHidden ? t('settings.projects.actions.hidden') : systems !== null && t('settings.projects.actions.onlyOn', { systems })}
      menuLabel={t('settings.projects.actions.menuAria', { name })}
      menuItems={
        <>
          {canChange && (
            <>
              <ActionPlatforms entry={entry} change={change} />
              <DropdownMenuCheckboxItem
                checked={action.runIn === 'parent'}
                onCheckedChange={(isOn) => void change(editAction(entry, { runIn: isOn ? 'parent' : undefined }))}
              >
                {t('settings.projects.actions.runInProject')}
              </DropdownMenuCheckboxItem>
              {!openUrl && (
                <DropdownMenuCheckboxItem
                  checked={action.autoOpenUrl !== false}
                  onCheckedChange={(isOn) => void change(editAction(entry, { autoOpenUrl: isOn ? undefined : false }))}
                >
                  {t('settings.projects.actions.offerAddress')}
                </DropdownMenuCheckboxItem>
              )}
              <ActionForward entry={entry} change={change} />
              <DropdownMenuSeparator />
              {!openUrl && (
                <DropdownMenuItem onSelect={() => setAddressAsked(true)}>
                  <Icon name="global" />
                  {t('settings.projects.actions.nameAddress')}
                </DropdownMenuItem>
              )}
            </>
          )}
          {scope === 'shared' && (
            <DropdownMenuItem onSelect={() => void change(hideAction(entry, !isHidden))}>
              <Icon name={isHidden ? 'eye' : 'eye-off'} />
              {t(isHidden ? 'settings.projects.actions.show' : 'settings.projects.actions.hide')}
            </DropdownMenuItem>
          )}
        </>
      }
      canShare={canShare}
      onMove={() => change(moveAction(entry))}
      onRemove={() => change(removeAction(entry))}
      ownQuestion={t('settings.projects.actions.removeQuestion')}
    >
      <ActionIconButton action={action} disabled={!canChange} onChoose={(icon) => void change(editAction(entry, { icon }))} />
      <span className="flex min-w-0 flex-[1_1_14rem] flex-col">
        <CommandField
          value={name}
          aria-label={t('settings.projects.actions.nameAria', { name })}
          className="flex-none font-sans text-ui font-medium"
          onCommit={(text) => change(editAction(entry, { name: text }))}
        />
        <CommandField
          value={command}
          aria-label={t('settings.projects.actions.commandAria', { name })}
          className="flex-none"
          onCommit={(text) => change(editAction(entry, { command: text }))}
        />
        {(openUrl || isAddressAsked) && (
          <>
            <CommandField
              value={openUrl}
              canBeEmpty
              autoFocus={isAddressAsked}
              placeholder="http://localhost:3000"
              aria-label={t('settings.projects.actions.addressAria', { name })}
              className="flex-none text-muted-foreground"
              onCommit={changeAddress}
            />
            <span className="px-2.25 text-meta text-muted-foreground">
              {t('settings.projects.actions.addressValues', { values: formatList(addressValues.map((value) => `{${value}}`)) })}
            </span>
          </>
        )}
      </span>
    </SetupEntryRow>
  )
}

/**
 * Both texts are held here until the action is added. A failed add leaves them as they are for
 * another try.
 */
function NewAction({ change }: Pick<ProjectSetupState, 'change'>) {
  const { t } = useI18n()
  const [name, setName] = useState('')
  const [command, setCommand] = useState('')
  const [isBusy, setBusy] = useState(false)
  const add = async (event: FormEvent<HTMLFormElement>) => {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault()
    // Taken before the wait: `currentTarget` is valid only while the event is handled and would be
    // null after `change` has answered.
    const form = event.currentTarget
    // `required` accepts a text of mere spaces, so that case is stopped here.
    if (!name.trim() || !command.trim()) return
    setBusy(true)
    if (await change(addAction(name.trim(), command.trim()))) {
      setName('')
      setCommand('')
      // For the next one.
      form.querySelector('input')?.focus()
    }
    setBusy(false)
  }
  // Props shared by both fields, with the label doubling as placeholder. They are read-only rather
  // than disabled during the add, so the texts can't change meanwhile and the field in use keeps
  // its focus.
  const field = (label: string) => ({ 'aria-label': label, placeholder: label, required: true, readOnly: isBusy })
  return (
    <form
      data-unsaved={name + command !== ''}
      className="flex flex-wrap items-start gap-2 px-3.5 py-2.5"
      onSubmit={(event) => void add(event)}
    >
      <Input
        {...field(t('settings.projects.actions.newName'))}
        value={name}
        className="flex-[1_1_8rem]"
        onChange={(event) => setName(event.target.value)}
      />
      <textarea
        {...field(t('settings.projects.actions.newCommand'))}
        ref={growWithText}
        rows={1}
        spellCheck={false}
        autoCapitalize="off"
        value={command}
        className="mv-field field-sizing-content min-h-8 min-w-0 flex-[2_1_12rem] resize-none rounded-md border border-border bg-elevated px-2.5 py-1 not-placeholder-shown:font-mono hover:border-border-strong focus-visible:border-focus dark:border-border-strong pointer-coarse:min-h-touch"
        onChange={(event) => setCommand(event.target.value)}
        onKeyDown={(event) => {
          // Shift+Enter falls through to the textarea and begins a new line. Enter during
          // composition belongs to the input method.
          if (event.key !== 'Enter' || event.shiftKey || isImeComposing(event)) return
          event.preventDefault()
          // Unlike `submit()`, this runs the `required` checks and the form's `onSubmit`, just as
          // the button does.
          event.currentTarget.form?.requestSubmit()
        }}
      />
      <Button type="submit" variant="outline" disabled={isBusy}>
        {t('settings.environment.editor.add')}
      </Button>
    </form>
  )
}
