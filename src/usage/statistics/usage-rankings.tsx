/*
 * Turns usage figures into two ranked lists, one by model and one by project. The exported
 * components bring their data into one common row shape and take names, providers and folders from
 * the stores, so a list follows when those change. Ranking then reads the chosen metric from each
 * row's sum, sorts by it and draws a bar relative to the highest value. The order of the rows it
 * is given matters just for ties, and switching the metric needs no new data.
 */
import { type ReactNode, useMemo, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import { getModelDisplayName } from '../../config/models/model-labels'
import type { UsageStats, UsageSum } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useDeletedSpaces } from '../../sessions/spaces/deleted-spaces'
import { Button } from '../../ui/button'
import { ProviderLogo } from '../../ui/icons/provider-logo'
import { addUsage, type UsageMetric, valueOf } from './figures'
import { sumByProject } from './project-usage'
import { TokenSegments } from './token-split'
import { UsageSection } from './usage-section'
import { useFormats } from './use-formats'

/**
 * A row keeps its whole sum and not one figure, because Ranking reads two metrics from it: the
 * compared one and the one beside it. The key has to be unique within a list, since React tells
 * the rows apart by it.
 */
type RankedRow = { key: string; name: string; detail?: string; title?: string; icon?: ReactNode; sum: UsageSum }

/**
 * With exactly 8 rows the list is complete and has no button; from 9 on the button offers the
 * rest.
 */
const firstRows = 8

export function ModelRanking({ models, metric }: { models: UsageStats['models']; metric: UsageMetric }) {
  const { t } = useI18n()
  const providers = useConfigStore((state) => state.providers)
  const rows = models.map(({ model, ...sum }): RankedRow => {
    // Usage that names no model gets the label for others. Its empty key cannot equal the JSON
    // text of a model, so it stays apart from the named rows.
    if (!model) return { key: '', name: t('usageStats.models.other'), sum }
    // The provider may no longer be configured. The row then shows the bare provider ID instead of
    // a name, so old usage keeps its place in the list.
    const provider = providers.find(({ id }) => id === model.providerID)
    // The key covers the whole model with its variant, so two variants of one model are two rows.
    // Empty parts are filtered out before joining: variant "high" of provider "Local" gives "high
    // · Local", and without a variant just "Local" with no stray dot.
    return {
      key: JSON.stringify(model),
      name: getModelDisplayName(provider, model.id),
      detail: [model.variant, provider?.name ?? model.providerID].filter(Boolean).join(' · '),
      title: `${model.providerID}/${model.id}`,
      icon: <ProviderLogo providerId={model.providerID} alt="" />,
      sum,
    }
  })
  return <Ranking title={t('usageStats.models.title')} rows={rows} metric={metric} />
}

export function ProjectRanking({ folders, metric }: { folders: UsageStats['folders']; metric: UsageMetric }) {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const worktreesByProject = useSessionUiStore((state) => state.availableWorktreesByProject)
  const deletedSpaces = useDeletedSpaces((state) => state.spaces)
  const home = useDirectoryStore((state) => state.homeDirectory)
  // Grouping depends on the folders and the stores but not on the metric, so a switch of metric
  // reuses these rows. The translator is a dependency because the row for chats carries a
  // translated name.
  const rows = useMemo(() => {
    const sums = sumByProject(folders, { projects, worktreesByProject, deletedSpaces })
    // A project claims its folder first: one that lies in the chat directory keeps its own row and
    // is not counted among the chats.
    const isChat = (entry: (typeof sums)[number]) => !entry.project && isInChatDirectory(entry.directory)
    const chats = sums.filter(isChat)
    const others = sums
      .filter((entry) => !isChat(entry))
      .map(({ directory, project, ...sum }): RankedRow => {
        // The shortened path is for display; key and title keep the full directory, which stays
        // unique and exact.
        const path = formatPathForDisplay(directory, home)
        // A project shows its name with the path beside it. A folder without a project has the
        // path as its name, so the detail is left out and the path does not stand there twice.
        return { key: directory, name: project ? projectName(project) : path, detail: project ? path : undefined, title: directory, sum }
      })
    // All chat folders become one row with their sums added. Without chats there is no such row,
    // rather than one with nothing in it.
    return chats.length > 0 ? [...others, { key: 'chats', name: t('usageStats.projects.chats'), sum: addUsage(chats) }] : others
  }, [folders, projects, worktreesByProject, deletedSpaces, home, t])
  return <Ranking title={t('usageStats.projects.title')} rows={rows} metric={metric} />
}

