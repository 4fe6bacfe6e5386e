import type { FormAnswer } from '@opencode/client'
import { type KeyboardEvent, type RefObject, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { TranslationKey } from '../../../i18n/translate'
import { translateNow } from '../../../i18n/translate-now'
import { lastingKey } from '../../../runtime/lasting-texts'
import type { FormRequest } from '../../../runtime/opencode/records'
import { isHardwareKey } from '../../../runtime/platform'
import { useUIStore } from '../../../shell/ui-store'
import { createWindowStorage, joinEntries } from '../../../shell/window-storage'
import { answerForm, dismissForm } from '../../../sessions/sending/answer-requests'
import { followEvent } from '../../../sync/events/event-followers'
import { useSessionFolder } from '../../../sync/sync-hooks'
import { copyText } from '../../../ui/copy-text'
import { isImeComposing } from '../../../ui/ime-composing'
import { toast } from '../../../ui/toast'
import { answerOnce, isAnswerable, useAnswerState } from '../answer-state'
import { swallowHeldKey, useIsArmed } from '../../../ui/deliberate-press'
import { useWaitingForms } from '../waiting-requests'
import { findFieldProblem } from './field-checks'
import { createFormFieldStates, fieldsSignature, type FormFieldState, type FormFieldStates, readForm, stateOf } from './form-fields'

type Progress = { signature: string; values: FormFieldStates; step: number; showsErrors: boolean }

type Forms = { forms: Readonly<Record<string, Progress | undefined>> }

/** Of forms that were withdrawn nobody hears again. */
const mostKept = 20

/** By form: neither a look at another session nor the end of the window costs an answer. Phones end applications that nobody looks at. */
const storage = createWindowStorage<Forms>({ forms: joinEntries })
const useFormProgress = create<Forms>()(
  persist((): Forms => ({ forms: {} }), {
    name: lastingKey('morvalen.form-answers'),
    storage,
    onRehydrateStorage: () => (state) => state && storage.markSaved(state),
  }),
)

/** How a form is answered or dismissed. `ref`: what shows it. */
export function useFormReply({ id, sessionID }: FormRequest, ref: RefObject<HTMLElement | null>) {
  const state = useAnswerState(id)
  const isReady = useIsArmed(ref) && isAnswerable(state)

  function reply(send: () => Promise<boolean>, failure: TranslationKey): void {
    if (!isReady) return
    answerOnce(id, send).catch((error: unknown) => toast.failure(translateNow(failure), error))
  }

  const forgetting = (wasOpen: boolean) => {
    useFormProgress.setState(({ forms: { [id]: _settled, ...forms } }) => ({ forms }))
    return wasOpen
  }
  return {
    state,
    isReady,
    isSending: !isAnswerable(state),
    answer: (answers: FormAnswer) => reply(() => answerForm(sessionID, id, answers).then(forgetting), 'chat.formCard.submitFailed'),
    dismiss: () => reply(() => dismissForm(sessionID, id).then(forgetting), 'chat.formCard.cancelFailed'),
  }
}

export type FormControl = ReturnType<typeof useForm>

export function useForm(form: FormRequest, ref: RefObject<HTMLElement | null>) {
  const reply = useFormReply(form, ref)
  const signature = fieldsSignature(form.fields)
  const initial = useMemo((): Progress => {
    return { signature, values: createFormFieldStates(form.fields), step: 0, showsErrors: false }
  }, [signature, form.fields])
  const current = (progress: Progress | undefined) => (progress?.signature === signature ? progress : initial)
  const saved = useFormProgress(({ forms }) => forms[form.id])
  // While an answered form fades away it stays as it was answered, and doesn't go back to its first step.
  const [shownLast, setShownLast] = useState(saved)
  if (saved && saved !== shownLast) setShownLast(saved)
  const { values, step, showsErrors } = current(saved ?? shownLast)
  const change = (patch: (progress: Progress) => Partial<Progress>) => {
    useFormProgress.setState(({ forms: { [form.id]: before, ...others } }) => {
      const kept = Object.fromEntries(Object.entries(others).slice(1 - mostKept))
      return { forms: { ...kept, [form.id]: { ...current(before), ...patch(current(before)) } } }
    })
  }
  useLeftWords(form, () => {
    const isTyped = (text: string, key: string) => text.trim() !== '' && text !== stateOf(initial.values, key).text
    return isAnswerable(reply.state) ? Object.entries(values).flatMap(([key, { text }]) => (isTyped(text, key) ? [text] : [])) : []
  })
  const { shown, answers } = readForm(form.fields, values)
  const firstProblem = shown.findIndex((field) => findFieldProblem(field, values))

  return {
    ...reply,
    values,
    shown,
    showsErrors,
    isComplete: firstProblem < 0,
    step: Math.max(0, Math.min(step, shown.length - 1)),
    goTo: (next: number, withErrors?: boolean) => change((progress) => ({ step: next, showsErrors: withErrors ?? progress.showsErrors })),
    updateValue(key: string, patch: Partial<FormFieldState>): void {
      if (reply.isSending) return
      change((progress) => ({ values: { ...progress.values, [key]: { ...stateOf(progress.values, key), ...patch } } }))
    },
    submit(): void {
      if (firstProblem < 0) reply.answer(answers)
      else change(() => ({ step: firstProblem, showsErrors: true }))
    },
  }
}

/** Somebody else has answered, or the agent was stopped. What was being written here is nowhere else. */
function useLeftWords({ id, sessionID }: FormRequest, findWords: () => string[]): void {
  const isAsked = useWaitingForms(sessionID, useSessionFolder(sessionID, null)).some((form) => form.id === id)
  const wasAsked = useRef(false)
  const offerWords = useEffectEvent((sent = '') => {
    // Another window of this browser goes on with the same words.
    const words = findWords().filter((text) => !sent.includes(text.trim()))
    const copy = async () => {
      if (await copyText(words.join('\n\n'))) toast.success(translateNow('common.copy.done'))
    }
    const action = { label: translateNow('settings.item.copyTyped'), onClick: () => void copy() }
    // Its user may be at another device just now.
    if (words.length > 0) toast.info(translateNow('chat.requests.alreadySettled'), { id: `left-${id}`, action, duration: Infinity })
  })
  useEffect(() => {
    return followEvent('form.settled', ({ formID, answer = {} }) => {
      if (formID !== id) return
      wasAsked.current = false
      offerWords(Object.values(answer).flat().join('\n'))
    })
  }, [id])
  // Nobody tells so when the agent has died.
  useEffect(() => {
    if (wasAsked.current && !isAsked) offerWords()
    wasAsked.current = isAsked
  }, [isAsked])
}

/** Enter in a field goes on, with Ctrl or Meta it submits from anywhere. On the keyboard of a phone's screen it is a line break. */
export function handleFormKey(event: KeyboardEvent, { goOn, submit }: { goOn(): void; submit(): void }): void {
  if (event.key !== 'Enter' || event.shiftKey || event.altKey || isImeComposing(event)) return
  const submits = event.ctrlKey || event.metaKey
  const isInField = event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement
  if (!submits && (!isInField || (useUIStore.getState().isMobile && !isHardwareKey(event)))) return
  event.preventDefault()
  event.stopPropagation()
  if (event.repeat) return
  swallowHeldKey()
  if (submits) submit()
  else goOn()
}
