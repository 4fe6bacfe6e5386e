import { useId } from 'react'
import { type McpServerDraft, mcpProtocols } from '../../../config/catalogues/mcp-servers'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import type { ProjectRecord } from '../../../sessions/projects/project-records'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../../ui/collapsible'
import { Icon } from '../../../ui/icons/icon'
import { Input } from '../../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { fieldWidth } from '../../../kit/settings/field-width'
import { SecretField } from '../../../kit/settings/secret-field'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { ScopeChoice } from '../kit/fields/scope-choice'
import { McpCommandEditor } from './command-editor'
import { KeyValueListEditor } from './key-value-list-editor'

type FormProps = { values: McpServerDraft; edit: (changes: Partial<McpServerDraft>) => void }

/** `isNew`: the name can still be chosen. `project`: the one that it can be kept in. */
export function McpForm({ values, project, edit, isNew = false }: FormProps & { project: ProjectRecord | null; isNew?: boolean }) {
  const { t } = useI18n()
  const { type, scope, disabled } = values
  const enabledId = useId()
  const isLocal = type === 'local'
  const isShared = scope === 'project'
  return (
    <div>
      <SettingsCard title={t('settings.mcp.page.section.server')} settingsItem="mcp.server">
        {isNew && (
          <SettingsCardRow label={t('settings.mcp.page.field.name')} description={t('settings.mcp.page.field.nameInfo')}>
            <Input
              aria-label={t('settings.mcp.page.field.name')}
              value={values.name}
              className={fieldWidth}
              onChange={(event) => edit({ name: event.target.value })}
            />
          </SettingsCardRow>
        )}
        <SettingsCardRow
          label={t('settings.mcp.page.field.type')}
          footer={
            isLocal ? (
              <McpCommandEditor
                aria-label={t('settings.mcp.page.field.command')}
                value={values.command}
                onChange={(command) => edit({ command })}
                onDetectUrl={(url) => edit({ type: 'remote', url, command: [] })}
              />
            ) : (
              <Input
                type="url"
                dir="ltr"
                aria-label={t('settings.mcp.page.field.url')}
                placeholder="https://mcp.example.com"
                value={values.url}
                onChange={(event) => edit({ url: event.target.value })}
              />
            )
          }
          description={isLocal ? t('settings.mcp.page.field.commandInfo') : undefined}
        >
          <SettingsSegmentedControl
            aria-label={t('settings.mcp.page.field.type')}
            value={type}
            options={(['local', 'remote'] as const).map((value) => ({ value, label: t(`settings.mcp.page.field.type.${value}`) }))}
            onChange={(next) => edit({ type: next })}
          />
        </SettingsCardRow>
        <ScopeChoice
          value={scope}
          own="user"
          project={project}
          onChange={(next, projectPath) => edit({ scope: next, ...(isNew && { projectPath }) })}
        />
        <SettingsCardRow label={t('settings.mcp.page.field.enabled')} labelId={enabledId}>
          <ToggleSwitch aria-labelledby={enabledId} checked={!disabled} onCheckedChange={(isOn) => edit({ disabled: !isOn })} />
        </SettingsCardRow>
      </SettingsCard>
      {isLocal ? (
        <SettingsCard title={t('settings.mcp.page.section.environment')}>
          <KeyValueListEditor
            value={values.environment}
            keyPlaceholder="API_KEY"
            canPasteEnv
            isShared={isShared}
            onChange={(environment) => edit({ environment })}
          />
        </SettingsCard>
      ) : (
        <SettingsCard title={t('settings.mcp.page.section.headers')} description={t('settings.mcp.page.section.headersInfo')}>
          <KeyValueListEditor
            value={values.headers}
            keyPlaceholder="Authorization"
            isShared={isShared}
            onChange={(headers) => edit({ headers })}
          />
        </SettingsCard>
      )}
      <MoreFields values={values} edit={edit} />
    </div>
  )
}

type TextField = { [Field in keyof McpServerDraft]: McpServerDraft[Field] extends string ? Field : never }[keyof McpServerDraft]

const oauthFields = [
  'oauthClientId',
  'oauthClientSecret',
  'oauthScope',
  'oauthRedirectUri',
  'oauthCallbackPort',
  'oauthAuthServerMetadataUrl',
] as const satisfies TextField[]
const timeoutFields = ['timeoutStartup', 'timeoutCatalog', 'timeoutExecution'] as const satisfies TextField[]

