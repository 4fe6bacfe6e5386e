/*
 * Shows the figures of the last finished turn: speeds, durations, steps, tokens, cache use and
 * cost. A selector over the session's messages finds that turn, pairs each message with its parts
 * and has computeTurnTelemetry work out the numbers. Before there is such a turn, placeholder rows
 * take their place. A figure that is null means unknown and gets no row, so the number of rows
 * varies from turn to turn.
 */
import { type ReactNode, useCallback } from 'react'
import { formatMeasured } from '../../i18n/durations'
import { formatNumber } from '../../i18n/format-number'
import { useI18n } from '../../i18n/i18n-provider'
import { formatTokenCount } from '../../i18n/token-count'
import type { MessageRecord, SessionRecord } from '../../runtime/opencode/records'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { visibleMessages } from '../../sync/messages/message-order'
import { isSameContent } from '../../sync/same-content'
import { useSessionBusy, useSessionMessagesSelector, useSessionRecordSelector } from '../../sync/sync-hooks'
import { formatCost, formatTokensPerSecond, unknownFigure } from './figures'
import { CollapsibleWorkStatusSection, useIsSectionOpen, WorkStatusRow, WorkStatusText } from '../../kit/panels/panel-parts'
import type { SectionProps } from './section-props'
import { computeTurnTelemetry, findLastTurn, type TurnTelemetry } from './turn-telemetry'

/**
 * Defined outside the component so that the selector stays the same function between renders.
 */
const selectRevertPoint = (session: SessionRecord | undefined) => session?.revert?.messageID

/** How the last finished turn went: while the session is at work, the one before. */
export function TelemetrySection({ sessionId, directory }: SectionProps) {
  const { t } = useI18n()
  const isBusy = useSessionBusy(sessionId)
  const revertPoint = useSessionRecordSelector(sessionId, directory, selectRevertPoint)
  // The selector changes only with the session, the revert point or the busy state. The last one
  // must be among them, because it decides which turn findLastTurn picks.
  const select = useCallback(
    (all: readonly MessageRecord[], state: ChildStoreState | undefined) => {
      // With a store state, the revert point takes part in choosing the messages. Without one the
      // given list is used as it is, and each message gets an empty list of parts below.
      const messages = state ? visibleMessages(state, sessionId, revertPoint) : all
      return computeTurnTelemetry(findLastTurn(messages, isBusy).map((info) => ({ info, parts: state?.part[info.id] ?? [] })))
    },
    [sessionId, revertPoint, isBusy],
  )
  // Each run of the selector may build a new result, so it is compared by content to spare renders
  // in which no figure has changed.
  const turn = useSessionMessagesSelector(sessionId, directory, select, isSameContent)
  // No turn and a turn without a speed both become null. The summary tests for null, so a speed of
  // 0 would still be shown.
  const speed = turn?.tokensPerSecond ?? null
  // Id and default must be the same as those given to the section below, or the summary would
  // follow another state than the section. The speed stands in the header only while the section
  // is folded, as the rows show it otherwise.
  const isOpen = useIsSectionOpen('telemetry', true)
  return (
    <CollapsibleWorkStatusSection
      id="telemetry"
      icon="bar-chart-2"
      isOpenAtFirst
      title={t('chat.workStatus.section.telemetry')}
      summary={!isOpen && speed !== null && formatTokensPerSecond(speed)}
    >
      {turn ? <TurnRows {...turn} /> : <AwaitedRows />}
    </CollapsibleWorkStatusSection>
  )
}

/**
 * In the order of TurnRows, so that a row found in both does not change places with its
 * neighbours. The names also complete the translation keys, for which `as const` keeps their exact
 * types. The time named ttft is left out here and adds its row once it is known.
 */
const usualRows = ['responseSpeed', 'speed', 'elapsed', 'llmDuration', 'toolDuration', 'steps', 'tokens', 'cacheHit', 'cost'] as const

