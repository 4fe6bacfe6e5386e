/*
 * Shows text fields, checkboxes and switches in their different states, some fixed and some that
 * answer to a press. The text fields keep their own values, while checkboxes and switches are
 * controlled: what they show comes from state in the section, and a press changes the display by
 * way of that state. Opposite pairs share one boolean, so that both must move together.
 */
import { useId, useState } from 'react'
import { Checkbox } from '../../ui/checkbox'
import { Input } from '../../ui/input'
import { ToggleSwitch } from '../../ui/toggle-switch'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Fields, checkboxes and switches',
  sections: [
    { title: 'Text fields', render: TextFields },
    { title: 'Checkboxes', render: Checkboxes },
    { title: 'Switches', render: Switches },
  ],
}

function TextFields() {
  // The generated id ties the label to its field without a fixed string that could occur twice on
  // a page. The other fields have no visible label and so carry an `aria-label`.
  const nameId = useId()
  return (
    <div className="flex max-w-sm flex-col gap-3">
      <label htmlFor={nameId} className="text-meta text-muted-foreground">
        Name
      </label>
      <Input id={nameId} defaultValue="harbor-api" />
      <Input aria-label="Branch" placeholder="Branch" />
      <Input aria-label="Compact" placeholder="Compact" inputSize="compact" />
      <Input aria-label="Address" aria-invalid defaultValue="htps://example.org" />
      <Input aria-label="Folder" disabled defaultValue="/home/ada/harbor-api" />
    </div>
  )
}

function Checkboxes() {
  // Three checkboxes follow this one value, and the second shows its reverse: checking "Not
  // staged" passes `true`, which stores `false` and so clears "Staged" and the checkbox in the
  // row.
  const [isStaged, setStaged] = useState(true)
  // Counts the clicks that reach the row. As the row contains a checkbox, the number also reveals
  // whether a press on that checkbox bubbles up to the row.
  const [rowClicks, setRowClicks] = useState(0)
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center gap-4">
        <Checkbox checked={isStaged} onChange={setStaged} ariaLabel="Staged" />
        <Checkbox checked={!isStaged} onChange={(checked) => setStaged(!checked)} ariaLabel="Not staged" />
        <Checkbox checked={false} indeterminate onChange={setStaged} ariaLabel="Some staged" />
        <Checkbox checked disabled onChange={setStaged} ariaLabel="Staged, fixed" />
        <Checkbox checked={false} disabled onChange={setStaged} ariaLabel="Not staged, fixed" />
      </div>
      {/* oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions */}
      <div className="flex h-8 max-w-sm items-center gap-2 rounded-md px-2 hover:bg-hover" onClick={() => setRowClicks(rowClicks + 1)}>
        <Checkbox checked={isStaged} onChange={setStaged} ariaLabel="Staged, in a row" />
        <span className="font-mono text-code">upload.ts</span>
        <span className="ms-auto text-meta text-muted-foreground">Row pressed {rowClicks} times</span>
      </div>
    </div>
  )
}

function Switches() {
  // "Quiet hours" is the reverse of "Notifications": switching it on hands over `true`, stores
  // `false` and thereby switches the other off. The remaining four have no handler and keep the
  // state they are given.
  const [isOn, setOn] = useState(true)
  return (
    <div className="flex items-center gap-4">
      <ToggleSwitch checked={isOn} onCheckedChange={setOn} aria-label="Notifications" />
      <ToggleSwitch checked={!isOn} onCheckedChange={(next) => setOn(!next)} aria-label="Quiet hours" />
      <ToggleSwitch checked loading disabled aria-label="Push, being switched on" />
      <ToggleSwitch checked={false} loading aria-label="Push, being switched off" />
      <ToggleSwitch checked disabled aria-label="Fixed on" />
      <ToggleSwitch checked={false} disabled aria-label="Fixed off" />
    </div>
  )
}
