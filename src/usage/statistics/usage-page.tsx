/*
 * Lets the user pick a period and a project and shows the usage for them. The chosen project is
 * turned into a scope of folders, `useUsageStats` gives the entry for range and scope, and that
 * entry feeds both the freshness line and the body. The same `refresh` serves the refresh button
 * and the retry after a failure. Period and project are local state, so they start over when the
 * page is mounted again.
 */
import { useEffect, useMemo, useState } from 'react'
import { formatMessageTime } from '../../i18n/message-time'
import { useI18n } from '../../i18n/i18n-provider'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { refreshDeletedSpaces, useDeletedSpaces } from '../../sessions/spaces/deleted-spaces'
import { useSessionSpaces } from '../../sessions/spaces/session-spaces'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { FullPage } from '../../ui/full-page'
import { IconButton } from '../../ui/icon-button'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { type UsageRange, usageRanges } from './period'
import { scopeOfProject } from './project-usage'
import { UsageNotes } from './usage-notes'
import { type UsageEntry, useUsageStats } from './usage-stats-store'
import { UsageSummary } from './usage-summary'
import { useFormats } from './use-formats'

/**
 * Stands for "no project" in the select, whose values are strings; no project is looked up under a
 * separate null.
 */
const allProjects = 'all'

/**
 * Reads the store at the time of the call, so it can live outside the component and needs no
 * subscription.
 */
const leave = () => useUIStore.getState().setUsageStatsPageOpen(false)

/** Where tokens and money went, in the place of the chat. */
export function UsagePage() {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const worktreesByProject = useSessionUiStore((state) => state.availableWorktreesByProject)
  const spaces = useSessionSpaces((state) => state.spaces)
  const deletedSpaces = useDeletedSpaces((state) => state.spaces)
  // Runs once on mount. `scopeOfProject` needs the deleted spaces to count their usage towards the
  // project, and the scope is worked out again when the list in the store changes. `void` keeps
  // the effect from returning a value that React would take for a cleanup.
  useEffect(() => void refreshDeletedSpaces(), [])
  const [range, setRange] = useState<UsageRange>('30d')
  const [projectId, setProjectId] = useState(allProjects)
  // If the chosen project is no longer in the list, this is undefined, and select, label and scope
  // all fall back to all projects. The id stays in state, so the choice holds again if the project
  // comes back.
  const project = projects.find(({ id }) => id === projectId)
  // Null asks for everything. The memo keeps the same scope object between renders until one of
  // its inputs changes.
  const scope = useMemo(
    () => (project ? scopeOfProject(project, { projects, worktreesByProject, spaces, deletedSpaces }) : null),
    [project, projects, worktreesByProject, spaces, deletedSpaces],
  )
  const { entry, refresh } = useUsageStats(range, scope)

  return (
    <FullPage
      title={t('usageStats.title')}
      backLabel={t('usageStats.close')}
      isFocused
      actions={
        <Button variant="ghost" size="sm" onClick={() => useUIStore.getState().requestSettingsJump('usage')}>
          {t('usageStats.limits')}
        </Button>
      }
      onLeave={leave}
    >
      <ScrollableOverlay outerClassName="min-h-0 grow">
        <div className="flex flex-col gap-6 px-page pb-[calc(2rem+var(--mv-safe-area-bottom,0px))]">
          <div className="flex flex-wrap items-center gap-2">
            <SettingsSegmentedControl
              aria-label={t('usageStats.range.label')}
              value={range}
              options={usageRanges.map((value) => ({ value, label: t(`usageStats.range.${value}`) }))}
              onChange={setRange}
            />
            <Select value={project?.id ?? allProjects} onValueChange={setProjectId}>
              <SelectTrigger aria-label={t('usageStats.scope.label')} className="max-w-56">
                <SelectValue>{project ? projectName(project) : t('usageStats.scope.all')}</SelectValue>
              </SelectTrigger>
              <SelectContent>
                <SelectItem value={allProjects}>{t('usageStats.scope.all')}</SelectItem>
                {projects.map((one) => (
                  <SelectItem key={one.id} value={one.id} title={one.path}>
                    {projectName(one)}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
            <Freshness entry={entry} onRefresh={refresh} />
          </div>
          <Body entry={entry} hasScope={scope !== null} onRetry={refresh} />
        </div>
      </ScrollableOverlay>
    </FullPage>
  )
}

/**
 * Appears only once there are stats. After a failed refresh the time is still that of `fetchedAt`,
 * the text changes to the failed wording, and the error itself is in the tooltip.
 */
function Freshness({ entry: { stats, fetchedAt, isLoading, error }, onRefresh }: { entry: UsageEntry; onRefresh: () => void }) {
  const { t } = useI18n()
  const clock = useUIStore((state) => state.timeFormatPreference)
  if (!stats) return null
  const time = formatMessageTime(fetchedAt, clock)
  return (
    <div className="ms-auto flex items-center gap-1 text-meta text-muted-foreground">
      <span role="status" title={error ?? undefined}>
        {t(error ? 'usageStats.refresh.failed' : 'usageStats.refresh.updated', { time })}
      </span>
      <IconButton
        icon="refresh"
        label={t('usageStats.refresh.action')}
        className="mv-touch-target"
        iconClassName={isLoading ? 'animate-spin' : undefined}
        aria-disabled={isLoading}
        onClick={onRefresh}
      />
    </div>
  )
}

/**
 * The order of the checks matters: stats come before loading and error, so figures already on the
 * page stay there during a refresh and after one that failed. Loading and failure fill the page
 * only while there is nothing to show.
 */
function Body({
  entry: { stats, isLoading, progress, error },
  hasScope,
  onRetry,
}: {
  entry: UsageEntry
  hasScope: boolean
  onRetry: () => void
}) {
  const { t } = useI18n()
  // Prompts without any steps are enough for the summary; only when both are zero does the empty
  // text follow.
  if (stats && (stats.prompts > 0 || stats.total.steps > 0)) return <UsageSummary stats={stats} hasScope={hasScope} />
  // The notes are shown here as well, since unread data may be why nothing was counted.
  if (stats) {
    return (
      <Placeholder icon="bar-chart-2" className="py-16" title={t('usageStats.empty.title')}>
        {t('usageStats.empty.description')}
        <UsageNotes stats={stats} />
      </Placeholder>
    )
  }
  // Progress is drawn only with a total above 0; before that, the placeholder shows the loading
  // text alone.
  if (isLoading) {
    return (
      <Placeholder isBusy className="py-16">
        {t('usageStats.loading')}
        {progress && progress.total > 0 && <ReadingProgress {...progress} />}
      </Placeholder>
    )
  }
  // Reached with neither stats nor a running load, and offers `onRetry` as the way on.
  return (
    <LoadFailure className="py-16" title={t('usageStats.error.title')} onTryAgain={onRetry}>
      {error}
    </LoadFailure>
  )
}

/**
 * Expects a total above 0, which `Body` checks. The visible text is also the `aria-valuetext`, so
 * screen readers hear the formatted counts instead of a bare percentage.
 */
function ReadingProgress({ done, total }: { done: number; total: number }) {
  const { t } = useI18n()
  const { integer } = useFormats()
  const text = t('usageStats.progress', { done: integer(done), total: integer(total) })
  return (
    <p
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={total}
      aria-valuenow={done}
      aria-valuetext={text}
      className="mt-1 text-meta tabular-nums"
    >
      {text}
    </p>
  )
}
