/*
 * Installs the selected skills of one repository into the user's or a project's folders. The form
 * previews them first and sends the versions from that preview with the request. Existing folders
 * come back as conflicts: a second dialog collects the decisions, and the same request is sent
 * again with them. If the answer is that something changed, the preview is reloaded. Success ends
 * in toasts and closes the dialog; other outcomes leave the form open.
 */
import { useState } from 'react'
import { useSkillsCatalogStore } from '../../../config/catalogues/skills-catalog-store'
import type { SkillCatalogItem, SkillConflict, SkillInstallation } from '../../../contract/config'
import { formatList } from '../../../i18n/format-list'
import { useI18n } from '../../../i18n/i18n-provider'
import { projectName } from '../../../sessions/projects/project-records'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { Button } from '../../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../../ui/dialogs/dialog'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { toast } from '../../../ui/toast'
import { useLastShown } from '../../../ui/use-last-shown'
import { useSettingsProject } from '../kit/settings-directory'
import { InstallField, LocationField, type SkillLocationId, skillLocations } from './install-fields'
import { catalogSelectionKey } from './item-selection'
import { hideCredentials } from './repository-names'
import { SkillConflictsDialog } from './skill-conflicts-dialog'
import { SkillPreviewPanel, useSkillPreview } from './skill-preview'

type SkillInstallDialogProps = {
  /** From one source. Null: closed. */
  items: readonly SkillCatalogItem[] | null
  onClose(): void
}

/**
 * The form is keyed by its items, for example 'near:false:lint' for a single one, so another
 * selection mounts a fresh form instead of inheriting the location, problem or conflicts of the
 * last. Dismissal is ignored while an installation runs.
 */
export function SkillInstallDialog({ items, onClose }: SkillInstallDialogProps) {
  const shown = useLastShown(items)
  const isInstalling = useSkillsCatalogStore((state) => state.isInstalling)
  return (
    <Dialog open={items !== null} onOpenChange={(isOpen) => !isOpen && !isInstalling && onClose()}>
      <DialogContent className="max-w-xl" showCloseButton={false}>
        {shown && <InstallForm key={shown.map(catalogSelectionKey).join(' ')} items={shown} onClose={onClose} />}
      </DialogContent>
    </Dialog>
  )
}

/**
 * The first item speaks for the rest, which holds because the items come from one source. Used for
 * the preview, the request and the description, so the three agree on the repository.
 */
function repositoryOf([item]: readonly SkillCatalogItem[]): Pick<SkillInstallation, 'source' | 'subpath' | 'gitIdentityId'> {
  return { source: item?.repoSource ?? '', subpath: item?.repoSubpath, gitIdentityId: item?.gitIdentityId }
}

/**
 * Keeps the choices of the user and runs the installation, possibly several times: after
 * conflicts, after a change in the repository, or after an error.
 */
