/*
 * Supplies the destination part of an install form. A fixed table maps each location id, such as
 * 'user.agents', to a scope and a source. The dropdown works with the ids alone, and a form that
 * holds the chosen id looks the pair up in the table. The ids also complete the translation keys,
 * so a new entry needs a text and a hint under its own id.
 */
import { type ReactNode, useId } from 'react'
import type { ConfigScope, SkillSource } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { Icon } from '../../../ui/icons/icon'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'

type SkillLocation = { scope: ConfigScope; source: Extract<SkillSource, 'opencode' | 'agents'> }

/** Where a skill can be installed. */
export const skillLocations = {
  'user.opencode': { scope: 'user', source: 'opencode' },
  'project.opencode': { scope: 'project', source: 'opencode' },
  'user.agents': { scope: 'user', source: 'agents' },
  'project.agents': { scope: 'project', source: 'agents' },
} as const satisfies Record<string, SkillLocation>

export type SkillLocationId = keyof typeof skillLocations
/**
 * Object.keys gives plain strings, hence the cast. The order of the table is the order of the
 * choices in the list.
 */
const skillLocationIds = Object.keys(skillLocations) as SkillLocationId[]

/**
 * The children are a function so that the generated id can reach the control inside, which takes
 * its accessible name from the caption through aria-labelledby.
 */
export function InstallField({ label, children }: { label: string; children(labelId: string): ReactNode }) {
  const labelId = useId()
  return (
    <div className="flex flex-col gap-1.5">
      <span id={labelId} className="text-ui font-medium">
        {label}
      </span>
      {children(labelId)}
    </div>
  )
}

type LocationFieldProps = { value: SkillLocationId; disabled: boolean; onChange(value: SkillLocationId): void }

export function LocationField({ value, disabled, onChange }: LocationFieldProps) {
  const { t } = useI18n()
  // Serves both the closed trigger and the rows of the list, so a choice looks the same in both.
  // The rows add their hint below it.
  const label = (id: SkillLocationId) => (
    <span className="flex min-w-0 items-center gap-2">
      <Icon name={skillLocations[id].scope === 'user' ? 'user' : 'folder'} className="text-muted-foreground" />
      <span className="truncate">{t(`settings.skills.catalog.installSkill.location.${id}`)}</span>
    </span>
  )
  return (
    <InstallField label={t('settings.skills.catalog.installSkill.field.destination')}>
      {(labelId) => (
        <Select value={value} disabled={disabled} onValueChange={(id) => onChange(id as SkillLocationId)}>
          <SelectTrigger aria-labelledby={labelId} className="w-full">
            <SelectValue>{label(value)}</SelectValue>
          </SelectTrigger>
          <SelectContent>
            {skillLocationIds.map((id) => (
              <SelectItem key={id} value={id}>
                <span className="flex min-w-0 flex-col py-1">
                  {label(id)}
                  <span className="ps-6 text-meta text-muted-foreground">
                    {t(`settings.skills.catalog.installSkill.location.${id}.hint`)}
                  </span>
                </span>
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
    </InstallField>
  )
}
