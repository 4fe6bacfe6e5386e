import { useState } from 'react'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { NumberInput } from '../../ui/number-input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { SettingsCheckboxRow, SettingsRadio, SettingsRadioRow } from '../../ui/settings/settings-choice-row'
import { SettingsField, SettingsRow } from '../../ui/settings/settings-row'
import { SettingsGroup, SettingsSection } from '../../ui/settings/settings-section'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { ToggleSwitch } from '../../ui/toggle-switch'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Settings',
  sections: [
    { title: 'A page', render: Page },
    { title: 'Checkboxes', render: Checkboxes },
    { title: 'One of several', render: Choices },
    { title: 'Numbers', render: Numbers },
  ],
}

/** Pages of the settings are size containers: their rows stack where they are narrow. */
function Page() {
  const [density, setDensity] = useState('comfortable')
  const [isOn, setOn] = useState(true)
  return (
    <div className="@container max-w-2xl">
      <SettingsSection
        title="Notifications"
        description="Morvalen tells you when a session is done or waits for you."
        info="Notifications come from this device. Others have settings of their own."
        titleAccessory={<StatusBadge tone="success">On</StatusBadge>}
        headerAction={
          <Button variant="outline" size="sm">
            Send a test
          </Button>
        }
        divider={false}
        settingsItem="gallery.notifications"
      >
        <SettingsRow label="Sound" description="Played once for each session" settingsItem="gallery.sound">
          <Select defaultValue="Chime">
            <SelectTrigger aria-label="Sound">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              <SelectItem value="Chime">Chime</SelectItem>
              <SelectItem value="Knock">Knock</SelectItem>
            </SelectContent>
          </Select>
        </SettingsRow>
        <SettingsRow label="When I am at the keyboard" info="Also counts while the window is hidden.">
          <ToggleSwitch checked={isOn} onCheckedChange={setOn} aria-label="When I am at the keyboard" />
        </SettingsRow>
        <SettingsRow label="Density" alignEnd={false}>
          <SettingsSegmentedControl
            aria-label="Density"
            value={density}
            onChange={setDensity}
            options={[
              { value: 'comfortable', label: 'Comfortable' },
              { value: 'compact', label: 'Compact', tooltip: 'More rows, smaller gaps' },
              { value: 'dense', label: 'Dense', disabled: true, tooltip: 'Needs a larger window' },
            ]}
          />
        </SettingsRow>
      </SettingsSection>
      <SettingsSection title="Projects">
        <SettingsGroup title="New projects" description="Where they begin" info="Existing projects stay where they are.">
          <SettingsField label="Folder" description="A folder of its own is made in here.">
            <Input aria-label="Folder" dir="ltr" defaultValue="/home/ada/projects" />
            <Button variant="outline" size="default">
              Choose
            </Button>
          </SettingsField>
          <SettingsField label="Branch" description="Leave it empty for the repository’s own." descriptionPlacement="after">
            <Input aria-label="Branch" placeholder="main" />
          </SettingsField>
        </SettingsGroup>
      </SettingsSection>
    </div>
  )
}

function Checkboxes() {
  const [isOn, setOn] = useState(true)
  return (
    <div className="flex max-w-md flex-col gap-3">
      <SettingsCheckboxRow checked={isOn} onChange={setOn} label="Show hidden files" />
      <SettingsCheckboxRow
        checked={isOn}
        onChange={setOn}
        label="Save files by themselves"
        description="A moment after the last change, and when you leave a file."
        info="Files that fail a check are saved too."
        settingsItem="gallery.auto-save"
        footer={
          isOn && (
            <Button variant="outline" size="sm">
              Choose exceptions
            </Button>
          )
        }
      />
      <SettingsCheckboxRow
        checked={!isOn}
        onChange={(checked) => setOn(!checked)}
        label="Sync with other devices"
        labelAccessory={<StatusBadge tone="info">New</StatusBadge>}
      />
      <SettingsCheckboxRow
        checked
        disabled
        onChange={setOn}
        label="Keep a copy on this device"
        description="Your organisation decides this."
      />
    </div>
  )
}

function Choices() {
  const [mode, setMode] = useState('ask')
  return (
    <div className="flex max-w-md flex-col gap-3">
      <SettingsRadioRow selected={mode === 'ask'} onSelect={() => setMode('ask')} label="Ask first" description="Before every command" />
      <SettingsRadioRow selected={mode === 'auto'} onSelect={() => setMode('auto')} label="Allow in this project" />
      <SettingsRadioRow selected={mode === 'all'} onSelect={() => setMode('all')} label="Allow everywhere" disabled />
      <div className="flex items-center gap-4">
        <SettingsRadio checked={mode === 'ask'} onChange={() => setMode('ask')} ariaLabel="Ask" />
        <SettingsRadio checked={mode === 'auto'} onChange={() => setMode('auto')} ariaLabel="Allow" />
        <SettingsRadio checked disabled onChange={() => {}} ariaLabel="Fixed" />
      </div>
    </div>
  )
}

function Numbers() {
  const [size, setSize] = useState<number | null>(13)
  const [budget, setBudget] = useState(200_000)
  const [limit, setLimit] = useState<number | null>(null)
  return (
    <div className="@container flex max-w-md flex-col gap-3">
      <SettingsRow label="Font size">
        <NumberInput aria-label="Font size" value={size} onValueChange={setSize} min={8} max={32} />
      </SettingsRow>
      <SettingsRow label="Budget in tokens" description="Taken when you leave the field">
        <NumberInput
          aria-label="Budget in tokens"
          className="w-24"
          value={budget}
          onValueChange={setBudget}
          min={1000}
          max={100_000_000}
          step={50_000}
          deferExternalValueWhileFocused
        />
      </SettingsRow>
      <SettingsRow label="Days to keep" description="May be empty">
        <NumberInput
          aria-label="Days to keep"
          value={limit}
          onValueChange={setLimit}
          onClear={() => setLimit(null)}
          fallbackValue={30}
          min={1}
        />
      </SettingsRow>
      <SettingsRow label="Fixed">
        <NumberInput aria-label="Fixed" value={4} onValueChange={setSize} disabled />
      </SettingsRow>
    </div>
  )
}