/** What used the most comes first. */
function Ranking({ title, rows, metric }: { title: string; rows: readonly RankedRow[]; metric: UsageMetric }) {
  const { t } = useI18n()
  const formats = useFormats()
  // Each list opens on its own, and stays open when the metric changes because the component stays
  // mounted.
  const [isWhole, setWhole] = useState(false)
  // An unknown value sorts as -1, which puts it below a known 0. The values 5, null, 0 come out as
  // 5, 0, null.
  const ranked = rows
    .map((row) => ({ ...row, value: valueOf(row.sum, metric) }))
    .toSorted((one, other) => (other.value ?? -1) - (one.value ?? -1))
  // Sorted first means highest, and the bars are measured against it: beside 300, a row with 75
  // gets a bar of 25%. An empty list or one of unknown values gives 0, and then no bar is drawn,
  // which also avoids dividing by zero.
  const highest = ranked[0]?.value ?? 0
  // Beside what is compared stands what most people want to know of it.
  const beside = metric === 'cost' ? 'tokens' : 'cost'
  return (
    <UsageSection title={title}>
      {ranked.length === 0 && <p className="text-muted-foreground">{t('usageStats.models.empty')}</p>}
      <ul className="flex flex-col">
        {ranked.slice(0, isWhole ? undefined : firstRows).map(({ key, name, detail, title: hint, icon, sum, value }) => (
          <li key={key} title={hint} className="relative flex min-h-9 items-center gap-2 pt-1 pb-2.5">
            {highest > 0 && value !== null && (
              <span
                aria-hidden="true"
                className="absolute start-0 bottom-1 flex h-1 gap-px overflow-hidden rounded-full"
                style={{ width: `${(value / highest) * 100}%` }}
              >
                {metric === 'tokens' ? <TokenSegments tokens={sum.tokens} /> : <span className="grow bg-primary" />}
              </span>
            )}
            {icon}
            <bdi className="truncate">{name}</bdi>
            {detail && <bdi className="hidden truncate text-meta text-muted-foreground @lg:inline">{detail}</bdi>}
            <span className="ms-auto shrink-0 tabular-nums">
              <FigureText metric={metric} value={value} text={formats.metric(value, metric)} />
            </span>
            <span className="min-w-16 shrink-0 text-end text-muted-foreground tabular-nums">
              <FigureText metric={beside} value={valueOf(sum, beside)} text={formats.metric(valueOf(sum, beside), beside)} />
            </span>
          </li>
        ))}
      </ul>
      {!isWhole && ranked.length > firstRows && (
        <Button variant="ghost" size="sm" className="self-start" onClick={() => setWhole(true)}>
          {t('usageStats.tools.showAll', { count: ranked.length })}
        </Button>
      )}
    </UsageSection>
  )
}

/**
 * The name of the metric is not visible in the row, so title and label supply it. For a null value
 * the label says in words that it is unknown, where the visible text is a dash.
 */
function FigureText({ metric, value, text }: { metric: UsageMetric; value: number | null; text: string }) {
  const { t } = useI18n()
  const name = t(`usageStats.metric.${metric}`)
  return (
    <span
      role="img"
      title={name}
      aria-label={t('common.labelled', { label: name, value: value === null ? t('usageStats.unknown') : text })}
    >
      {text}
    </span>
  )
}