/** What hardly anybody needs. */
function MoreFields({ values, edit }: FormProps) {
  const { t } = useI18n()
  const isRemote = values.type === 'remote'
  const nameProtocol = (protocol: string) => {
    if (protocol === 'legacy') return t('settings.mcp.page.field.codemode.default')
    return protocol === 'auto' ? t('settings.mcp.page.field.protocol.auto') : protocol
  }
  return (
    <Collapsible className="pt-7">
      <CollapsibleTrigger className="group w-auto justify-start gap-1 font-semibold">
        <Icon
          name="arrow-right-s"
          className="text-muted-foreground group-data-panel-open:rotate-90 rtl:-scale-x-100 rtl:group-data-panel-open:scale-x-100"
        />
        {t('settings.mcp.page.section.more')}
      </CollapsibleTrigger>
      <CollapsibleContent className="pt-2.5">
        <SettingsCard>
          {isRemote && <OAuthRows values={values} edit={edit} />}
          {timeoutFields
            .filter((field) => !isRemote || field !== 'timeoutStartup')
            .map((field) => (
              <TextRow key={field} field={field} values={values} edit={edit} unit="settings.mcp.page.field.milliseconds" />
            ))}
          <SettingsCardRow label={t('settings.mcp.page.field.codemode')}>
            <SettingsSegmentedControl
              aria-label={t('settings.mcp.page.field.codemode')}
              value={values.codemode}
              options={(['default', 'on', 'off'] as const).map((value) => ({
                value,
                label: t(`settings.mcp.page.field.codemode.${value}`),
              }))}
              onChange={(codemode) => edit({ codemode })}
            />
          </SettingsCardRow>
          <SettingsCardRow label={t('settings.mcp.page.field.protocol')}>
            <Select value={values.protocol} onValueChange={(protocol) => edit({ protocol: String(protocol) })}>
              <SelectTrigger aria-label={t('settings.mcp.page.field.protocol')} className={fieldWidth}>
                <SelectValue>{nameProtocol(values.protocol)}</SelectValue>
              </SelectTrigger>
              <SelectContent>
                {['legacy', ...mcpProtocols].map((protocol) => (
                  <SelectItem key={protocol} value={protocol}>
                    {nameProtocol(protocol)}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          </SettingsCardRow>
        </SettingsCard>
      </CollapsibleContent>
    </Collapsible>
  )
}

function OAuthRows({ values, edit }: FormProps) {
  const { t } = useI18n()
  const labelId = useId()
  return (
    <>
      <SettingsCardRow label={t('settings.mcp.page.field.oauth')} description={t('settings.mcp.page.field.oauthInfo')} labelId={labelId}>
        <ToggleSwitch aria-labelledby={labelId} checked={values.oauthEnabled} onCheckedChange={(oauthEnabled) => edit({ oauthEnabled })} />
      </SettingsCardRow>
      {values.oauthEnabled && oauthFields.map((field) => <TextRow key={field} field={field} values={values} edit={edit} />)}
    </>
  )
}

type TextRowProps = FormProps & { field: (typeof oauthFields)[number] | (typeof timeoutFields)[number]; unit?: TranslationKey }

function TextRow({ field, unit, values, edit }: TextRowProps) {
  const { t } = useI18n()
  const label = t(`settings.mcp.page.field.${field}`)
  const isNumber = unit !== undefined || field === 'oauthCallbackPort'
  const Field = field === 'oauthClientSecret' ? SecretField : Input
  return (
    <SettingsCardRow label={label}>
      <span className={isNumber ? 'flex items-center gap-2' : fieldWidth}>
        <Field
          dir="ltr"
          aria-label={label}
          inputMode={isNumber ? 'numeric' : undefined}
          placeholder={t('settings.mcp.page.field.automatic')}
          value={values[field]}
          className={isNumber ? 'w-28' : undefined}
          onChange={(event: { target: { value: string } }) => edit({ [field]: event.target.value })}
        />
        {unit && <span className="text-meta text-muted-foreground">{t(unit)}</span>}
      </span>
    </SettingsCardRow>
  )
}
