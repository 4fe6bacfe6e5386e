/*
 * Fills a settings row with the problem, announced as an alert, and a button that hands each click
 * to the caller's retry.
 */
import { TryAgainButton } from '../../ui/load-failure'
import { SettingsCardRow } from './settings-card'

/** In place of rows that couldn't be loaded. */
export function RetryRow({ problem, onRetry }: { problem: string; onRetry: () => unknown }) {
  return (
    <SettingsCardRow
      label={
        <span role="alert" className="text-error">
          {problem}
        </span>
      }
    >
      <TryAgainButton onClick={onRetry} />
    </SettingsCardRow>
  )
}