function InstallForm({ items, onClose }: { items: readonly SkillCatalogItem[]; onClose(): void }) {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  // The hook runs on each render, as hooks must, but useState keeps its first result. A later
  // change of the project in the settings doesn't move the choice made here.
  const [firstProject] = useState(useSettingsProject())
  const isInstalling = useSkillsCatalogStore((state) => state.isInstalling)
  const [location, setLocation] = useState<SkillLocationId>('user.opencode')
  const [projectId, setProjectId] = useState(firstProject?.id ?? null)
  // Not null opens the second dialog on top of this one.
  const [conflicts, setConflicts] = useState<readonly SkillConflict[] | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  // Its skills carry the versions that are sent on installation, and the install button stays
  // disabled until they are there.
  const preview = useSkillPreview(repositoryOf(items), items)

  // `scope` also decides whether a project is needed and whether its field is shown.
  const { scope, source: targetSource } = skillLocations[location]
  // Looked up by id on each render, so a project that leaves the list becomes null here and blocks
  // an installation into it.
  const project = projects.find(({ id }) => id === projectId) ?? null
  // Skills of one repository may repeat a warning; duplicates are removed where they are shown.
  const warnings = items.flatMap((item) => item.warnings ?? [])

  // Called without decisions by the button, and with them by the conflicts dialog. Each run first
  // clears the outcome of the last, which also closes that dialog.
  const install = async (conflictDecisions?: SkillInstallation['conflictDecisions']) => {
    setProblem(null)
    setConflicts(null)
    // It may have been closed while the user read.
    if (scope === 'project' && !project) return setProblem(t('failure.project-missing'))
    // Taken from the preview, not from `items`, so that the request names the very versions the
    // preview holds.
    const selections = (preview.skills ?? []).map(({ skillDir, version }) => ({ skillDir, version }))
    // The policy stays 'prompt' on the second run too; the decisions come on top of it. `as const`
    // keeps the literal types that the request asks for.
    const request = { ...repositoryOf(items), scope, targetSource, selections, conflictPolicy: 'prompt', conflictDecisions } as const
    // Null for the user scope, even when a project is still chosen from before.
    const directory = scope === 'project' ? project?.path : null
    const answer = await useSkillsCatalogStore.getState().installSkills(request, { directory })
    if (!answer.ok) {
      const { kind, message, conflicts: found } = answer.error
      // Conflicts are a question, not an error, so no message is set.
      if (kind === 'conflicts' && found) return setConflicts(found)
      setProblem(message)
      // The message stays while the preview loads anew, and the user has to press install again.
      // Other errors leave the preview alone.
      return kind === 'changed' && preview.reload()
    }
    const skipped = answer.skipped.map(({ skillName }) => skillName)
    // The installed names are what remains of the selection: with "lint" and "docs" chosen and
    // "docs" skipped, "lint" is left.
    const installed = items.map(({ skillName }) => skillName).filter((name) => !skipped.includes(name))
    // Both toasts may appear, one for what was installed and one for what was skipped. If
    // everything was skipped, the first is left out.
    if (installed.length > 0) {
      const skills = formatList(installed)
      // The project may be another one than the page shows.
      const text =
        scope === 'project' && project
          ? t('settings.skills.catalog.installSkill.toast.installedIn', { skills, project: projectName(project) })
          : t('settings.skills.catalog.installSkill.toast.installed', { skills })
      if (answer.requiresManualRestart) toast.warning(text, { description: t('settings.item.restartFirst') })
      else toast.success(text)
    }
    if (skipped.length > 0) toast.warning(t('settings.skills.catalog.installSkill.toast.skipped', { skills: formatList(skipped) }))
    // Failures have returned before this, so the form closes only after an accepted answer, even
    // if each skill was skipped.
    onClose()
  }
  return (
    <>
      <DialogHeader>
        <DialogTitle>
          {items.length === 1
            ? t('settings.skills.catalog.installSkill.title', { name: items[0]!.skillName })
            : t('settings.skills.catalog.installFromRepo.title', { count: items.length })}
        </DialogTitle>
        <DialogDescription>
          {t('settings.skills.catalog.installSkill.description', { source: hideCredentials(repositoryOf(items).source) })}
        </DialogDescription>
      </DialogHeader>
      <div className="flex flex-col gap-3">
        <LocationField value={location} disabled={isInstalling} onChange={setLocation} />
        {scope === 'project' && (
          <InstallField label={t('settings.skills.catalog.installSkill.field.project')}>
            {(labelId) =>
              projects.length === 0 ? (
                <p className="text-ui text-muted-foreground">{t('settings.skills.catalog.installSkill.field.noProjects')}</p>
              ) : (
                <Select
                  value={projectId}
                  disabled={isInstalling || (projects.length === 1 && project !== null)}
                  onValueChange={(id) => setProjectId(id as string)}
                >
                  <SelectTrigger aria-labelledby={labelId} className="w-full">
                    <SelectValue>{project && projectName(project)}</SelectValue>
                  </SelectTrigger>
                  <SelectContent>
                    {projects.map((one) => (
                      <SelectItem key={one.id} value={one.id}>
                        {projectName(one)}
                      </SelectItem>
                    ))}
                  </SelectContent>
                </Select>
              )
            }
          </InstallField>
        )}
      </div>
      <section className="flex min-h-0 flex-col gap-1.5">
        <h3 className="text-ui font-medium">{t('settings.skills.catalog.installSkill.preview.title')}</h3>
        <SkillPreviewPanel preview={preview} />
        {warnings.length > 0 && <p className="text-meta text-warning">{[...new Set(warnings)].join(' · ')}</p>}
      </section>
      {problem && (
        <p role="alert" className="text-ui break-words text-error">
          {problem}
        </p>
      )}
      <DialogFooter>
        <Button variant="outline" size="sm" disabled={isInstalling} onClick={onClose}>
          {t('settings.common.actions.cancel')}
        </Button>
        <Button size="sm" disabled={isInstalling || !preview.skills || (scope === 'project' && !project)} onClick={() => void install()}>
          {t(
            isInstalling
              ? 'settings.skills.catalog.installSkill.actions.installing'
              : 'settings.skills.catalog.installSkill.actions.install',
          )}
        </Button>
      </DialogFooter>
      <SkillConflictsDialog conflicts={conflicts} onClose={() => setConflicts(null)} onConfirm={(decisions) => void install(decisions)} />
    </>
  )
}
