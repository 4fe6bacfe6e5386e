/*
 * Draws a small floating panel with three tabs: the chats held in memory, the counters of
 * streaming, and the requests in flight. While it is mounted, one effect keeps the stream capture
 * and the request probe switched on and samples the probe once a second. The tabs read their
 * figures with plain function calls during rendering, so nothing tells React that a number has
 * changed; a tick in the outer component redraws them instead. The reset buttons work the same
 * way: they clear the measurement itself, and the next redraw shows it.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { getStreamPerfSnapshot, resetStreamPerfCounters, setStreamPerfCapture, type StreamPerfSnapshot } from '../../../lib/stream-metrics'
import { Button } from '../../../ui/button'
import { mergeClassNames } from '../../../ui/class-names'
import { IconButton } from '../../../ui/icon-button'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { ScrollableOverlay } from '../../../ui/scrolling/scroll-area'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { subscribeTicker } from '../../../ui/ticker'
import { useSecondTick } from '../../../ui/use-ticker'
import { formatPanelDuration, StatTile, StatTiles } from './panel-parts'
import { getRequestsInFlightSnapshot, resetRequestsInFlight, sampleRequestsInFlight, setRequestsProbe } from './requests-probe'
import { listHeldSessions } from './session-rows'
import { Sparkline } from './sparkline'

/**
 * Each id is also the end of a translation key under memoryDebugPanel.tab, so a new one needs a
 * label as well as an entry in tabs and a branch in the panel.
 */
type Tab = 'memory' | 'streaming' | 'requests'

const tabs: readonly { id: Tab; icon: IconName }[] = [
  { id: 'memory', icon: 'database-2' },
  { id: 'streaming', icon: 'bar-chart-box' },
  { id: 'requests', icon: 'pulse' },
]

/** For whoever looks for a slow window. It lies over a corner, and all behind it goes on. */
export function MemoryDebugPanel({ onClose }: { onClose: () => void }) {
  const { t } = useI18n()
  const [tab, setTab] = useState<Tab>('memory')
  useMeasuring()
  // The snapshots read below are not React state. Without this tick the open tab would keep the
  // numbers of its last rendering.
  useSecondTick(true)
  const options = tabs.map(({ id, icon }) => ({
    value: id,
    label: (
      <span className="flex items-center gap-1.5">
        <Icon name={icon} />
        {t(`memoryDebugPanel.tab.${id}`)}
      </span>
    ),
  }))
  return (
    <section
      aria-label={t('memoryDebugPanel.title')}
      className={mergeClassNames(
        // Above the buttons that send and stop.
        'fixed end-3 bottom-32 z-40 flex max-h-[min(32rem,calc(100dvh-12rem))] w-[min(26rem,calc(100vw-1.5rem))] flex-col gap-3',
        'rounded-xl border bg-elevated p-3 text-ui text-elevated-foreground shadow-popup',
      )}
    >
      <div className="flex items-center justify-between gap-2">
        <SettingsSegmentedControl aria-label={t('memoryDebugPanel.title')} value={tab} options={options} onChange={setTab} />
        <IconButton icon="close" label={t('memoryDebugPanel.common.close')} onClick={onClose} />
      </div>
      {tab === 'memory' && <MemoryTab />}
      {tab === 'streaming' && <StreamingTab snapshot={getStreamPerfSnapshot()} />}
      {tab === 'requests' && <RequestsTab />}
    </section>
  )
}

/** Nothing is measured while nobody looks. */
function useMeasuring(): void {
  // The empty dependency list ties the measuring to the panel and not to a tab, so the request
  // charts go on filling while another tab is open.
  useEffect(() => {
    setStreamPerfCapture(true)
    setRequestsProbe(true)
    // Puts the start of the measurement at the opening of the panel. Requests that are already
    // open stay counted, with their real age.
    resetRequestsInFlight()
    const stop = subscribeTicker({ rate: 'second', notify: sampleRequestsInFlight })
    return () => {
      // Sampling ends before the probe is switched off. The samples themselves stay in the probe
      // until the next opening resets them.
      stop()
      setRequestsProbe(false)
      setStreamPerfCapture(false)
    }
  }, [])
}

/**
 * Reads a property that Chromium-based browsers offer and the DOM types lack, hence the cast.
 * Where it is missing the result is null, which the tile shows as not available. The bytes are
 * divided by 1,048,576 and rounded: 52,428,800 gives 50 MB.
 */
