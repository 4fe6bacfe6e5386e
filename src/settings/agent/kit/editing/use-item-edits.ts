import { type FocusEvent, useCallback, useEffect, useMemo } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { copyText } from '../../../../ui/copy-text'
import { isTextEntryTarget } from '../../../../ui/text-entry'
import { toast } from '../../../../ui/toast'
import {
  dropEdits,
  editField,
  hasUnsavedFields,
  itemEditsKey,
  type ItemEdits,
  leaveItem,
  noEdits,
  noticeOf,
  replaceStored,
  saveItem,
  setEditedItem,
  useItemEditsStore,
} from './item-edits'

// How the page of a stored item saves itself:
//
//   const edits = useItemEdits({
//     of: ['agent', directory, name],               // give the component the same `key`, so that each item has a page of its own
//     name: agent.name,
//     stored: { description, model },               // as the store holds it now; changes from elsewhere just arrive here
//     save: (changes) => updateAgent(name, changes),  // gets only what the user changed; rejects with a text for the user
//   })
//   <SettingsPageFrame onBlurCapture={edits.onBlurCapture}>
//     <SaveNotice edits={edits} />                  // says what failed, and offers what can be done
//     <Input value={edits.values.description} onChange={(event) => edits.edit({ description: event.target.value })} />
//     <ModelSelector onChange={(model) => edits.choose({ model })} />
//
// Text is saved when its field is left, a choice at once, and all that differs when the page, the project or the window goes. What the
// user is editing is never replaced: neither by a reload nor by another window. With `savesItself: false` only `edits.save()` saves, for
// what must not run half typed; the text then waits, also while other pages are open. Only what `lasting` names leaves memory.

type ItemEditsOptions<Values extends object> = {
  of: readonly (string | null)[]
  /** As the user knows it, for failures that end after its page has closed. */
  name: string
  stored: Values
  save(changes: Partial<Values>, before: Partial<Values>): Promise<unknown>
  /** Fields that `save` itself brings together with what others have changed in them: nobody needs to be asked about those. */
  merges?: readonly (keyof Values & string)[]
  /** Fields whose text outlives a crash, too. None of them may hold a secret. */
  lasting?: readonly (keyof Values & string)[]
  savesItself?: boolean
}

export type ItemEditing<Values extends object> = {
  /** What the page shows. */
  values: Values
  /** For each letter typed. */
  edit(changes: Partial<Values>): void
  /** For choices, which are made at once. */
  choose(changes: Partial<Values>): void
  /** Answers whether all is saved. */
  save(): Promise<boolean>
  /** Saves the user's text over what somebody else has written meanwhile. */
  replace(): Promise<boolean>
  /** Goes back to what is stored. */
  drop(): void
  onBlurCapture(event: FocusEvent): void
  isDirty: boolean
  isSaving: boolean
  failure: ItemEdits['failure']
}

export function useItemEdits<Values extends object>({
  of,
  name,
  stored,
  save,
  merges,
  lasting,
  savesItself = true,
}: ItemEditsOptions<Values>): ItemEditing<Values> {
  const { t } = useI18n()
  // The item stays the one of the server that the page was opened for.
  const parts = JSON.stringify(of)
  const key = useMemo(() => itemEditsKey(JSON.parse(parts) as (string | null)[]), [parts])
  const edits = useItemEditsStore((all) => all[key] ?? noEdits)

  useEffect(() =>
    setEditedItem(key, {
      stored: stored as Record<string, unknown>,
      save: (changes, before) => save(changes as Partial<Values>, before as Partial<Values>),
      merges,
      lasting,
      savesItself,
      tellFailure(failure, texts) {
        const reason = failure.kind === 'changed' ? t('settings.item.changedElsewhere') : failure.reason
        // The item may be gone, and its page with it: deleted in another window, or by a change of branch.
        const copy = async () => {
          if (await copyText(texts.join('\n\n'))) toast.success(t('common.copy.done'))
        }
        const action = { label: t('settings.item.copyTyped'), onClick: () => void copy() }
        toast.error(t('settings.item.leftUnsaved', { name }), {
          id: noticeOf(key),
          description: reason,
          // Without its page, this is the only way to the words.
          ...(texts.length > 0 && { action, duration: Infinity }),
        })
      },
    }),
  )
  useEffect(() => () => leaveItem(key), [key])

  const values = useMemo(() => {
    const edited = Object.entries(edits.fields).map(([field, { value }]) => [field, value])
    return { ...stored, ...Object.fromEntries(edited) } as Values
  }, [stored, edits.fields])
  const edit = useCallback(
    (changes: Partial<Values>) => {
      for (const [field, value] of Object.entries(changes)) editField(key, field, value)
    },
    [key],
  )
  return {
    values,
    edit,
    choose(changes) {
      edit(changes)
      if (savesItself) void saveItem(key)
    },
    save: () => saveItem(key),
    replace: () => replaceStored(key),
    drop: () => dropEdits(key),
    onBlurCapture: (event) => void (savesItself && isTextEntryTarget(event.target) && saveItem(key)),
    isDirty: hasUnsavedFields(edits),
    isSaving: edits.isSaving,
    failure: edits.failure,
  }
}
