/*
 * Shows dialogs in two forms. Some are opened by a trigger of their own and hold their content
 * beside it: a field, checkboxes, a long text, and a dialog within a dialog. Others are questions
 * asked from code: the handler awaits an answer, while a dialog component mounted in the same
 * section has the part of showing it. Those sections write the answer into an output element,
 * where eyes and tests can find it.
 */
import { useState } from 'react'
import { AppLinkConfirmDialog } from '../../ui/dialogs/app-link-dialog'
import { confirmAppLink } from '../../ui/app-links'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { WindowConfirmDialog } from '../../ui/dialogs/confirm-dialog'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle, DialogTrigger } from '../../ui/dialogs/dialog'
import { Input } from '../../ui/input'
import { consumeOverlayBack } from '../../ui/dialogs/overlay-stack'
import { sharedTrustQuestion } from '../../ui/dialogs/shared-trust'
import { SharedTrustDialog } from '../../ui/dialogs/shared-trust-dialog'
import { toast } from '../../ui/toast'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Dialogs',
  sections: [
    { title: 'With a field, with choices only, one above the other', render: Dialogs },
    { title: 'Asking before something happens', render: Confirmations },
    { title: 'Questions of the whole window', render: WindowQuestions },
  ],
}

/**
 * In the first dialog a disabled field stands before the one for the name. It can't take the
 * focus, so the first field that can is the second. NestedDialog sits in the footer, so that it
 * opens while its parent is still open.
 */
function Dialogs() {
  return (
    <div className="flex flex-wrap gap-2">
      <Dialog>
        <DialogTrigger asChild>
          <Button variant="outline" size="sm">
            Rename session
          </Button>
        </DialogTrigger>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Rename session</DialogTitle>
            <DialogDescription>The name shows in the sidebar and in the window’s title.</DialogDescription>
          </DialogHeader>
          <Input disabled aria-label="Project" defaultValue="harbor-api" />
          <Input aria-label="Name" defaultValue="Retry failed uploads once" />
          <DialogFooter>
            <NestedDialog />
            <Button size="sm">Rename</Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
      <Dialog>
        <DialogTrigger asChild>
          <Button variant="outline" size="sm">
            Choose folders
          </Button>
        </DialogTrigger>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Choose folders</DialogTitle>
          </DialogHeader>
          <Choices />
        </DialogContent>
      </Dialog>
      <LongDialog />
    </div>
  )
}

/**
 * Its button calls consumeOverlayBack instead of closing the dialog through a prop. That way the
 * step back can be tried with two dialogs open and without a phone.
 */
function NestedDialog() {
  return (
    <Dialog>
      <DialogTrigger asChild>
        <Button variant="ghost" size="sm">
          Suggest a name
        </Button>
      </DialogTrigger>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>Suggested names</DialogTitle>
          <DialogDescription>Made from the first messages.</DialogDescription>
        </DialogHeader>
        <Button variant="outline" size="sm" onClick={consumeOverlayBack}>
          Go back, as a phone’s gesture does
        </Button>
      </DialogContent>
    </Dialog>
  )
}

function Choices() {
  // Holds the names of the ticked folders in the order of ticking. With 'src' ticked, ticking
  // 'docs' gives ['src', 'docs'], and unticking 'src' then leaves ['docs'].
  const [chosen, setChosen] = useState(['src'])
  const clear = () => {
    setChosen([])
    // Undo puts back the list as it was in the render where Clear was pressed, because the closure
    // still holds it. From ['src', 'docs'] the choice becomes empty and then ['src', 'docs']
    // again, and ticks set in between are replaced.
    toast.message('Cleared the choice', { action: { label: 'Undo', onClick: () => setChosen(chosen) } })
  }
  return (
    <>
      {['src', 'docs', 'tests'].map((folder) => (
        <label key={folder} className="flex items-center gap-2">
          <Checkbox
            checked={chosen.includes(folder)}
            ariaLabel={folder}
            onChange={(isChosen) => setChosen(isChosen ? [...chosen, folder] : chosen.filter((name) => name !== folder))}
          />
          {folder}
        </label>
      ))}
      <DialogFooter>
        <Button variant="outline" size="sm" onClick={clear}>
          Clear
        </Button>
      </DialogFooter>
    </>
  )
}

/**
 * Forty paragraphs, so that the content is higher than a usual window and has to scroll.
 */
function LongDialog() {
  return (
    <Dialog>
      <DialogTrigger asChild>
        <Button variant="outline" size="sm">
          Read the terms
        </Button>
      </DialogTrigger>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Terms</DialogTitle>
        </DialogHeader>
        {Array.from({ length: 40 }, (_, index) => (
          <p key={index} className="text-muted-foreground">
            {index + 1}. The content is taller than the window, so the dialog scrolls and stays within it.
          </p>
        ))}
      </DialogContent>
    </Dialog>
  )
}

function Confirmations() {
  const [answer, setAnswer] = useState('')
  // Both buttons share this path. The flag picks the texts and is also passed on, so that the
  // dialog can tell a deletion from a harmless question. The message for deleting holds a line
  // break, which shows how a text of two lines is drawn.
  const ask = async (destructive: boolean) => {
    // The handler stops here until the question is answered. The output below keeps the previous
    // answer for that long.
    const isConfirmed = await confirmQuestion.ask({
      title: destructive ? 'Delete “Retry failed uploads once”?' : 'Share this session?',
      message: destructive ? 'Its messages go with it.\nThe changes in your files stay.' : 'Anyone with the link can read it.',
      action: destructive ? 'Delete' : 'Share',
      destructive,
    })
    setAnswer(isConfirmed ? 'Confirmed' : 'Declined')
  }
  return (
    <div className="flex items-center gap-2">
      <Button variant="outline" size="sm" onClick={() => ask(true)}>
        Delete session
      </Button>
      <Button variant="outline" size="sm" onClick={() => ask(false)}>
        Share session
      </Button>
      <output className="text-muted-foreground">{answer}</output>
      <WindowConfirmDialog />
    </div>
  )
}

function WindowQuestions() {
  // Both questions write into this one text, so the later answer replaces the earlier. The app
  // link's answer is turned into words here, while the other question's answer is stored just as
  // it comes.
  const [answer, setAnswer] = useState('')
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Button
        variant="outline"
        size="sm"
        onClick={async () => {
          // A link with a scheme of its own, as an editor would register it, with a file and a
          // line in its query.
          const mayOpen = await confirmAppLink('editor://open?file=/home/ada/harbor-api/src/storage/upload.ts&line=42')
          setAnswer(mayOpen ? 'Opened' : 'Not opened')
        }}
      >
        Follow an app link
      </Button>
      <Button
        variant="outline"
        size="sm"
        onClick={async () =>
          setAnswer(
            await sharedTrustQuestion.ask({
              runsIn: 'project',
              sharedPath: '.morvalen/project.json',
              setupCommands: ['npm ci', 'cp .env.example .env'],
              actions: [{ name: 'Start', command: 'npm run dev' }],
            }),
          )
        }
      >
        Open a project with a shared setup
      </Button>
      <output className="text-muted-foreground">{answer}</output>
      <AppLinkConfirmDialog />
      <SharedTrustDialog />
    </div>
  )
}
