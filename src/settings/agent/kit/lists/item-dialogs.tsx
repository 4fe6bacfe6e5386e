/*
 * Asks for a new name or for consent to a removal in one dialog, runs the answer and shows why it
 * failed. The hook holds the question and whether it is running; the form holds the typed text and
 * the problem. Submitting checks the name, awaits the question's `run`, and closes only if that
 * succeeds. A failed check is thrown, so that it takes the same path to the user as a rejected
 * `run`.
 */
import { type FormEvent, type ReactNode, useId, useState } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { explainFailure } from '../../../../sessions/describe-failure'
import { Button } from '../../../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../../../ui/dialogs/dialog'
import { Input } from '../../../../ui/input'
import { useLastShown } from '../../../../ui/use-last-shown'
import { toItemName } from '../item-names'

// The questions that a list of items asks. Draw `dialog` once; `ask` opens it:
//
//   const { ask, dialog } = useItemDialog()
//   ask({ kind: 'rename', name, title, description, findProblem: (next) => (isTaken(next) ? t('...') : null), run: (next) => rename(next) })
//   ask({ kind: 'remove', title, description, path, action: t('settings.common.actions.delete'), run: () => remove() })
//
// `run` rejects with a text for the user. The dialog then stays, says so, and keeps what was typed.

type RenameQuestion = {
  kind: 'rename'
  title: string
  description?: string
  name: string
  /** Left out: blanks become dashes. */
  toName?(typed: string): string
  /** Why it can't have this name, if so. */
  findProblem(name: string): string | null
  /**
   * Gets the name after `toName` and `findProblem`, and isn't called for an empty or unchanged
   * one.
   */
  run(name: string): Promise<unknown>
}

type RemoveQuestion = {
  kind: 'remove'
  title: string
  description: string
  /** The file or folder that goes. */
  path?: string | null
  /** What the button says. */
  action: string
  run(): Promise<unknown>
}

/**
 * `kind` tells the two apart, and the form relies on it to reach the fields that only one of them
 * has.
 */
type ItemQuestion = RenameQuestion | RemoveQuestion

export function useItemDialog(): { ask(question: ItemQuestion): void; dialog: ReactNode } {
  const [question, setQuestion] = useState<ItemQuestion | null>(null)
  // Held here and not in the form, because the dialog must also know it: while a question runs,
  // Escape or a click outside doesn't close it.
  const [isRunning, setRunning] = useState(false)
  // Whether the dialog is open follows `question`, but its content follows `shown`, so the two
  // needn't end at the same moment.
  const shown = useLastShown(question)
  const close = () => setQuestion(null)
  const dialog = (
    <Dialog open={question !== null} onOpenChange={(isOpen) => !isOpen && !isRunning && close()}>
      <DialogContent className="max-w-md" showCloseButton={false}>
        {shown && <QuestionForm question={shown} isRunning={isRunning} setRunning={setRunning} onClose={close} />}
      </DialogContent>
    </Dialog>
  )
  return { ask: setQuestion, dialog }
}

type QuestionFormProps = { question: ItemQuestion; isRunning: boolean; setRunning(isRunning: boolean): void; onClose(): void }

function QuestionForm({ question, isRunning, setRunning, onClose }: QuestionFormProps) {
  const { t } = useI18n()
  const problemId = useId()
  const [typed, setTyped] = useState(question.kind === 'rename' ? question.name : '')
  const [problem, setProblem] = useState<string | null>(null)
  const isRename = question.kind === 'rename'

  const run = async () => {
    if (question.kind === 'remove') return question.run()
    // The checks see the cleaned name, not the typed one: with `toItemName`, "  my   agent " is
    // looked up as "my-agent".
    const name = (question.toName ?? toItemName)(typed)
    // An unchanged name counts as success: the dialog closes and nothing is written. It comes
    // before `findProblem`, which might otherwise report the item's own name as taken.
    if (name === question.name) return
    // An empty name has its own message and never reaches `findProblem`.
    const found = name ? question.findProblem(name) : t('settings.item.nameRequired')
    if (found) throw new Error(found)
    return question.run(name)
  }
  const submit = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // A second submit during the first would run the rename or removal twice.
    if (isRunning) return
    setProblem(null)
    setRunning(true)
    try {
      await run()
      // Reached only when `run` resolves; after a failure the form stays with the typed text.
      onClose()
    } catch (error) {
      setProblem(explainFailure(error))
    } finally {
      // Runs after success and failure alike; otherwise the dialog would stay locked, and the next
      // question with it.
      setRunning(false)
    }
  }
  return (
    <form className="flex flex-col gap-4" onSubmit={(event) => void submit(event)}>
      <DialogHeader>
        <DialogTitle className="break-words">{question.title}</DialogTitle>
        {question.description && <DialogDescription>{question.description}</DialogDescription>}
      </DialogHeader>
      {isRename && (
        <Input
          value={typed}
          aria-label={t('settings.item.name')}
          aria-invalid={problem !== null}
          aria-describedby={problem ? problemId : undefined}
          disabled={isRunning}
          onChange={(event) => {
            setTyped(event.target.value)
            // The message was about the earlier text, so it goes with the first change.
            setProblem(null)
          }}
        />
      )}
      {question.kind === 'remove' && question.path && (
        <code dir="ltr" className="rounded-md bg-active px-2.5 py-2 text-meta break-all">
          {question.path}
        </code>
      )}
      {problem && (
        <p id={problemId} role="alert" className="text-meta text-error">
          {problem}
        </p>
      )}
      <DialogFooter>
        <Button variant="outline" size="sm" disabled={isRunning} onClick={onClose}>
          {t('settings.common.actions.cancel')}
        </Button>
        <Button type="submit" variant={isRename ? 'default' : 'destructive'} size="sm" disabled={isRunning}>
          {question.kind === 'rename' ? t('settings.common.actions.rename') : question.action}
        </Button>
      </DialogFooter>
    </form>
  )
}
