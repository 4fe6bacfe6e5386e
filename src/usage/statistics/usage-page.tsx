import { type KeyboardEvent, useMemo, useState } from 'react'
import { formatMessageTime } from '../../chat/messages/message-time'
import { useI18n } from '../../i18n/i18n-provider'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { isPlainEscape } from '../../ui/list-keys'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { Spinner } from '../../ui/spinner'
import { type UsageRange, usageRanges } from './period'
import { nameOfProject, scopeOfProject } from './project-usage'
import { UsageNotes } from './usage-notes'
import { UsageSummary } from './usage-summary'
import { type UsageEntry, useUsageStats } from './usage-stats-store'

const allProjects = 'all'

const leave = () => useUIStore.getState().setUsageStatsPageOpen(false)

/** Where tokens and money went, in the place of the chat. */
export function UsagePage() {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const worktreesByProject = useSessionUiStore((state) => state.availableWorktreesByProject)
  const [range, setRange] = useState<UsageRange>('30d')
  const [projectId, setProjectId] = useState(allProjects)
  const project = projects.find(({ id }) => id === projectId)
  const scope = useMemo(() => project ? scopeOfProject(project, { projects, worktreesByProject }) : null, [project, projects, worktreesByProject])
  const { entry, refresh } = useUsageStats(range, scope)

  const leaveByKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented || !isPlainEscape(event)) return
    event.preventDefault()
    leave()
  }
  return (
    <section aria-label={t('usageStats.title')} className="@container flex min-h-0 grow flex-col" onKeyDown={leaveByKey}>
      <ScrollableOverlay outerClassName="min-h-0 grow">
        <div className="mx-auto flex w-full max-w-4xl flex-col gap-6 px-4 pb-[calc(2rem+var(--mv-safe-area-bottom,0px))]">
          <header className="flex flex-col gap-2">
            <div className="-mx-2 flex h-11 items-center gap-2">
              <IconButton icon="arrow-left" autoFocus iconClassName="rtl:-scale-x-100" label={t('usageStats.close')} className="pointer-coarse:size-10" onClick={leave} />
              <h1 className="grow text-ui-header font-semibold">{t('usageStats.title')}</h1>
              <Button variant="ghost" size="sm" onClick={openLimits}>{t('usageStats.limits')}</Button>
            </div>
            <div className="flex flex-wrap items-center gap-2">
              <SettingsSegmentedControl
                aria-label={t('usageStats.range.label')}
                value={range}
                options={usageRanges.map((value) => ({ value, label: t(`usageStats.range.${value}`) }))}
                onChange={setRange}
              />
              <Select value={project?.id ?? allProjects} onValueChange={setProjectId}>
                <SelectTrigger aria-label={t('usageStats.scope.label')} className="max-w-56">
                  <SelectValue>{project ? nameOfProject(project) : t('usageStats.scope.all')}</SelectValue>
                </SelectTrigger>
                <SelectContent>
                  <SelectItem value={allProjects}>{t('usageStats.scope.all')}</SelectItem>
                  {projects.map((one) => <SelectItem key={one.id} value={one.id} title={one.path}>{nameOfProject(one)}</SelectItem>)}
                </SelectContent>
              </Select>
              <Freshness entry={entry} onRefresh={refresh} />
            </div>
          </header>
          <Body entry={entry} hasScope={scope !== null} onRetry={refresh} />
        </div>
      </ScrollableOverlay>
    </section>
  )
}

function openLimits(): void {
  const { setSettingsPage, setSettingsDialogOpen } = useUIStore.getState()
  setSettingsPage('usage')
  setSettingsDialogOpen(true)
}

function Freshness({ entry: { stats, fetchedAt, isLoading, error }, onRefresh }: { entry: UsageEntry; onRefresh: () => void }) {
  const { t } = useI18n()
  const clock = useUIStore((state) => state.timeFormatPreference)
  if (!stats) return null
  const time = formatMessageTime(fetchedAt, clock)
  return (
    <div className="ms-auto flex items-center gap-1 text-meta text-muted-foreground">
      <span role="status" title={error ?? undefined}>{t(error ? 'usageStats.refresh.failed' : 'usageStats.refresh.updated', { time })}</span>
      <IconButton
        icon="refresh"
        label={t('usageStats.refresh.action')}
        iconClassName={isLoading ? 'animate-spin' : undefined}
        aria-disabled={isLoading}
        onClick={onRefresh}
      />
    </div>
  )
}

function Body({ entry: { stats, isLoading, error }, hasScope, onRetry }: { entry: UsageEntry; hasScope: boolean; onRetry: () => void }) {
  const { t } = useI18n()
  if (stats && (stats.prompts > 0 || stats.total.steps > 0)) return <UsageSummary stats={stats} hasScope={hasScope} />
  if (stats) {
    return (
      <div className="flex flex-col items-center gap-1 py-16 text-center">
        <h2 className="font-medium">{t('usageStats.empty.title')}</h2>
        <p className="text-muted-foreground">{t('usageStats.empty.description')}</p>
        <UsageNotes stats={stats} />
      </div>
    )
  }
  if (isLoading) {
    return (
      <p role="status" className="flex items-center justify-center gap-2 py-16 text-muted-foreground">
        <Spinner className="size-4" />
        {t('usageStats.loading')}
      </p>
    )
  }
  return (
    <div role="alert" className="flex flex-col items-center gap-2 py-16 text-center">
      <h2 className="font-medium">{t('usageStats.error.title')}</h2>
      <p className="text-muted-foreground">{error}</p>
      <Button variant="outline" size="sm" onClick={onRetry}>{t('usageStats.error.retry')}</Button>
    </div>
  )
}
