/*
 * Shows the isolated spaces of one project as a full page. The project id held in the UI store
 * decides which project that is, and setting it to null closes the page. Mounting asks for a
 * refresh, whose outcome comes back through the spaces store as a journey or an error. From these
 * two the body picks a failure with a retry, a loading notice, an empty notice or the list.
 */
import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { explainFailure } from '../../sessions/describe-failure'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { FullPage } from '../../ui/full-page'
import { Icon } from '../../ui/icons/icon'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { refreshSpaces, useSpacesStore } from '../state/spaces-store'
import { SpaceRow } from './space-row'

/**
 * Reads the store directly instead of through a hook, so the effect and the page's leave handler
 * can both call it outside rendering.
 */
const leave = () => useUIStore.getState().setSpacesPageProjectId(null)

/** The isolated spaces of a project, in the place of the chat. */
export function SpacesView() {
  const { t } = useI18n()
  const projectId = useUIStore((state) => state.spacesPageProjectId)
  const project = useProjectsStore((state) => state.projects.find(({ id }) => id === projectId))
  const home = useDirectoryStore((state) => state.homeDirectory)
  const { journey, error } = useSpacesStore()
  useEffect(() => void refreshSpaces(), [])
  // The project can vanish from the store while its page is open. The id is then cleared after the
  // render, and the null below covers the render in between.
  useEffect(() => {
    if (!project) leave()
  }, [project])
  if (!project) return null
  const path = normalizePath(project.path)
  // Both sides are normalized, so two spellings of one folder still match. Without a journey the
  // list is empty too, which is why the empty notice checks the journey as well. After a failed
  // refresh, rows already known stay below the error.
  const spaces = [...(journey?.values() ?? [])].filter(({ projectDirectory }) => normalizePath(projectDirectory) === path)
  return (
    <FullPage
      title={t('spaces.page.title', { project: projectName(project, home) })}
      backLabel={t('spaces.page.close')}
      isFocused
      onLeave={leave}
    >
      <div className="min-h-0 grow overflow-y-auto px-page pb-[calc(1rem+var(--mv-safe-area-bottom,0px))]">
        <Button variant="outline" className="mt-1 mb-3" onClick={() => useSpacesStore.setState({ newSpaceProjectId: projectId })}>
          <Icon name="box-3" />
          {t('spaces.page.new')}
        </Button>
        {error && (
          <LoadFailure className="h-auto" title={t('spaces.page.loadFailed')} onTryAgain={() => void refreshSpaces()}>
            {explainFailure(error)}
          </LoadFailure>
        )}
        {!journey && !error && (
          <Placeholder isBusy className="h-auto">
            {t('spaces.page.loading')}
          </Placeholder>
        )}
        {journey && !error && spaces.length === 0 && (
          <Placeholder icon="box-3" className="h-auto" title={t('spaces.page.emptyTitle')}>
            {t('spaces.page.empty')}
          </Placeholder>
        )}
        {spaces.length > 0 && (
          <ul className="divide-y divide-border overflow-clip rounded-lg border">
            {spaces.map((space) => (
              <SpaceRow key={space.id} space={space} />
            ))}
          </ul>
        )}
      </div>
    </FullPage>
  )
}