function readHeap(): string | null {
  const { memory } = performance as unknown as { memory?: { usedJSHeapSize: number } }
  return memory ? `${Math.round(memory.usedJSHeapSize / 2 ** 20)} MB` : null
}

/**
 * Collects the rows afresh at each rendering and subscribes to no store, so the list follows the
 * tick of the panel. The message total is the sum over the rows, 0 when there are none.
 */
function MemoryTab() {
  const { t } = useI18n()
  const rows = listHeldSessions()
  return (
    <>
      <StatTiles>
        <StatTile label={t('memoryDebugPanel.memory.scripts')} value={readHeap() ?? t('memoryDebugPanel.common.notAvailable')} />
        <StatTile label={t('memoryDebugPanel.memory.chats')} value={rows.length} />
        <StatTile label={t('memoryDebugPanel.memory.messages')} value={rows.reduce((sum, { messageCount }) => sum + messageCount, 0)} />
      </StatTiles>
      {rows.length === 0 && <p className="text-muted-foreground">{t('memoryDebugPanel.memory.empty')}</p>}
      <ScrollableOverlay outerClassName="min-h-0" fillContainer={false} tabIndex={0} aria-label={t('memoryDebugPanel.memory.chats')}>
        <ul className="divide-y">
          {rows.map(({ id, title, messageCount, userMessageCount, assistantMessageCount, isStreaming, isCurrent }) => (
            <li key={id} className="py-1.5">
              <p className="flex items-center gap-2">
                <bdi className="min-w-0 truncate font-medium">{title || t('memoryDebugPanel.common.untitled')}</bdi>
                {isStreaming && <LiveMark />}
                {isCurrent && <span className="ms-auto text-meta text-muted-foreground">{t('memoryDebugPanel.memory.current')}</span>}
              </p>
              <p className="text-meta text-muted-foreground">
                {t('memoryDebugPanel.memory.messagesOf', { total: messageCount, user: userMessageCount, assistant: assistantMessageCount })}
              </p>
            </li>
          ))}
        </ul>
      </ScrollableOverlay>
    </>
  )
}

/**
 * Has a tick of its own, so it blinks without help from its parent. The tick is taken as
 * milliseconds: 7,400 gives second 7, which is odd and dimmed, and 8,400 gives 8, which is bright.
 */
function LiveMark() {
  const { t } = useI18n()
  const isDim = Math.floor(useSecondTick(true) / 1000) % 2 === 1
  return (
    <Icon name="pulse" aria-label={t('memoryDebugPanel.common.live')} className={mergeClassNames('text-success', isDim && 'opacity-40')} />
  )
}

/**
 * Limits the list only. The tile counts all entries: with 30 metrics it says 30, and the list
 * shows the first 12 in the order of the snapshot.
 */
const shownMetrics = 12

/**
 * Takes the snapshot as a property, so that all figures of one rendering come from the same
 * moment. For a null startedAt the header says idle instead of a duration.
 */
function StreamingTab({ snapshot: { startedAt, lastUpdatedAt, durationMs, entries } }: { snapshot: StreamPerfSnapshot }) {
  const { t } = useI18n()
  return (
    <>
      <TabHeader
        title={t('memoryDebugPanel.streaming.title')}
        duration={startedAt === null ? t('memoryDebugPanel.common.idle') : formatPanelDuration(durationMs)}
        onReset={resetStreamPerfCounters}
      />
      <StatTiles>
        <StatTile label={t('memoryDebugPanel.metric.metrics')} value={entries.length} />
        <StatTile label={t('memoryDebugPanel.metric.samples')} value={entries.reduce((sum, { count }) => sum + count, 0)} />
        <StatTile
          label={t('memoryDebugPanel.metric.lastUpdate')}
          value={t(lastUpdatedAt === null ? 'memoryDebugPanel.common.notAvailable' : 'memoryDebugPanel.common.live')}
        />
      </StatTiles>
      {entries.length === 0 && <p className="text-muted-foreground">{t('memoryDebugPanel.streaming.empty')}</p>}
      <ScrollableOverlay outerClassName="min-h-0" fillContainer={false} tabIndex={0} aria-label={t('memoryDebugPanel.metric.metrics')}>
        <ul className="divide-y">
          {entries.slice(0, shownMetrics).map(({ metric, count, avg, max, total }) => (
            <li key={metric} className="py-1.5">
              <p dir="ltr" className="font-mono text-code break-all">
                {metric}
              </p>
              <p className="flex flex-wrap gap-x-3 text-meta text-muted-foreground tabular-nums">
                <span>{t('memoryDebugPanel.metric.countValue', { value: count })}</span>
                <span>{t('memoryDebugPanel.metric.avgValue', { value: avg })}</span>
                <span>{t('memoryDebugPanel.metric.maxValue', { value: max })}</span>
                <span>{t('memoryDebugPanel.metric.totalValue', { value: total })}</span>
              </p>
            </li>
          ))}
        </ul>
      </ScrollableOverlay>
    </>
  )
}

