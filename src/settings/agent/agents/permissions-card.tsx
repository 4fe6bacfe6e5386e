/*
 * Shows an agent's permissions as rows, one for each kind of action, and turns every click or
 * keystroke into a new rule list for the caller. The card collects the kinds: the default, the
 * known ones, one for each MCP server, and whatever else the rules name. A row works out from the
 * list what is chosen, what would hold without that choice, and which stricter rules the choice
 * puts out of force. The rules themselves are never kept here: they come in as a prop and go back
 * through edit or choose, so a row shows a change only once the caller hands the new list down.
 */
import { useEffect, useState } from 'react'
import { useMcpConfigStore } from '../../../config/catalogues/mcp-config-store'
import type { AgentPermissionRule } from '../../../contract/config'
import { formatList } from '../../../i18n/format-list'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { IconButton } from '../../../ui/icon-button'
import { Input } from '../../../ui/input'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import {
  addPattern,
  decideEffect,
  type Effect,
  effectOf,
  finishRules,
  isRefusedPattern,
  listActions,
  listOverruled,
  listPatterns,
  removePattern,
  type Rules,
  setEffect,
  setPatternEffect,
  typePattern,
} from './permission-rules'

/** OpenCode's own kinds of actions, with an example of what a rule can name. */
const knownActions = {
  read: '*.env',
  edit: 'docs/*',
  shell: 'git push *',
  external_directory: '/etc/*',
  webfetch: 'https://example.com/*',
  websearch: '',
  subagent: 'explore',
  skill: '',
} as const

type KnownAction = keyof typeof knownActions
/**
 * Looks at own keys only, so that a kind a user names "constructor" isn't taken for a known one.
 */
const isKnown = (action: string): action is KnownAction => Object.hasOwn(knownActions, action)

/**
 * The order in which the choices stand in each row, from the loosest to the strictest.
 */
const effects = ['allow', 'ask', 'deny'] as const

type PermissionsProps = {
  rules: Rules
  /** What holds where the agent says nothing. */
  inherited: readonly AgentPermissionRule[]
  directory: string | null
  /**
   * Takes a list with text that is still being typed, or with a pattern just added, which
   * finishRules leaves out while it is empty.
   */
  edit(rules: Rules): void
  /**
   * Takes a list after a finished decision: an effect picked, a pattern removed or a kind added.
   */
  choose(rules: Rules): void
}

/** What an agent may do. */
export function PermissionsCard({ directory, ...props }: PermissionsProps) {
  const { t } = useI18n()
  const { rules, choose } = props
  const servers = useMcpConfigStore((state) => state.getMcpServersForDirectory(directory))
  // An effect may return nothing but a cleanup function, hence the void. A change of directory
  // loads again.
  useEffect(() => void useMcpConfigStore.getState().loadMcpConfigs({ directory }), [directory])
  // One rule covers all actions that begin with the server's name: for a server "files" it is
  // "files_*", which fits "files_read".
  const serverActions = servers.map(({ name }) => `${name}_*`)
  // A kind that is taken back stays on the page until that is left.
  const [added, setAdded] = useState<readonly string[]>([])
  // A kind with a rule that was also added here is in both lists, and the set keeps it to one row.
  // Rules for a server that isn't in the list of servers get a plain row here, so they can still
  // be seen and changed.
  const others = [...new Set([...listActions(rules), ...added])].filter((action) => !isKnown(action) && !serverActions.includes(action))
  return (
    <SettingsCard
      title={t('settings.agents.page.section.toolPermissions')}
      description={t('settings.agents.page.permissionsEditor.sectionInfo')}
      settingsItem="agents.permissions"
    >
      <ActionRow action="*" label={t('settings.agents.page.permissionsEditor.defaultLabel')} {...props} />
      {Object.keys(knownActions)
        .filter(isKnown)
        .map((action) => (
          <ActionRow
            key={action}
            action={action}
            label={t(`settings.agents.page.permission.${action}`)}
            example={knownActions[action]}
            {...props}
          />
        ))}
      {servers.map(({ name }) => (
        <ActionRow key={name} action={`${name}_*`} label={t('settings.agents.page.permission.mcp', { name })} {...props} />
      ))}
      {others.map((action) => (
        <ActionRow key={action} action={action} label={action} {...props} />
      ))}
      <NewAction
        onAdd={(action) => {
          // A kind that has a row already is left alone, since setEffect would turn an existing
          // choice such as "deny" into "ask".
          if (isKnown(action) || serverActions.includes(action) || others.includes(action)) return
          // Without this the row would vanish as soon as its only rule is set back to "inherit",
          // because listActions finds kinds by their rules.
          setAdded([...added, action])
          choose(setEffect(rules, action, 'ask'))
        }}
      />
    </SettingsCard>
  )
}

type ActionRowProps = Omit<PermissionsProps, 'directory'> & { action: string; label: string; example?: string }

