/*
 * Forms are held in memory by id, each with its state and a callback for the outcome. `ask` wraps
 * `open` in a promise, while other callers of `open` may pass a callback or none. `reply` and
 * `cancel` both go through `#findOpen`, so a form is settled at most once, and each change is
 * announced through the hub before the callback runs.
 */
import type { FormAnswer, FormState, LocationRef } from '@opencode/client'
import type { EventHub } from '../events/event-hub'
import { ApiError } from '../http/errors'
import { ascendingId } from '../ids'
import type { EventData, FormRequest, PendingForm } from '../kernel'
import { readFormAnswer } from './form-answer'

type Held = { form: PendingForm; location: LocationRef | undefined; state: FormState; settle(answer: FormAnswer | null): void }

/** Settled forms that can still be asked for their state. */
const keptForms = 200

/** Forms put before the user. Those of no session belong to "global" and have no location. */
export class FormDesk {
  #forms = new Map<string, Held>()

  constructor(private readonly hub: EventHub) {}

  /** Null: the user dismissed the form. Rejects with the signal's reason when nobody waits for the answer any more. */
  async ask(sessionID: string, location: LocationRef | undefined, request: FormRequest, signal?: AbortSignal): Promise<FormAnswer | null> {
    // A signal that is aborted already rejects here, before a form is stored or announced.
    signal?.throwIfAborted()
    return new Promise((resolve, reject) => {
      const form = this.open(sessionID, location, request, (answer) => {
        // Without this, a later abort would try to cancel a settled form, which throws.
        signal?.removeEventListener('abort', giveUp)
        resolve(answer)
      })
      // The order matters: `cancel` settles with null, which would resolve the promise as if the
      // user had dismissed the form. Rejecting first makes that resolve do nothing.
      const giveUp = () => {
        reject(signal?.reason)
        this.cancel(sessionID, form.id)
      }
      signal?.addEventListener('abort', giveUp, { once: true })
    })
  }

  open(
    sessionID: string,
    location: LocationRef | undefined,
    request: FormRequest & { id?: string },
    settle: Held['settle'] = () => {},
  ): PendingForm {
    // Settled forms that are still kept count here too, so their ids cannot be taken again until
    // they are forgotten.
    if (request.id && this.#forms.has(request.id)) throw new ApiError('ConflictError', `There is a form ${request.id} already`)
    const form: PendingForm = { ...request, id: request.id ?? ascendingId('frm'), sessionID }
    // The form is stored before its event goes out, so a listener that reacts at once can find it.
    this.#forms.set(form.id, { form, location, state: { status: 'pending' }, settle })
    this.#forgetOld()
    this.hub.send('form.created', { form: form as EventData<'form.created'>['form'] }, location)
    return form
  }

  reply(sessionID: string, formID: string, given: FormAnswer): void {
    const held = this.#findOpen(sessionID, formID)
    const result = readFormAnswer(held.form.fields, given)
    // An invalid answer leaves the form pending, so another reply can follow.
    if (!result.ok) throw new ApiError('FormInvalidAnswerError', result.problem, { id: formID })
    held.state = { status: 'answered', answer: result.answer }
    this.hub.send('form.replied', { id: formID, sessionID, answer: result.answer }, held.location)
    held.settle(result.answer)
  }

  cancel(sessionID: string, formID: string): void {
    const held = this.#findOpen(sessionID, formID)
    held.state = { status: 'cancelled' }
    this.hub.send('form.cancelled', { id: formID, sessionID }, held.location)
    held.settle(null)
  }

  find(sessionID: string, formID: string): { form: PendingForm; state: FormState } {
    const held = this.#forms.get(formID)
    // A form of another session is reported just like an unknown id.
    if (held?.form.sessionID === sessionID) return held
    throw new ApiError('FormNotFoundError', `There is no form ${formID}`, { id: formID })
  }

  ofSession(sessionID: string): PendingForm[] {
    return this.#pending((held) => held.form.sessionID === sessionID)
  }

  /** The forms of this folder's sessions, and those that belong to none. */
  ofDirectory(directory: string): PendingForm[] {
    return this.#pending((held) => held.location === undefined || held.location.directory === directory)
  }

  #pending(wanted: (held: Held) => boolean): PendingForm[] {
    return [...this.#forms.values()].filter((held) => held.state.status === 'pending' && wanted(held)).map((held) => held.form)
  }

  #findOpen(sessionID: string, formID: string): Held {
    // The cast holds because `find` returns the stored entry itself. That is also why setting
    // `state` on it changes what the map holds.
    const held = this.find(sessionID, formID) as Held
    if (held.state.status === 'pending') return held
    throw new ApiError('FormAlreadySettledError', 'This form has been settled already', { id: formID })
  }

  #forgetOld(): void {
    const settled = [...this.#forms.values()].filter((held) => held.state.status !== 'pending')
    // A map keeps insertion order, so those opened first go first, whenever they were settled.
    // With 203 settled forms 3 are dropped. With 150, the bare difference of -50 would make
    // `slice` drop the first 100, hence the floor of 0.
    for (const held of settled.slice(0, Math.max(0, settled.length - keptForms))) this.#forms.delete(held.form.id)
  }
}
