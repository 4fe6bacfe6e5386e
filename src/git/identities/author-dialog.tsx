/*
 * Shows the dialog in which the user enters a name and an address for commits. A request from
 * authorQuestion opens it, and every way out goes through authorQuestion.answer, with the entered
 * author or with null. The form checks the address itself and stays open when it is refused. The
 * outer component remembers where the focus was, to decide whether it is given back on closing.
 */
import { type FormEvent, useId, useLayoutEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { ConfirmingButton } from '../../ui/dialogs/confirming-button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Input } from '../../ui/input'
import { authorQuestion } from '../api/change-repository'

/** Asks for the name that git wants for its commits. The window has one. */
export function AuthorDialog() {
  const { t } = useI18n()
  // Null while nobody asks, which keeps the dialog closed.
  const request = authorQuestion.useRequest()
  const opener = useRef<Element | null>(null)
  // A layout effect runs before the browser paints, and so early enough to note the element that
  // had the focus when the question came. When the request turns null the note stays, because it
  // is needed for closing.
  useLayoutEffect(() => {
    if (request) opener.current = document.activeElement
  }, [request])
  // What asks is mostly disabled meanwhile, and sees to the focus itself. An earlier dialog's button would get it instead.
  const findFocus = () => opener.current !== document.body
  // Closing without saving answers null, so that whoever asked isn't left waiting.
  return (
    <Dialog open={request !== null} onOpenChange={(isOpen) => !isOpen && authorQuestion.answer(null)}>
      <DialogContent finalFocus={findFocus} className="max-w-md">
        <DialogHeader>
          <DialogTitle>{t('gitView.author.title')}</DialogTitle>
          <DialogDescription>{t('gitView.author.description')}</DialogDescription>
        </DialogHeader>
        <AuthorForm request={request} />
      </DialogContent>
    </Dialog>
  )
}

function AuthorForm({ request }: { request: object | null }) {
  const { t } = useI18n()
  const [name, setName] = useState('')
  const [email, setEmail] = useState('')
  const emailField = useRef<HTMLInputElement>(null)
  // Set only by a submit, so nobody is told off while still typing the address.
  const [isRefused, setRefused] = useState(false)
  const problemId = useId()
  // The form has noValidate, so the browser checks nothing and shows no message of its own.
  // Without preventDefault the submit would load the page anew.
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // Asks only for something on both sides of an @ and no white space between: "me@host" passes
    // without a dot, "me@" and "my name@host" don't. Spaces around it are trimmed before. The name
    // needs no check here, as saving is disabled while it is blank.
    if (/^\S+@\S+$/.test(email.trim())) return authorQuestion.answer({ name: name.trim(), email: email.trim() })
    setRefused(true)
    // Puts the user back into the field that has to be corrected; aria-describedby ties the
    // message to it.
    emailField.current?.focus()
  }
  return (
    <form noValidate className="flex flex-col gap-4" onSubmit={submit}>
      <label className="flex flex-col gap-1 text-ui">
        {t('gitView.author.name')}
        <Input autoComplete="name" value={name} onChange={(event) => setName(event.target.value)} />
      </label>
      <label className="flex flex-col gap-1 text-ui">
        {t('gitView.author.email')}
        <Input
          ref={emailField}
          type="email"
          autoComplete="email"
          aria-invalid={isRefused || undefined}
          aria-describedby={isRefused ? problemId : undefined}
          value={email}
          onChange={(event) => {
            // The first change takes the message away, even if the address is still wrong. The
            // next submit judges it again.
            setEmail(event.target.value)
            setRefused(false)
          }}
        />
      </label>
      {isRefused && (
        <p id={problemId} role="alert" className="-mt-2 text-error">
          {t('gitView.author.noAddress')}
        </p>
      )}
      <DialogFooter>
        <Button type="button" variant="outline" size="sm" onClick={() => authorQuestion.answer(null)}>
          {t('dialog.common.actions.cancel')}
        </Button>
        <ConfirmingButton question={request} type="submit" disabled={!name.trim() || !email.trim()}>
          {t('gitView.author.save')}
        </ConfirmingButton>
      </DialogFooter>
    </form>
  )
}
