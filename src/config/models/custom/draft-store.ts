import { create } from 'zustand'
import type { ConfigScope } from '../../../contract/config'
import { registerRuntimeReset } from '../../../runtime/switch-reset'
import { getAccountsDirectory } from '../accounts/integrations-store'
import { blankProviderForm, type CustomProviderForm } from './provider-form'

/** The provider that a form changes. Its id stays: with another one it would write over another provider. */
export type EditedProvider = { id: string; scope: ConfigScope; hasKey: boolean }

export type CustomProviderDraft = {
  /** The folder that the form was begun for, and is saved for. */
  directory: string | null
  form: CustomProviderForm
  /** What the form began with: what differs from it was typed. */
  initialForm: CustomProviderForm
  /** Null: the provider is new. */
  edited: EditedProvider | null
  isSaving: boolean
  /** The provider is saved, but its key isn't: why. */
  keyProblem: string | null
}

/** The form of a provider of one's own, kept while its writer looks at something else. Null: none is begun. */
export const useCustomProviderDraft = create<{ draft: CustomProviderDraft | null }>()(() => ({ draft: null }))

export function beginCustomProvider(form = blankProviderForm(), edited: EditedProvider | null = null): void {
  useCustomProviderDraft.setState({
    draft: { directory: getAccountsDirectory(), form, initialForm: form, edited, isSaving: false, keyProblem: null },
  })
}

export function changeDraft(change: Partial<CustomProviderDraft>): void {
  useCustomProviderDraft.setState(({ draft }) => ({ draft: draft && { ...draft, ...change } }))
}

export function changeDraftForm(change: Partial<CustomProviderForm> | ((form: CustomProviderForm) => Partial<CustomProviderForm>)): void {
  useCustomProviderDraft.setState(({ draft }) => {
    if (!draft) return { draft }
    const fields = typeof change === 'function' ? change(draft.form) : change
    return { draft: { ...draft, form: { ...draft.form, ...fields } } }
  })
}

export function discardDraft(): void {
  useCustomProviderDraft.setState({ draft: null })
}

export function isDraftTyped({ form, initialForm }: CustomProviderDraft): boolean {
  return form !== initialForm
}

// A key that was typed for one server is none of the next one's business.
registerRuntimeReset('caches', discardDraft)
