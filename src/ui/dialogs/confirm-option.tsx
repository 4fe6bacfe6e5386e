/*
 * Draws a labelled checkbox that holds its own tick and hands each change on to `choose`, so
 * `isOn` counts only for the first drawing.
 */
import { useState } from 'react'
import { Checkbox } from '../checkbox'
import type { ConfirmDialogOptions } from './confirm-dialog'

/** A tick in a question. */
export function ConfirmOption({ label, isOn, choose }: NonNullable<ConfirmDialogOptions['option']>) {
  const [isChecked, setChecked] = useState(isOn)
  const change = (next: boolean) => {
    setChecked(next)
    choose(next)
  }
  return (
    <label className="flex min-h-7 items-center gap-2 select-none pointer-coarse:min-h-touch">
      <Checkbox ariaLabel={label} checked={isChecked} onChange={change} />
      {label}
    </label>
  )
}
