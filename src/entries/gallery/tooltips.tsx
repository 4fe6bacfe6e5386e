/*
 * Shows tooltips on each side, tooltips held open, one over a button that counts its presses, and
 * a popover with a field in it. The triggers use `asChild`, so the `Button` serves as the trigger
 * and isn't nested in a second one. Apart from the press count, no state is kept here.
 */
import { useState } from 'react'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popups/popover'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Tooltips and popovers',
  sections: [
    { title: 'Tooltips on every side', render: Sides },
    { title: 'Always shown', render: Shown },
    { title: 'On touch: hold it to read, tap it to press', render: PressAndHold },
    { title: 'Popovers', render: Popovers },
  ],
}

/**
 * One list drives the key, the label and the `side` prop. `as const` keeps the four names as
 * literal types; without it `side` would be a plain string.
 */
function Sides() {
  return (
    <div className="flex flex-wrap gap-2">
      {(['top', 'right', 'bottom', 'left'] as const).map((side) => (
        <Tooltip key={side}>
          <TooltipTrigger asChild>
            <Button variant="outline" size="sm">
              {side}
            </Button>
          </TooltipTrigger>
          <TooltipContent side={side}>Shown at the {side}</TooltipContent>
        </Tooltip>
      ))}
    </div>
  )
}

/**
 * `open` is fixed to true with no handler to change it, so both tooltips can be looked at without
 * a pointer. The wide gap and padding leave room for two popups that stand there at the same time.
 */
function Shown() {
  return (
    <div className="flex flex-wrap items-end gap-16 px-12 py-10">
      <Tooltip open>
        <TooltipTrigger asChild>
          <Button variant="ghost" size="sm">
            Short
          </Button>
        </TooltipTrigger>
        <TooltipContent>Hide the sidebar</TooltipContent>
      </Tooltip>
      <Tooltip open>
        <TooltipTrigger asChild>
          <Button variant="ghost" size="sm">
            Long
          </Button>
        </TooltipTrigger>
        <TooltipContent side="bottom" showArrow>
          The agent may read and change files in this project, and asks before it runs a command.
        </TooltipContent>
      </Tooltip>
    </div>
  )
}

/**
 * The counter tells a press from a hold: a tap adds one, while a hold that merely shows the
 * tooltip leaves the number as it was.
 */
function PressAndHold() {
  const [presses, setPresses] = useState(0)
  return (
    <div className="flex items-center gap-3">
      <Tooltip>
        <TooltipTrigger asChild>
          <Button variant="outline" size="touch" onClick={() => setPresses(presses + 1)}>
            Archive
          </Button>
        </TooltipTrigger>
        <TooltipContent>Hides the session from the sidebar</TooltipContent>
      </Tooltip>
      <output className="text-muted-foreground">Pressed {presses} times</output>
    </div>
  )
}

/**
 * The popup has no heading, so `aria-label` gives it a name. The field needs one too, as its
 * placeholder disappears once something is typed.
 */
function Popovers() {
  return (
    <div>
      <Popover>
        <PopoverTrigger asChild>
          <Button variant="outline" size="sm">
            Filter
          </Button>
        </PopoverTrigger>
        <PopoverContent aria-label="Filter" className="flex w-64 flex-col gap-3">
          <Input aria-label="Author" placeholder="Author" inputSize="compact" />
          <Button size="sm">Apply</Button>
        </PopoverContent>
      </Popover>
    </div>
  )
}
