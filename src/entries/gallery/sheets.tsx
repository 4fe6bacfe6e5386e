/*
 * Shows phone sheets that stack with dialogs, and a popup that reports how much height it may
 * take. The model sheet is the larger part: it picks a model, and from inside it a note, a limit
 * dialog and a confirming question can be opened. Each of these layers has its own flag and is
 * rendered beside the sheet, not within it, so the sheet stays open underneath. The second section
 * passes a ref and an open flag to a measuring hook and prints the result.
 */
import { useRef, useState } from 'react'
import { Button } from '../../ui/button'
import { WindowConfirmDialog } from '../../ui/dialogs/confirm-dialog'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { useAvailablePopoverHeight } from '../../ui/popups/popover-sizing'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Phone sheets and popup sizes',
  sections: [
    { title: 'Sheet', render: ModelSheet },
    { title: 'Room for a popup', render: PopupRoom },
  ],
}

/**
 * Gives “Aria 1” to “Aria 24”. A name is at once the label, the React key and the selected value,
 * so the names must be unique.
 */
const models = Array.from({ length: 24 }, (_, index) => `Aria ${index + 1}`)

/**
 * Choosing a model leaves the sheet open, and only “Done” or the sheet's own onClose shuts it. The
 * check mark compares names, so it moves with the choice at once.
 */
function ModelSheet() {
  const [isOpen, setOpen] = useState(false)
  // Set from two places, the sheet and the limit dialog, so the note has to work above either of
  // them.
  const [isNoteOpen, setNoteOpen] = useState(false)
  const [isLimitOpen, setLimitOpen] = useState(false)
  // Starts as the third entry of the list. It may also hold a text that isn't in the list, “No
  // model”, and then no row has a check mark.
  const [model, setModel] = useState('Aria 3')
  // Waits for the answer and changes the model only if it is truthy, so refusing keeps the choice.
  // The click handler discards the promise with void, as nothing waits for it. The
  // WindowConfirmDialog at the end of this component belongs to this question and should stay
  // mounted with it.
  const forgetModel = async () => {
    if (await confirmQuestion.ask({ title: `Forget ${model}?`, action: 'Forget', destructive: true })) setModel('No model')
  }
  return (
    <div className="flex items-center gap-3">
      <Button variant="outline" size="touch" onClick={() => setOpen(true)}>
        {model}
      </Button>
      <MobileOverlay
        open={isOpen}
        title="Model"
        onClose={() => setOpen(false)}
        footer={
          <Button size="touch" className="w-full" onClick={() => setOpen(false)}>
            Done
          </Button>
        }
      >
        <div className="mb-2 flex gap-2">
          <Input aria-label="Search" placeholder="Search" />
          <Select defaultValue="high">
            <SelectTrigger aria-label="Thinking" className="shrink-0">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              <SelectItem value="low">low</SelectItem>
              <SelectItem value="high">high</SelectItem>
            </SelectContent>
          </Select>
        </div>
        <Button variant="ghost" size="touch" className="w-full justify-start px-2" onClick={() => setNoteOpen(true)}>
          <Icon name="information" />
          About models
        </Button>
        <Button variant="ghost" size="touch" className="w-full justify-start px-2" onClick={() => setLimitOpen(true)}>
          <Icon name="scales-3" />
          Limit
        </Button>
        <Button variant="ghost" size="touch" className="w-full justify-start px-2" onClick={() => void forgetModel()}>
          <Icon name="delete-bin" />
          Forget the model
        </Button>
        {models.map((name) => (
          <Button key={name} variant="ghost" size="touch" className="w-full justify-between px-2" onClick={() => setModel(name)}>
            {name}
            {name === model && <Icon name="check" />}
          </Button>
        ))}
      </MobileOverlay>
      <MobileOverlay open={isNoteOpen} title="About models" onClose={() => setNoteOpen(false)}>
        Larger models think longer. Each answer says which one wrote it.
      </MobileOverlay>
      <Dialog open={isLimitOpen} onOpenChange={setLimitOpen}>
        <DialogContent>
          <DialogTitle>Limit</DialogTitle>
          <Input aria-label="Tokens a day" defaultValue="200000" />
          <Button variant="outline" size="touch" onClick={() => setNoteOpen(true)}>
            Why a limit?
          </Button>
        </DialogContent>
      </Dialog>
      <WindowConfirmDialog />
    </div>
  )
}

function PopupRoom() {
  const [isOpen, setOpen] = useState(false)
  // Points to an element that is rendered whether or not the popup is open, so the ref is already
  // filled when isOpen turns true and the hook needs it.
  const popupRef = useRef<HTMLDivElement>(null)
  // The same 2000 is used again in the text below, for when the hook has no height to give. Change
  // both together. The text uses ??, so a height of 0 would be shown as 0 and not replaced.
  const height = useAvailablePopoverHeight(popupRef, isOpen, 2000)
  return (
    <div className="flex flex-col items-start gap-2">
      <Button variant="outline" size="sm" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        Measure
      </Button>
      <div ref={popupRef} className="text-muted-foreground">
        {isOpen ? `A popup that ends here may be ${height ?? 2000} px high.` : 'Closed'}
      </div>
    </div>
  )
}
