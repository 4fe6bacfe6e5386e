/*
 * Two pieces that the column places around the composer, so neither contains it. They take no
 * props and read the draft and the projects from the stores. While the projects are awaited, the
 * title and the starters are laid out but invisible: they keep their room and can't be pressed. In
 * a demonstration a note follows, with a command to try and a way to the settings.
 */
import { useIsDemonstration } from '../../../config/models/use-is-demonstration'
import { useI18n } from '../../../i18n/i18n-provider'
import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { selectDraftProject } from '../../../sessions/drafts/draft-project'
import { projectDisplayName, projectName } from '../../../sessions/projects/project-records'
import { areProjectsAwaited, useProjectsStore } from '../../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { useUIStore } from '../../../shell/ui-store'
import { openAddProjectDialog } from '../../../shell/add-project-request'
import { Button } from '../../../ui/button'
import { mergeClassNames } from '../../../ui/class-names'
import { Icon } from '../../../ui/icons/icon'
import { LinkButton } from '../../../ui/link-button'
import { DraftStarters } from '../../start/draft-starters'
import { hiddenWhenLow } from '../../start/hidden-when-low'

// The screen of a new session: a title above the composer, and ways to begin below it.

export function DraftTitle() {
  const { t } = useI18n()
  const draft = useSessionUiStore((state) => state.newSessionDraft)
  const project = useProjectsStore((state) => selectDraftProject(draft, state.projects, state.activeProjectId))
  // With the name of a project it may need another line.
  const isAwaited = useProjectsStore(areProjectsAwaited)
  // A draft for a chat has no folder to name, even if an override is set.
  const folder = draft.target === 'chat' ? null : draft.directoryOverride
  // The project's name comes first, then one made from the folder. With neither, the value is
  // falsy and the title without a name is used.
  const name = project ? projectName(project) : folder && projectDisplayName(folder)
  return (
    <div className={mergeClassNames('mv-draft-center chat-input-column flex flex-1 items-end justify-center pt-6 pb-4.5', hiddenWhenLow)}>
      <h1
        className={mergeClassNames(
          'text-center text-title font-semibold tracking-tight text-balance wrap-anywhere',
          isAwaited && 'invisible',
        )}
      >
        {name ? t('chat.emptyState.draftTitleWithProject', { project: name }) : t('chat.emptyState.draftTitle')}
      </h1>
    </div>
  )
}

export function DraftBeginnings() {
  const { t } = useI18n()
  // An empty list means no projects only after the server has answered. Before that the starters
  // keep their place, and nobody is asked to add a project they may already have.
  const needsProject = useProjectsStore((state) => state.projects.length === 0 && state.hasServerSnapshot)
  // The projects can still move the starters. Whoever pressed one just then would send another prompt.
  const isAwaited = useProjectsStore(areProjectsAwaited)
  return (
    <div
      className={mergeClassNames(
        'mv-draft-beginnings chat-input-column flex flex-col items-center gap-6 pb-4 in-[.mv-keyboard-open]:hidden',
        hiddenWhenLow,
      )}
    >
      {needsProject && (
        <div className="flex flex-col items-center gap-2.5 pt-2 text-center text-muted-foreground">
          <p>{t('chat.start.noProjects')}</p>
          <Button variant="outline" onClick={() => openAddProjectDialog()}>
            <Icon name="folder-add" />
            {t('chat.start.addProject')}
          </Button>
        </div>
      )}
      {!needsProject && <DraftStarters className={mergeClassNames('mv-draft-starters max-w-full', isAwaited && 'invisible')} />}
      <DemonstrationNote />
    </div>
  )
}

/**
 * Both the label of the link and the text that is submitted, so what is read is what is sent.
 */
const showCommand = '/show'

function DemonstrationNote() {
  const { t } = useI18n()
  if (!useIsDemonstration()) return null
  // The store is read when the link is pressed, so the note doesn't subscribe to the composer's
  // input.
  const send = () => useComposerInputStore.getState().requestPresetSubmit(showCommand)
  // The translation decides where the command stands. 'Try {command}, then look' gives before 'Try
  // ' and after ', then look'; the mark is ',' and slice(1) leaves ' then look'. A text without
  // the placeholder leaves after empty, and the link comes at its end.
  const [before, after = ''] = t('chat.start.demonstration').split('{command}')
  // No line may begin with the comma.
  const [mark = ''] = /^\p{P}*/u.exec(after) ?? []
  // The link and the punctuation after it share a span that doesn't wrap, and the rest of the
  // sentence follows outside it, free to break.
  return (
    <div className="mt-auto text-center text-meta text-balance text-muted-foreground [@media(max-height:26rem)]:hidden">
      <p>
        {before}
        <span className="whitespace-nowrap">
          <LinkButton dir="ltr" className="font-mono" onClick={send}>
            {showCommand}
          </LinkButton>
          {mark}
        </span>
        {after.slice(mark.length)}
      </p>
      <p className="mt-1">
        <LinkButton onClick={() => useUIStore.getState().requestSettingsJump('general', 'sessions.opencode-binary')}>
          {t('chat.start.ownAgent')}
        </LinkButton>
      </p>
    </div>
  )
}