/** Those of a turn with tools, as subagents are. When the first one ends, these stay where they are. */
function AwaitedRows() {
  const { t } = useI18n()
  const description = t('chat.workStatus.telemetry.none')
  return usualRows.map((name) => (
    <TelemetryRow key={name} label={t(`chat.workStatus.telemetry.${name}`)} description={description} value={unknownFigure} />
  ))
}

/** Only what is known has a row. */
function TurnRows(turn: TurnTelemetry) {
  const { t, locale } = useI18n()
  const { inputTokens, outputTokens, reasoningTokens, totalGeneratedTokens, cacheHitPercent } = turn
  // One missing count drops the whole tokens row, since its value and description need all four
  // between them. The check also narrows the types from null for the formatting below.
  const hasTokens = inputTokens !== null && outputTokens !== null && reasoningTokens !== null && totalGeneratedTokens !== null
  // For the description, which gives whole numbers in the user's locale, while the row itself uses
  // formatTokenCount.
  const whole = new Intl.NumberFormat(locale, { maximumFractionDigits: 0 })
  // Two figures are turned into null so that their rows go away: a tool duration of 0, and a step
  // count of 1, while 2 steps do show. Cache use comes as 0 to 100 and is divided for the percent
  // format: 50 becomes 0.5, reads as 50% and is the lowest value with the success tone.
  return (
    <>
      <FigureRow name="responseSpeed" figure={turn.responseTokensPerSecond} format={formatTokensPerSecond} />
      <FigureRow name="speed" figure={turn.tokensPerSecond} format={formatTokensPerSecond} />
      <FigureRow name="elapsed" figure={turn.elapsedDurationMs} format={formatMeasured} />
      <FigureRow name="llmDuration" figure={turn.totalLlmDurationMs} format={formatMeasured} />
      <FigureRow name="toolDuration" figure={turn.totalToolDurationMs || null} format={formatMeasured} />
      <FigureRow name="ttft" figure={turn.avgTtftMs} format={formatMeasured} />
      <FigureRow name="steps" figure={turn.stepsCount > 1 ? turn.stepsCount : null} format={String} />
      {hasTokens && (
        <TelemetryRow
          label={t('chat.workStatus.telemetry.tokens')}
          description={t('chat.workStatus.telemetry.tokensDescription', {
            input: whole.format(inputTokens),
            output: whole.format(outputTokens),
            reasoning: whole.format(reasoningTokens),
          })}
          value={t('chat.workStatus.telemetry.tokens.inOut', {
            input: formatTokenCount(inputTokens),
            output: formatTokenCount(totalGeneratedTokens),
          })}
        />
      )}
      {cacheHitPercent !== null && (
        <TelemetryRow
          label={t('chat.workStatus.telemetry.cacheHit')}
          description={t('chat.workStatus.telemetry.cacheHitDescription')}
          value={
            <WorkStatusText tone={cacheHitPercent >= 50 ? 'success' : 'default'}>
              {formatNumber(cacheHitPercent / 100, { style: 'percent' })}
            </WorkStatusText>
          }
        />
      )}
      <FigureRow name="cost" figure={turn.cost} format={formatCost} />
    </>
  )
}

type FigureRowProps = {
  /**
   * Each name needs two texts, one under the name itself and one with "Description" after it.
   */
  name: 'responseSpeed' | 'speed' | 'elapsed' | 'llmDuration' | 'toolDuration' | 'ttft' | 'steps' | 'cost'
  figure: number | null
  format: (figure: number) => string
}

function FigureRow({ name, figure, format }: FigureRowProps) {
  const { t } = useI18n()
  // Only null leaves the row out; a figure of 0, such as a cost of nothing, is formatted and
  // shown.
  if (figure === null) return null
  const description = t(`chat.workStatus.telemetry.${name}Description`)
  return <TelemetryRow label={t(`chat.workStatus.telemetry.${name}`)} description={description} value={format(figure)} />
}

function TelemetryRow({ label, description, value }: { label: string; description: string; value: ReactNode }) {
  return <WorkStatusRow isMuted label={label} value={value} tooltip={description} />
}
