import { useId, useRef, useState, type FormEvent, type ReactNode } from 'react'
import { projectIconTypes } from '../../contract/projects'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { formatPathForDisplay } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { projectColorOptions, projectSymbolOptions, resolveProjectColor } from '../../sessions/projects/project-appearance'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { removeProjectIcon, uploadProjectIcon, type IconChange } from '../../sessions/projects/project-icons'
import { projectDisplayName } from '../../sessions/projects/project-records'
import { useProjectsStore, type ProjectRecord } from '../../sessions/projects/projects-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { useLastShown } from '../../ui/use-last-shown'
import { setEditingProjectId, useSidebarViewStore } from '../sidebar-view-store'

const close = () => setEditingProjectId(null)

/** A project's name, colour and icon. */
export function ProjectEditDialog() {
  const projectId = useSidebarViewStore((state) => state.editingProjectId)
  const project = useProjectsStore(({ projects }) => projects.find(({ id }) => id === projectId) ?? null)
  const shown = useLastShown(project)
  return (
    <Dialog open={project !== null} onOpenChange={(open) => !open && close()}>
      <DialogContent className="max-w-lg">{shown && <ProjectForm key={shown.id} project={shown} />}</DialogContent>
    </Dialog>
  )
}

function ProjectForm({ project }: { project: ProjectRecord }) {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const ownName = projectDisplayName(project.path, home)
  const [name, setName] = useState(project.label ?? ownName)
  const [color, setColor] = useState(resolveProjectColor(project.color) ?? undefined)
  const [icon, setIcon] = useState(project.icon)
  const nameId = useId()
  const label = name.trim() || ownName
  const save = (event: FormEvent) => {
    event.preventDefault()
    useProjectsStore.getState().updateProjectMeta(project.id, { label, color, icon: icon ?? null })
    close()
  }
  return (
    <form className="contents" onSubmit={save}>
      <DialogHeader>
        <DialogTitle>{t('sessions.sidebar.project.actions.edit')}</DialogTitle>
        <DialogDescription className="truncate"><span dir="ltr">{formatPathForDisplay(project.path, home)}</span></DialogDescription>
      </DialogHeader>
      <div>
        <label htmlFor={nameId} className="mb-1.5 block font-medium">{t('sessions.sidebar.projectEdit.name')}</label>
        <div className="flex items-center gap-2">
          <ProjectIcon project={{ ...project, label, color, icon }} className="mx-2 scale-200" />
          <Input id={nameId} value={name} placeholder={ownName} className="ms-1" onChange={(event) => setName(event.target.value)} />
        </div>
      </div>
      <Choices titleKey="sessions.sidebar.projectEdit.color">
        {projectColorOptions.map(({ key, color: swatch }) => (
          <Choice key={key} group="color" option={key} isChosen={swatch === color} onChoose={() => setColor(swatch)}>
            <span className="size-4 rounded-full" style={{ background: swatch }} />
          </Choice>
        ))}
      </Choices>
      <Choices titleKey="sessions.sidebar.projectEdit.icon">
        <Choice group="icon" option="letter" isChosen={!icon} onChoose={() => setIcon(undefined)}>
          <span aria-hidden="true" className="font-semibold">{[...label][0]?.toUpperCase()}</span>
        </Choice>
        {projectSymbolOptions.map(({ key, icon: symbol }) => (
          <Choice key={key} group="icon" option={key} isChosen={key === icon} onChoose={() => setIcon(key)}>
            <Icon name={symbol} />
          </Choice>
        ))}
      </Choices>
      <ImageChoice project={project} />
      <DialogFooter>
        <Button variant="outline" size="sm" onClick={close}>{t('dialog.common.actions.cancel')}</Button>
        <Button type="submit" size="sm">{t('sessions.sidebar.projectEdit.save')}</Button>
      </DialogFooter>
    </form>
  )
}

function Choices({ titleKey, children }: { titleKey: TranslationKey; children: ReactNode }) {
  const { t } = useI18n()
  return (
    <fieldset>
      <legend className="mb-1.5 font-medium">{t(titleKey)}</legend>
      <div className="flex flex-wrap gap-1">{children}</div>
    </fieldset>
  )
}

type ChoiceProps = { group: 'color' | 'icon'; option: string; isChosen: boolean; onChoose(): void; children: ReactNode }

function Choice({ group, option, isChosen, onChoose, children }: ChoiceProps) {
  const { t } = useI18n()
  const name = t(`sessions.sidebar.projectEdit.${group}.${option}` as TranslationKey)
  return (
    <label
      title={name}
      className={
        'relative grid size-7 place-items-center rounded-md text-muted-foreground outline-focus hover:bg-hover active:bg-active ' +
        'has-checked:bg-selection has-checked:text-foreground has-checked:inset-ring has-checked:inset-ring-border-strong ' +
        'has-focus-visible:outline-2 pointer-coarse:size-touch'
      }
    >
      {children}
      <input type="radio" name={group} aria-label={name} checked={isChosen} className="absolute size-full opacity-0" onChange={onChoose} />
    </label>
  )
}

/** The image lies on the server: it changes at once, not with the rest. */
function ImageChoice({ project }: { project: ProjectRecord }) {
  const { t } = useI18n()
  const fileRef = useRef<HTMLInputElement>(null)
  const [state, setState] = useState<{ isBusy: boolean; error?: string }>({ isBusy: false })
  const run = async (change: Promise<IconChange>) => {
    setState({ isBusy: true })
    const result = await change
    setState({ isBusy: false, error: result.ok ? undefined : result.error })
  }
  return (
    <Choices titleKey="sessions.sidebar.projectEdit.image">
      <Button variant="outline" size="sm" aria-disabled={state.isBusy} onClick={() => !state.isBusy && fileRef.current?.click()}>
        {t('sessions.sidebar.projectEdit.image.choose')}
      </Button>
      {project.iconImage && (
        <Button variant="ghost" size="sm" disabled={state.isBusy} onClick={() => void run(removeProjectIcon(project.id))}>
          {t('sessions.sidebar.projectEdit.image.remove')}
        </Button>
      )}
      <input
        ref={fileRef}
        hidden
        type="file"
        accept={projectIconTypes.join()}
        onChange={({ target }) => {
          const file = target.files?.[0]
          if (file) void run(uploadProjectIcon(project.id, file))
          target.value = ''
        }}
      />
      {state.error ? (
        <p role="alert" className="w-full text-meta text-error">{state.error}</p>
      ) : (
        <p className="w-full text-meta text-muted-foreground">{t('sessions.sidebar.projectEdit.image.hint')}</p>
      )}
    </Choices>
  )
}
