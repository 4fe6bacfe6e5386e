/*
 * Shows a settings card with typical rows, and a second card with number fields under different
 * rules. Values live in the local state of each section and are lost when it unmounts, so nothing
 * here is saved as a real setting. Most controls are controlled, taking a value and a setter,
 * while the sound select manages itself from a default. The number fields differ mainly in whether
 * they may be empty and in what limits they have.
 */
import { useState } from 'react'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { Button } from '../../ui/button'
import { NumberInput } from '../../ui/number-input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { SettingsInfoTooltip } from '../../ui/settings/settings-info-tooltip'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { ToggleSwitch } from '../../ui/toggle-switch'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Settings',
  sections: [
    { title: 'A page', render: Page },
    { title: 'Numbers', render: Numbers },
  ],
}

function Page() {
  // Must match the value of one of the options given to the segmented control. 'dense' is among
  // them but disabled, so it can be seen with its tooltip and not chosen.
  const [density, setDensity] = useState('comfortable')
  const [isOn, setOn] = useState(true)
  // The keyboard row passes an element as its label, with a tooltip inside, so the switch gets its
  // accessible name separately as plain text. Keep the two wordings the same when editing either.
  return (
    <div className="max-w-2xl">
      <SettingsCard
        title="Notifications"
        description="Morvalen tells you when a session is done or waits for you."
        headerEnd={
          <Button variant="outline" size="sm">
            Send a test
          </Button>
        }
      >
        <SettingsCardRow label="Sound" description="Played once for each session">
          <Select defaultValue="Chime">
            <SelectTrigger aria-label="Sound">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              <SelectItem value="Chime">Chime</SelectItem>
              <SelectItem value="Knock">Knock</SelectItem>
            </SelectContent>
          </Select>
        </SettingsCardRow>
        <SettingsCardRow
          label={
            <span className="flex items-center gap-1.5">
              When I am at the keyboard
              <SettingsInfoTooltip>Also counts while the window is hidden.</SettingsInfoTooltip>
            </span>
          }
        >
          <ToggleSwitch checked={isOn} onCheckedChange={setOn} aria-label="When I am at the keyboard" />
        </SettingsCardRow>
        <SettingsCardRow label="Density">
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
        </SettingsCardRow>
      </SettingsCard>
    </div>
  )
}

function Numbers() {
  // Kept between 8 and 32 by the field. The type allows null to match the setter's use in the
  // rows, though the font size row passes no onClear.
  const [size, setSize] = useState<number | null>(13)
  // A plain number, so this field has no empty state to store. With a step of 50,000, one step up
  // from 200,000 gives 250,000, within the limits of 1,000 and 100,000,000. It is also the one
  // field that asks for outside values to be held back while it has focus.
  const [budget, setBudget] = useState(200_000)
  // Null means that the field is empty, and it starts that way. Clearing goes through onClear,
  // which puts null back, while numbers arrive through onValueChange. The fallback of 30 is handed
  // to the field and is not stored here by itself. There is a minimum of 1 and no maximum.
  const [limit, setLimit] = useState<number | null>(null)
  // The “Fixed” row always shows 4, because its value is a constant. Its handler is the font size
  // setter, given only to satisfy the prop while the field is disabled, so enabling the field
  // would need a state of its own.
  return (
    <div className="max-w-md">
      <SettingsCard>
        <SettingsCardRow label="Font size">
          <NumberInput aria-label="Font size" value={size} onValueChange={setSize} min={8} max={32} />
        </SettingsCardRow>
        <SettingsCardRow label="Budget in tokens" description="Taken when you leave the field">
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
        </SettingsCardRow>
        <SettingsCardRow label="Days to keep" description="May be empty">
          <NumberInput
            aria-label="Days to keep"
            value={limit}
            onValueChange={setLimit}
            onClear={() => setLimit(null)}
            fallbackValue={30}
            min={1}
          />
        </SettingsCardRow>
        <SettingsCardRow label="Fixed">
          <NumberInput aria-label="Fixed" value={4} onValueChange={setSize} disabled />
        </SettingsCardRow>
      </SettingsCard>
    </div>
  )
}
