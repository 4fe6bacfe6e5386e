/*
 * Shows how a token total divides into input, output and cache, as a bar, a list and a line of
 * notes. `splitTokens` folds reasoning into output, so the four parts add up to `countTokens`,
 * which both the bar and the list divide by.
 */
import type { TokenCounts, UsageSum } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { countTokens, ratio, splitTokens, tokenKinds, valueOf } from './figures'
import { UsageSection } from './usage-section'
import { useFormats } from './use-formats'

const colors = { input: 'bg-primary', output: 'bg-info', cacheRead: 'bg-primary/35', cacheWrite: 'bg-border-strong' }

/** How much of them was input, output and cache, over the whole width of the row that it stands in. */
export function TokenSegments({ tokens }: { tokens: TokenCounts }) {
  // Input 100, output 200, reasoning 100 and cache read 600 make 1000, so the segments grow by
  // 0.1, 0.3 and 0.6. A part of zero gets no element, and so no gap either.
  const parts = splitTokens(tokens)
  return tokenKinds.map(
    (kind) => parts[kind] > 0 && <span key={kind} className={colors[kind]} style={{ flexGrow: parts[kind] / countTokens(tokens) }} />,
  )
}

export function TokenSplit({ sum }: { sum: UsageSum }) {
  const { t } = useI18n()
  const { compact, cost, percent } = useFormats()
  const { tokens } = sum
  const total = countTokens(tokens)
  // Must come before the shares below, which divide by the total, and after the hooks, which have
  // to run on every render.
  if (total === 0) return null
  const parts = splitTokens(tokens)
  const { input, cacheRead, cacheWrite } = tokens
  // The cache's share of what went in, output left aside: 600 read from cache and 100 fresh give
  // 600 / 700, about 86%.
  const fromCache = ratio(cacheRead, input + cacheRead + cacheWrite)
  // A cost of 3 for 2,000,000 tokens gives 1.5 per million. An unknown cost stays null through
  // `ratio`, and the note is left out.
  const price = ratio(valueOf(sum, 'cost'), total / 1_000_000)
  // Tested for truth below, unlike the other two: a share of 0 drops this note, while 0% from
  // cache is still told.
  const thoughts = ratio(tokens.reasoning, parts.output)
  const notes = [
    fromCache !== null && t('usageStats.tokens.cacheHitRate', { share: percent(fromCache) }),
    thoughts && t('usageStats.tokens.reasoningShare', { share: percent(thoughts) }),
    price !== null && t('usageStats.tokens.costPerMillion', { cost: cost(price) }),
  ].filter(Boolean)
  return (
    <UsageSection title={t('usageStats.tokens.title')}>
      <div aria-hidden="true" className="flex h-2 gap-px overflow-hidden rounded-full">
        <TokenSegments tokens={tokens} />
      </div>
      <dl className="grid grid-cols-1 gap-x-6 gap-y-1 @md:grid-cols-2">
        {tokenKinds.map((kind) => (
          <div key={kind} className="flex items-center gap-2">
            <dt className="flex grow items-center gap-2">
              <span className={`size-2 shrink-0 rounded-full ${colors[kind]}`} />
              {t(`usageStats.tokens.${kind}`)}
            </dt>
            <dd className="tabular-nums">{compact(parts[kind])}</dd>
            <dd className="w-14 text-end text-muted-foreground tabular-nums">{percent(parts[kind] / total)}</dd>
          </div>
        ))}
      </dl>
      <p className="text-meta text-muted-foreground">{notes.join(' ')}</p>
    </UsageSection>
  )
}
