import { useEffect, useEffectEvent, useState } from 'react'
import { AgentSelector } from '../../chat/pickers/agent-selector'
import { ModelSelector } from '../../chat/pickers/model-selector'
import { VariantChipSelector } from '../../chat/pickers/variant-chip-selector'
import { isPrimaryAgentMode } from '../../config/agent-labels'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import type { SelectedModel } from '../../config/directory-config'
import { findProviderModel, modelThinkingVariants } from '../../config/models/provider-records'
import { useI18n } from '../../i18n/i18n-provider'
import { parseModelReference } from '../../runtime/opencode/model-reference'
import { captureRuntime } from '../../runtime/runtime-guard'
import { resolveProjectColor } from '../../sessions/projects/project-appearance'
import { ProjectColorChoices, ProjectImageChoice, ProjectSymbolChoices } from '../../sessions/projects/project-look-choices'
import { projectDisplayName, type ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore, type ProjectMetaPatch } from '../../sessions/projects/projects-store'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { fieldWidth } from '../kit/field-width'
import { PreferenceCard, SettingsCardRow } from '../preferences/preference-section'
import { defaultsSection, lookSection } from './project-tabs'

type ProjectProps = { project: ProjectRecord }

const change = ({ id }: ProjectRecord, patch: ProjectMetaPatch) => useProjectsStore.getState().updateProjectMeta(id, patch)

export function ProjectGeneral({ project }: ProjectProps) {
  const { t } = useI18n()
  const { icon, iconImage } = project
  const label = project.label ?? projectDisplayName(project.path)
  return (
    <>
      <PreferenceCard
        section={lookSection}
        own={{
          'projects.name': (
            <SettingsCardRow key="name" label={t('sessions.sidebar.projectEdit.name')} settingsItem="projects.name">
              <NameField project={project} />
            </SettingsCardRow>
          ),
          'projects.color': (
            <SettingsCardRow key="color" label={t('sessions.sidebar.projectEdit.color')} settingsItem="projects.color">
              <ProjectColorChoices color={resolveProjectColor(project.color)} onChange={(color) => change(project, { color })} />
            </SettingsCardRow>
          ),
          'projects.icon': (
            <SettingsCardRow
              key="icon"
              label={t('sessions.sidebar.projectEdit.icon')}
              description={iconImage && t('settings.projects.look.iconHidden')}
              settingsItem="projects.icon"
              isMuted={Boolean(iconImage)}
            >
              <div className="max-w-56 pointer-coarse:max-w-none">
                <ProjectSymbolChoices icon={icon} label={label} onChange={(next) => change(project, { icon: next })} />
              </div>
            </SettingsCardRow>
          ),
          'projects.image': (
            <SettingsCardRow
              key="image"
              label={t('sessions.sidebar.projectEdit.image')}
              description={t('sessions.sidebar.projectEdit.image.hint')}
              settingsItem="projects.image"
            >
              <ProjectImageChoice project={project} />
            </SettingsCardRow>
          ),
        }}
      />
      <PreferenceCard
        section={defaultsSection}
        own={{
          'projects.default-model': <ModelRow key="model" project={project} />,
          'projects.default-thinking': <ThinkingRow key="thinking" project={project} />,
          'projects.default-agent': <AgentRow key="agent" project={project} />,
        }}
      />
    </>
  )
}

/** So long after the last letter a name is saved. */
const pause = 800

function NameField({ project }: ProjectProps) {
  const { t } = useI18n()
  const name = project.label ?? projectDisplayName(project.path)
  const [draft, setDraft] = useState<string | null>(null)
  const [runtime] = useState(captureRuntime)
  const save = () => {
    const label = draft?.trim()
    if (label && label !== name && runtime.isCurrent()) change(project, { label })
  }
  const saveTyped = useEffectEvent(save)
  useEffect(() => {
    const timer = setTimeout(saveTyped, pause)
    return () => clearTimeout(timer)
  }, [draft])
  // The settings may be closed within the pause.
  useEffect(() => () => saveTyped(), [])
  return (
    <Input
      aria-label={t('sessions.sidebar.projectEdit.name')}
      value={draft ?? name}
      className={fieldWidth}
      onChange={(event) => setDraft(event.target.value)}
      onBlur={() => {
        save()
        setDraft(null)
      }}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !isImeComposing(event)) event.currentTarget.blur()
      }}
    />
  )
}

function modelOf({ defaultModel }: ProjectRecord): SelectedModel {
  const { providerID: providerId = '', modelID: modelId = '' } = parseModelReference(defaultModel ?? '') ?? {}
  return { providerId, modelId }
}

function ModelRow({ project }: ProjectProps) {
  const { t } = useI18n()
  const label = t('settings.morvalen.defaults.field.defaultModel')
  const { providerId, modelId } = modelOf(project)
  const choose = (defaultModel: string | null) => change(project, { defaultModel, defaultVariant: null })
  return (
    <SettingsCardRow label={label} settingsItem="projects.default-model">
      {modelId && <IconButton icon="close" label={t('settings.morvalen.defaults.actions.clear')} onClick={() => choose(null)} />}
      <ModelSelector
        aria-label={label}
        providerId={providerId}
        modelId={modelId}
        directory={project.path}
        onChange={(provider, model) => choose(`${provider}/${model}`)}
      />
    </SettingsCardRow>
  )
}

function ThinkingRow({ project }: ProjectProps) {
  const { t } = useI18n()
  const { providerId, modelId } = modelOf(project)
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, project.path))
  const variants = modelThinkingVariants(findProviderModel(providers, providerId, modelId))
  const label = t('settings.morvalen.defaults.field.defaultThinking')
  return (
    <SettingsCardRow label={label} settingsItem="projects.default-thinking" isMuted={variants.length === 0}>
      <VariantChipSelector
        aria-label={label}
        value={project.defaultVariant ?? ''}
        options={variants}
        disabled={variants.length === 0}
        onChange={(variant) => change(project, { defaultVariant: variant || null })}
      />
    </SettingsCardRow>
  )
}

function AgentRow({ project }: ProjectProps) {
  const { t } = useI18n()
  const label = t('settings.morvalen.defaults.field.defaultAgent')
  return (
    <SettingsCardRow label={label} settingsItem="projects.default-agent">
      <AgentSelector
        aria-label={label}
        agentName={project.defaultAgent ?? ''}
        directory={project.path}
        filter={({ mode }) => isPrimaryAgentMode(mode)}
        onChange={(agent) => change(project, { defaultAgent: agent || null })}
      />
    </SettingsCardRow>
  )
}
