/*
 * Builds the general tab from three cards: look, session defaults and the shared plans folder.
 * Each card gets a section from `project-tabs` and a map of finished rows keyed by that section's
 * row ids. Color, icon and defaults go to the projects store as soon as they are chosen. The name
 * is first a draft, saved after a pause in typing, on leaving the field, when the page is hidden
 * and when the field goes away.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerPageHideFlush } from '../../runtime/storage'
import { resolveProjectColor } from '../../sessions/projects/project-appearance'
import { ProjectColorChoices, ProjectImageChoice, ProjectSymbolChoices } from '../../sessions/projects/project-look-choices'
import { projectName, type ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore, type ProjectMetaPatch } from '../../sessions/projects/projects-store'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { fieldWidth } from '../../kit/settings/field-width'
import { DefaultAgentRow, DefaultModelRow, DefaultThinkingRow, type SessionDefaults } from '../../kit/settings/session-default-rows'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { useDefaultsSummary } from '../../kit/settings/use-defaults-summary'
import { PreferenceCard } from '../../kit/preferences/preference-card'
import { PlansFolderRow } from './plans-folder-row'
import { defaultsSection, lookSection, sharedSection } from './project-tabs'

type ProjectProps = { project: ProjectRecord }

/** Seven in a row, so that they have room beside their label. */
const choicesWidth = 'max-w-56 pointer-coarse:max-w-none'

/**
 * Reads the store at the time of the call instead of subscribing to it, so it can also run from a
 * timer or an effect's cleanup.
 */
const change = ({ id }: ProjectRecord, patch: ProjectMetaPatch) => useProjectsStore.getState().updateProjectMeta(id, patch)

/**
 * The plans row is keyed by project id, so a path typed for one project isn't carried over to the
 * next.
 */
export function ProjectGeneral({ project }: ProjectProps) {
  const { t } = useI18n()
  // With an `iconImage` the symbol row is muted and gets an explanation, but it isn't left out.
  const { icon, iconImage } = project
  const label = projectName(project)
  const { path: directory, defaultModel, defaultVariant, defaultAgent } = project
  // Serves all three default rows. A default that isn't set is given as an empty string, and a
  // patch holds only the fields that change.
  const given = {
    directory,
    defaults: { defaultModel: defaultModel ?? '', defaultVariant: defaultVariant ?? '', defaultAgent: defaultAgent ?? '' },
    onChange: (patch: Partial<SessionDefaults>) => change(project, patch),
  }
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
              <div className={choicesWidth}>
                <ProjectColorChoices color={resolveProjectColor(project.color)} onChange={(color) => change(project, { color })} />
              </div>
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
              <div className={choicesWidth}>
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
        description={useDefaultsSummary(directory)}
        own={{
          'projects.default-model': <DefaultModelRow key="model" {...given} />,
          'projects.default-thinking': <DefaultThinkingRow key="thinking" {...given} />,
          'projects.default-agent': <DefaultAgentRow key="agent" {...given} />,
        }}
      />
      <PreferenceCard section={sharedSection} own={{ 'projects.shared.plansDir': <PlansFolderRow key={project.id} project={project} /> }} />
    </>
  )
}

/** In milliseconds: a name is saved this long after its last letter. */
const pause = 800

/**
 * Shows the draft while there is one, else the project's name. Each change starts the wait anew,
 * so three letters typed 200 ms apart lead to one save, 800 ms after the third.
 */
function NameField({ project }: ProjectProps) {
  const { t } = useI18n()
  const name = projectName(project)
  const [draft, setDraft] = useState<string | null>(null)
  // `captureRuntime` runs once, when the field appears. A save can come late, from the timer or
  // the cleanup, and must not go through after that runtime has stopped being the current one.
  const [runtime] = useState(captureRuntime)
  const save = () => {
    const label = draft?.trim()
    // Blank text trims to an empty string and isn't saved, so a project can't lose its name here.
    // A name equal to the present one is skipped too, so leaving the field after a timed save
    // writes nothing more.
    if (label && label !== name && runtime.isCurrent()) change(project, { label })
  }
  // The effects don't list `save` as a dependency, yet this calls the one of the latest render,
  // with its draft and name.
  const saveTyped = useEffectEvent(save)
  useEffect(() => {
    // Also set when the field appears and after the draft is dropped. The draft is null then, and
    // `save` does nothing.
    const timer = setTimeout(saveTyped, pause)
    return () => clearTimeout(timer)
  }, [draft])
  // Within the pause the settings may be closed, or the window.
  useEffect(() => {
    const stop = registerPageHideFlush(() => saveTyped())
    return () => {
      stop()
      // The timer is cleared when the field goes away, so a name typed within the last 800 ms
      // would be lost without this.
      saveTyped()
    }
  }, [])
  return (
    <Input
      aria-label={t('sessions.sidebar.projectEdit.name')}
      value={draft ?? name}
      className={fieldWidth}
      onChange={(event) => setDraft(event.target.value)}
      onBlur={() => {
        // Leaving the field doesn't wait for the pause. Dropping the draft then shows the
        // project's own name again, also in place of blank text.
        save()
        setDraft(null)
      }}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !isImeComposing(event)) event.currentTarget.blur()
      }}
    />
  )
}
