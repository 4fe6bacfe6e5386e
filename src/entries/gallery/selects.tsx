/*
 * Shows selects in several forms: with and without a value, disabled, grouped, with a custom
 * trigger, inside a dialog and with 500 items. AgentSelect is the reusable piece, used by the
 * states and the dialog, and it keeps its own choice. The other sections each hold a value in
 * local state and pass it back to a controlled Select. The agents table provides the ids that are
 * stored and the names that are shown.
 */
import { useState, type ReactNode } from 'react'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from '../../ui/popups/select'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Selects',
  sections: [
    { title: 'States', render: States },
    { title: 'Groups', render: Groups },
    { title: 'With a trigger of its own, over the chosen item', render: OwnTrigger },
    { title: 'In a dialog', render: SelectInDialog },
    { title: '500 items', render: LongSelect },
  ],
}

/**
 * Maps the stored id to the shown name. The order of the entries is the order of the items in the
 * popup. AgentSelect refers to 'review' by id, so renaming that key would enable the item there.
 */
const agents: Record<string, string> = { build: 'Build', plan: 'Plan', review: 'Review', ask: 'Ask without changing anything' }

type AgentSelectProps = { label: string; value?: string; disabled?: boolean; className?: string; children?: ReactNode }

/**
 * The value prop only seeds the state: a later change of the prop is ignored, and the choice is
 * not reported to the parent. A className replaces the default width instead of adding to it.
 */
function AgentSelect({ label, value: initialValue = '', disabled, className = 'w-48' }: AgentSelectProps) {
  const [value, setValue] = useState(initialValue)
  // The trigger text is looked up in the table, so 'ask' shows “Ask without changing anything”.
  // With no value chosen the children are undefined, which leaves room for the placeholder.
  return (
    <Select value={value} onValueChange={setValue} disabled={disabled}>
      <SelectTrigger aria-label={label} className={className}>
        <SelectValue placeholder="Choose an agent">{value ? agents[value] : undefined}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        {Object.entries(agents).map(([id, name]) => (
          <SelectItem key={id} value={id} disabled={id === 'review'}>
            {name}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

function States() {
  // Each instance has its own state, so choosing in one leaves the others alone. The long name is
  // put in a trigger of 8rem instead of the usual 12rem, which tests how the text is cut or
  // wrapped.
  return (
    <div className="flex flex-wrap items-start gap-3">
      <AgentSelect label="Agent" value="build" />
      <AgentSelect label="No agent yet" />
      <AgentSelect label="Long name" value="ask" className="w-32" />
      <AgentSelect label="Fixed agent" value="plan" disabled />
    </div>
  )
}

function Groups() {
  // Has to equal the value of one of the items below. Values are compared as whole strings, so the
  // remote branch carries its “origin/” prefix in the value too.
  const [branch, setBranch] = useState('main')
  return (
    <Select value={branch} onValueChange={setBranch}>
      <SelectTrigger aria-label="Branch">
        <Icon name="git-branch" />
        <SelectValue />
      </SelectTrigger>
      <SelectContent fitContent align="start">
        <SelectGroup>
          <SelectLabel>Here</SelectLabel>
          <SelectItem value="main">main</SelectItem>
          <SelectItem value="retry-uploads">retry-uploads</SelectItem>
        </SelectGroup>
        <SelectSeparator />
        <SelectGroup>
          <SelectLabel>On origin</SelectLabel>
          <SelectItem value="origin/region-setting">origin/region-setting</SelectItem>
        </SelectGroup>
      </SelectContent>
    </Select>
  )
}

/**
 * With asChild the Button itself becomes the trigger. It contains no SelectValue, so it must look
 * up the name of the chosen agent itself: 'plan' gives “Plan”. Unlike in AgentSelect, all four
 * agents can be chosen here.
 */
function OwnTrigger() {
  const [agent, setAgent] = useState('plan')
  return (
    <Select value={agent} onValueChange={setAgent}>
      <SelectTrigger asChild aria-label="Agent of the session">
        <Button variant="ghost" size="sm" className="self-start">
          {agents[agent]}
        </Button>
      </SelectTrigger>
      <SelectContent position="item-aligned">
        {Object.entries(agents).map(([id, name]) => (
          <SelectItem key={id} value={id}>
            {name}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

function SelectInDialog() {
  // The Dialog is left to manage its own open state. The select sits inside the content, so its
  // popup has to open above a dialog that is already open.
  return (
    <Dialog>
      <DialogTrigger asChild>
        <Button variant="outline" size="sm" className="self-start">
          Open dialog
        </Button>
      </DialogTrigger>
      <DialogContent className="max-w-sm">
        <DialogTitle>New task</DialogTitle>
        <AgentSelect label="Agent of the task" value="build" />
      </DialogContent>
    </Dialog>
  )
}

function LongSelect() {
  // Starts halfway down the list, so the popup has to bring a distant item into view. Numbers are
  // one-based: index 249 gives model-250, and the last index, 499, gives model-500.
  const [model, setModel] = useState('model-250')
  return (
    <Select value={model} onValueChange={setModel}>
      <SelectTrigger aria-label="Model" className="w-48">
        <SelectValue />
      </SelectTrigger>
      <SelectContent>
        {Array.from({ length: 500 }, (_, index) => (
          <SelectItem key={index} value={`model-${index + 1}`}>
            model-{index + 1}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