/**
 * Calling onReset sets no React state here. The cleared figures therefore appear with the next
 * tick of the panel, up to about a second after the click.
 */
function TabHeader({ title, duration, onReset }: { title: string; duration: string; onReset: () => void }) {
  const { t } = useI18n()
  return (
    <div className="flex items-center gap-2">
      <h3 className="font-medium">{title}</h3>
      <span className="ms-auto text-meta text-muted-foreground tabular-nums">{duration}</span>
      <Button variant="outline" size="sm" onClick={onReset}>
        {t('memoryDebugPanel.common.reset')}
      </Button>
    </div>
  )
}

/**
 * The first three keys are the ids of the age lines in RequestsTab, which looks its colours up by
 * id for the chart and the legend. The last belongs to the chart of open requests.
 */
const colors = { half: 'var(--status-success)', most: 'var(--status-warning)', oldest: 'var(--status-error)', open: 'var(--status-info)' }

/**
 * Shows one snapshot in two charts: the number of open requests, and their age as three lines. The
 * peak tile comes from the request log and can be higher than the chart: five requests that begin
 * and end between two samples raise the peak but leave no trace in the samples.
 */
function RequestsTab() {
  const { t } = useI18n()
  const probe = getRequestsInFlightSnapshot()
  const { windowSeconds, samples, p50Samples, p90Samples, maxSamples, ageP50, ageP90, ageMax } = probe
  // The order is the order of painting. The oldest line comes first because its area is filled,
  // and the other two, which are never higher, are drawn over it. The constant assertion keeps the
  // ids as literals for the lookup in colors and the translation keys.
  const ages = [
    { id: 'oldest', samples: maxSamples, age: ageMax },
    { id: 'most', samples: p90Samples, age: ageP90 },
    { id: 'half', samples: p50Samples, age: ageP50 },
  ] as const
  // Both charts get the same window and equally many samples, so a moment stands at the same
  // horizontal place in each. The 0 in the first top label matters before the first sample, when
  // Math.max without arguments would give -Infinity.
  return (
    <>
      <TabHeader
        title={t('memoryDebugPanel.requests.openChart')}
        duration={formatPanelDuration(probe.durationMs)}
        onReset={resetRequestsInFlight}
      />
      <StatTiles>
        <StatTile label={t('memoryDebugPanel.requests.open')} value={probe.inFlight} />
        <StatTile label={t('memoryDebugPanel.requests.peak')} value={probe.peak} />
        <StatTile label={t('memoryDebugPanel.requests.settled')} value={`${probe.totalSettled} / ${probe.totalStarted}`} />
      </StatTiles>
      <Sparkline
        series={[{ samples, color: colors.open, filled: true }]}
        windowSeconds={windowSeconds}
        label={t('memoryDebugPanel.requests.openChart')}
        topLabel={String(Math.max(0, ...samples))}
      />
      <h3 className="font-medium">{t('memoryDebugPanel.requests.ageChart')}</h3>
      <Sparkline
        series={ages.map(({ id, samples: values }) => ({ samples: values, color: colors[id], filled: id === 'oldest' }))}
        windowSeconds={windowSeconds}
        label={t('memoryDebugPanel.requests.ageChart')}
        topLabel={t('memoryDebugPanel.requests.peakAge', { value: formatPanelDuration(probe.peakAgeMs) })}
      />
      <ul className="flex flex-wrap gap-x-4 gap-y-1 text-meta">
        {ages.map(({ id, age }) => (
          <li key={id} className="flex items-center gap-1.5">
            <span aria-hidden="true" className="size-2 rounded-full" style={{ background: colors[id] }} />
            {t(`memoryDebugPanel.requests.${id}`)}
            <span className="text-muted-foreground tabular-nums">{`${(age / 1000).toFixed(2)} s`}</span>
          </li>
        ))}
      </ul>
    </>
  )
}
