/*
 * Describes one agent in two tables: its settings first, then what it may do with edits, the shell
 * and web fetches. All of it is read from the record passed in, and the permission rules are
 * boiled down to one word that picks both the icon and the text. Without an agent a short notice
 * takes the place of the tables.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { AgentRecord } from '../../../runtime/opencode/records'
import { Icon } from '../../../ui/icons/icon'
import { FactTable } from '../models/model-facts'
import { summarizePermission } from './agent-permissions'

/**
 * Needs a key for each summary that `summarizePermission` can return, since the result is used as
 * the index. 'custom' looks like 'ask'; only the text beside it differs.
 */
const permissionIcons = {
  allow: { name: 'checkbox-circle', className: 'size-3.5 text-success' },
  deny: { name: 'close-circle', className: 'size-3.5 text-error' },
  ask: { name: 'question', className: 'size-3.5 text-warning' },
  custom: { name: 'question', className: 'size-3.5 text-warning' },
} as const

export function AgentFacts({ agent }: { agent: AgentRecord | undefined }) {
  const { t } = useI18n()
  if (!agent) return t('chat.modelControls.noAgentSelected')
  const { description, mode, model, request, permissions = [], system } = agent
  // Lets only numbers through, so a temperature of 0 is shown as '0', while a missing value or a
  // string gives undefined.
  const setting = (name: string) => (typeof request?.body?.[name] === 'number' ? String(request.body[name]) : undefined)
  const permission = (action: string) => {
    // The last matching rule decides. If everything is allowed and a later rule denies 'edit' on
    // '*', edits show 'deny' and web fetches 'allow'. With no matching rule it is 'ask', and a
    // last rule limited to certain resources gives 'custom'.
    const summary = summarizePermission(permissions, action)
    return (
      <>
        <Icon {...permissionIcons[summary]} />
        {t(`chat.modelControls.permissionLabel.${summary}`)}
      </>
    )
  }
  return (
    <div className="flex min-w-48 flex-col gap-2 py-1">
      {description && (
        <p className="line-clamp-6">
          <bdi>{description}</bdi>
        </p>
      )}
      <FactTable
        facts={[
          [t('chat.modelControls.mode'), t(`chat.modelControls.modeValue.${mode ?? 'none'}`)],
          [
            t('chat.modelControls.model'),
            model && (
              <bdi>
                {model.providerID} / {model.id}
              </bdi>
            ),
          ],
          [t('chat.modelControls.temperature'), setting('temperature')],
          [t('chat.modelControls.topP'), setting('top_p')],
          [
            t('chat.modelControls.customPrompt'),
            system?.trim() && <Icon name="check" aria-label={t('chat.modelControls.customPrompt')} className="size-3.5" />,
          ],
        ]}
      />
      <p className="font-medium">{t('chat.modelControls.permissions')}</p>
      <FactTable
        facts={[
          [t('chat.modelControls.edit'), permission('edit')],
          [t('chat.modelControls.bash'), permission('shell')],
          [t('chat.modelControls.webFetch'), permission('webfetch')],
        ]}
      />
    </div>
  )
}
