import { useState } from 'react'
import { useRoutingStore } from '../../../config/models/routing-store'
import type { ClassifierSource, ClassifierState } from '../../../contract/routing'
import { formatList } from '../../../i18n/format-list'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { reportSettingsSaveState } from '../../../runtime/settings/settings-record'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { LinkButton } from '../../../ui/link-button'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { ChoiceRow } from '../kit/fields/choice-row'
import { ClassifierTestButton } from './classifier-test'
import { CustomClassifierEndpointForm } from './endpoint-form'

type Source = ClassifierSource | 'off'

/** The sources that the server can ask. It has no address for the others. */
export const sourceNames: { [Name in Source]?: TranslationKey } = {
  off: 'settings.classification.source.off.name',
  'zen-key': 'settings.classification.source.zenKey.name',
  openrouter: 'settings.classification.source.openrouter.name',
  vercel: 'settings.classification.source.vercel.name',
  custom: 'settings.classification.source.custom.name',
}

/** Who sorts the messages and judges requests. */
export function ClassifierCard() {
  const { t } = useI18n()
  const classifier = useRoutingStore((state) => state.classifier)
  const isGoverned = useRoutingStore((state) => state.enterpriseMode)
  const endpoint = useRoutingStore((state) => state.customEndpoint)
  const [isEditing, setEditing] = useState(false)
  if (!classifier) return null

  const isUsable = (id: Source) => id === 'off' || classifier.sources.some((source) => source.id === id && source.usable)
  const isOffered = (id: Source) => {
    if (id === 'off' || id === classifier.selected) return true
    // An own endpoint would be one more service that messages go to. Those that are connected are for the organization to decide on.
    return id === 'custom' ? !isGoverned || endpoint?.pinned === true : isUsable(id)
  }
  const offered = (Object.keys(sourceNames) as Source[]).filter(isOffered)
  const missing = (Object.keys(sourceNames) as Source[]).filter((id) => !isOffered(id))
  const title = t('settings.classification.kesh.title')
  const choice = (id: Source) => ({
    name: t(sourceNames[id]!),
    isChosen: classifier.selected === id,
    isDisabled: !isUsable(id),
    onChoose: () => void chooseSource(id),
  })
  return (
    <SettingsCard title={title} description={t('settings.classification.kesh.info')} settingsItem="providers.classification">
      <div role="radiogroup" aria-label={title} className="divide-y divide-border">
        {offered.map((id) => {
          if (id !== 'custom') return <ChoiceRow key={id} {...choice(id)} description={t(describeSource(id, isUsable(id)))} />
          const { pinned = false, model = '', url = '' } = endpoint ?? {}
          const text = endpoint ? 'settings.classification.source.custom.description' : 'settings.classification.source.custom.missing'
          return (
            <ChoiceRow
              key={id}
              {...choice(id)}
              description={t(pinned ? 'settings.classification.custom.pinned' : text, { model, url })}
              footer={isEditing && <CustomClassifierEndpointForm onClose={() => setEditing(false)} />}
            >
              {!pinned && !isEditing && !isGoverned && (
                <Button variant="outline" size="sm" onClick={() => setEditing(true)}>
                  {t(endpoint ? 'settings.classification.source.custom.change' : 'settings.classification.source.custom.setUp')}
                </Button>
              )}
            </ChoiceRow>
          )
        })}
      </div>
      {!isGoverned && missing.length > 0 && <MoreSources names={formatList(missing.map((id) => t(sourceNames[id]!)))} />}
      {classifier.selected !== 'off' && (
        <SettingsCardRow label={t('settings.classification.test.label')} description={<ClassifierStatus classifier={classifier} />}>
          <ClassifierTestButton disabled={!classifier.effective} />
        </SettingsCardRow>
      )}
    </SettingsCard>
  )
}

function describeSource(id: Source, isUsable: boolean): TranslationKey {
  if (id === 'off') return 'settings.classification.source.off.description'
  return isUsable ? 'settings.classification.source.provider.description' : 'settings.classification.source.provider.missing'
}

/** The others that could do it. */
function MoreSources({ names }: { names: string }) {
  const { t } = useI18n()
  return (
    <p className="px-3.5 py-2.5 text-meta text-muted-foreground">
      {t('settings.classification.source.more', { names })}{' '}
      <LinkButton onClick={() => useUIStore.getState().setSettingsPage('providers')}>
        {t('settings.classification.source.openProvider')}
      </LinkButton>
    </p>
  )
}

function ClassifierStatus({ classifier: { selected, effective } }: { classifier: ClassifierState }) {
  const { t } = useI18n()
  if (effective === selected) return t('settings.classification.test.description')
  const provider = effective && sourceNames[effective]
  return provider ? t('settings.classification.status.fallback', { provider: t(provider) }) : t('settings.classification.status.none')
}

async function chooseSource(source: Source): Promise<void> {
  reportSettingsSaveState('saving')
  await useRoutingStore
    .getState()
    .setClassifierSource(source)
    .then(
      () => reportSettingsSaveState('saved'),
      () => reportSettingsSaveState('error'),
    )
}
