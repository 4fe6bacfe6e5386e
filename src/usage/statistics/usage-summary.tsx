/*
 * Lays out the statistics from one ready answer: key figures on top, then notes, chart, rankings,
 * token split and tools. The chosen metric is held here and handed to the chart and the rankings,
 * so these compare by the same measure. The figures on top, the token split and the tool table do
 * not depend on that choice. Nothing is fetched here.
 */
import { useState } from 'react'
import type { UsageStats } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { ratio, type UsageMetric, usageMetrics, valueOf } from './figures'
import { TokenSplit } from './token-split'
import { ToolTable } from './tool-table'
import { UsageChart } from './usage-chart'
import { Figure, Figures } from './usage-figures'
import { UsageNotes } from './usage-notes'
import { ModelRanking, ProjectRanking } from './usage-rankings'
import { useFormats } from './use-formats'

/** `hasScope`: the figures are those of one project. */
export function UsageSummary({ stats, hasScope }: { stats: UsageStats; hasScope: boolean }) {
  const { t } = useI18n()
  const formats = useFormats()
  // Starts with tokens, and is forgotten when the summary is unmounted.
  const [metric, setMetric] = useState<UsageMetric>('tokens')
  const { total, sessions, subagents, prompts, streak } = stats
  // Either may be null, which means unknown and not zero; the figures pass that on as isUnknown.
  const [tokens, cost] = [valueOf(total, 'tokens'), valueOf(total, 'cost')]
  // A null ratio leaves out the small line under its figure, while the figure itself stays.
  const [tokensPerSession, costPerSession] = [ratio(tokens, sessions), ratio(cost, sessions)]
  // Days without steps may be in the list and do not count: steps of 4, 0 and 1 make two active
  // days.
  const activeDays = stats.days.filter(({ steps }) => steps > 0).length
  // The checks for prompts and sessions above zero also guard the divisions. With 30 steps, 12
  // prompts and 4 sessions the line tells 2.5 per prompt and 7.5 per session; if one count is
  // zero, its half goes together with the separator. The figures of a single project leave out the
  // ranking of projects.
  return (
    <>
      <Figures className="@xl:grid-cols-3">
        <Figure label={t('usageStats.metric.cost')} value={formats.cost(cost)} isUnknown={cost === null}>
          {costPerSession !== null && t('usageStats.metric.costPerSession', { cost: formats.cost(costPerSession) })}
        </Figure>
        <Figure label={t('usageStats.metric.tokens')} value={formats.compact(tokens)} isUnknown={tokens === null}>
          {tokensPerSession !== null && t('usageStats.metric.tokensPerSession', { count: formats.compact(tokensPerSession) })}
        </Figure>
        <Figure label={t('usageStats.metric.sessions')} value={formats.integer(sessions)}>
          {subagents > 0 && t('usageStats.metric.subagents', { count: formats.integer(subagents) })}
        </Figure>
        <Figure label={t('usageStats.metric.prompts')} value={formats.integer(prompts)} />
        <Figure label={t('usageStats.metric.steps')} value={formats.integer(total.steps)}>
          {[
            prompts > 0 && t('usageStats.metric.stepsPerPrompt', { count: formats.decimal(total.steps / prompts) }),
            sessions > 0 && t('usageStats.metric.stepsPerSession', { count: formats.decimal(total.steps / sessions) }),
          ]
            .filter(Boolean)
            .join(' · ')}
        </Figure>
        <Figure label={t('usageStats.metric.activeDays')} value={formats.integer(activeDays)}>
          {streak > 0 && t(byCount(streak, 'usageStats.metric.streakSingle', 'usageStats.metric.streakPlural'), { count: streak })}
        </Figure>
      </Figures>
      <UsageNotes stats={stats} />
      <SettingsSegmentedControl
        aria-label={t('usageStats.metric.label')}
        value={metric}
        options={usageMetrics.map((value) => ({ value, label: t(`usageStats.metric.${value}`) }))}
        onChange={setMetric}
      />
      <UsageChart stats={stats} metric={metric} />
      <ModelRanking models={stats.models} metric={metric} />
      {!hasScope && <ProjectRanking folders={stats.folders} metric={metric} />}
      <TokenSplit sum={total} />
      <ToolTable tools={stats.tools} />
    </>
  )
}
