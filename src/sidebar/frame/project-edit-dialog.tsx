import { useId, useState, type FormEvent, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { formatPathForDisplay } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { resolveProjectColor } from '../../sessions/projects/project-appearance'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { ProjectColorChoices, ProjectImageChoice, ProjectSymbolChoices } from '../../sessions/projects/project-look-choices'
import { projectDisplayName } from '../../sessions/projects/project-records'
import { useProjectsStore, type ProjectRecord } from '../../sessions/projects/projects-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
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
  const [color, setColor] = useState(resolveProjectColor(project.color))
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
          <ProjectIcon project={{ ...project, label, color: color ?? undefined, icon }} className="mx-2 scale-200" />
          <Input id={nameId} value={name} placeholder={ownName} className="ms-1" onChange={(event) => setName(event.target.value)} />
        </div>
      </div>
      <Choices titleKey="sessions.sidebar.projectEdit.color">
        <ProjectColorChoices color={color} onChange={setColor} />
      </Choices>
      <Choices titleKey="sessions.sidebar.projectEdit.icon">
        <ProjectSymbolChoices icon={icon} label={label} onChange={(next) => setIcon(next ?? undefined)} />
      </Choices>
      <Choices titleKey="sessions.sidebar.projectEdit.image">
        <ProjectImageChoice project={project} />
        <p className="mt-1 text-meta text-muted-foreground">{t('sessions.sidebar.projectEdit.image.hint')}</p>
      </Choices>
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
      {children}
    </fieldset>
  )
}