function ActionRow({ action, label, example = '', rules, inherited, edit, choose }: ActionRowProps) {
  const { t } = useI18n()
  // These are places in the full list, not in this row, because the functions that change a
  // pattern take them. They hold only for this very list: after a removal the later ones move up.
  const patterns = listPatterns(rules, action)
  const own = effectOf(rules, action)
  // What "inherit" would lead to: the row's own choice is left out, the agent's wider rules stay
  // in. With "* * = ask" inherited and "* * = allow" and "shell * = deny" as own rules, the shell
  // row names "allow".
  const usual = decideEffect([...inherited, ...setEffect(rules, action, null)], action)
  const nameOf = (effect: Effect) => t(`settings.agents.page.permissionsEditor.action.${effect}`)
  // Without an own choice nothing is overruled by this row. The inherited rules have to stand
  // first, as the last rule that fits decides, and finishing the own ones keeps half-typed
  // patterns out.
  const overruled = own === null ? [] : listOverruled([...inherited, ...finishRules(rules)], action)
  const describe = (rule: AgentPermissionRule) => {
    // The kind is named only where the row doesn't tell it: the default row writes "read *.env",
    // the read row just "*.env".
    const kind = rule.action === action || rule.action === '*' ? '' : `${rule.action} `
    return `${kind}${rule.resource} (${nameOf(rule.effect)})`
  }
  // A pattern's place serves as its key, not its text: a key that changed with each letter would
  // make a new field, and the cursor would be lost. The field shows the typed text as it is,
  // spaces included, since only finishRules trims it.
  return (
    <SettingsCardRow
      label={label}
      description={
        overruled.length > 0 && (
          <span className="wrap-anywhere text-warning">
            {t('settings.agents.page.permissionsEditor.overrules', { rules: formatList(overruled.map(describe)) })}
          </span>
        )
      }
      footer={
        patterns.length > 0 && (
          <ul className="flex flex-col gap-2">
            {patterns.map((index) => (
              <li key={index} className="flex flex-wrap items-center justify-end gap-2">
                <PatternField
                  name={t('settings.agents.page.permissionsEditor.patternAria', { name: label })}
                  example={example}
                  value={rules[index]!.typed ?? rules[index]!.resource}
                  isRefused={isRefusedPattern(rules[index]!)}
                  onChange={(typed) => edit(typePattern(rules, index, typed))}
                />
                <SettingsSegmentedControl
                  aria-label={t('settings.agents.page.permissionsEditor.patternActionAria', { name: label })}
                  value={rules[index]!.effect}
                  options={effects.map((effect) => ({ value: effect, label: nameOf(effect) }))}
                  onChange={(effect) => choose(setPatternEffect(rules, index, effect))}
                />
                <IconButton
                  icon="close"
                  label={t('settings.agents.page.permissionsEditor.actions.removeRuleAria')}
                  onClick={() => choose(removePattern(rules, index))}
                />
              </li>
            ))}
          </ul>
        )
      }
    >
      <span className="flex items-center gap-2">
        <SettingsSegmentedControl<Effect | 'inherit'>
          aria-label={label}
          value={own ?? 'inherit'}
          options={[
            { value: 'inherit', label: t('settings.agents.page.permissionsEditor.action.inherit', { action: nameOf(usual) }) },
            ...effects.map((effect) => ({ value: effect, label: nameOf(effect) })),
          ]}
          onChange={(effect) => choose(setEffect(rules, action, effect === 'inherit' ? null : effect))}
        />
        <IconButton
          icon="add"
          label={t('settings.agents.page.permissionsEditor.actions.addRule', { name: label })}
          // A new rule for single things has to say which kind they are.
          className={action === '*' ? 'invisible' : undefined}
          onClick={() => edit(addPattern(rules, action))}
        />
      </span>
    </SettingsCardRow>
  )
}

type PatternFieldProps = { name: string; example: string; value: string; isRefused: boolean; onChange(value: string): void }

function PatternField({ name, example, value, isRefused, onChange }: PatternFieldProps) {
  const { t } = useI18n()
  // A field that appears empty takes the focus, so a pattern just added can be typed at once.
  // Kinds with an empty example, such as websearch, get no placeholder.
  return (
    <span className="flex min-w-0 flex-[1_1_12rem] flex-col gap-1">
      <Input
        value={value}
        aria-label={name}
        aria-invalid={isRefused}
        autoFocus={value === ''}
        placeholder={example && t('settings.agents.page.permissionsEditor.patternPlaceholder', { example })}
        className="font-mono text-code"
        onChange={(event) => onChange(event.target.value)}
      />
      {isRefused && (
        <span role="alert" className="text-meta text-error">
          {t('settings.agents.page.permissionsEditor.everything')}
        </span>
      )}
    </span>
  )
}

function NewAction({ onAdd }: { onAdd(action: string): void }) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const action = text.trim()
  return (
    <form
      className="flex items-center gap-2 px-3.5 py-2.5"
      onSubmit={(event) => {
        event.preventDefault()
        // The same condition disables the button. "*" is refused because the default row already
        // stands for it.
        if (!action || action === '*') return
        onAdd(action)
        // The field is emptied also when the kind had a row already and onAdd did nothing.
        setText('')
      }}
    >
      <Input
        value={text}
        aria-label={t('settings.agents.page.permissionsEditor.customKeyPlaceholder')}
        placeholder={t('settings.agents.page.permissionsEditor.customKeyPlaceholder')}
        onChange={(event) => setText(event.target.value)}
      />
      <Button type="submit" variant="outline" disabled={!action || action === '*'}>
        {t('settings.agents.page.permissionsEditor.actions.addKey')}
      </Button>
    </form>
  )
}
