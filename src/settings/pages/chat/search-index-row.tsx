/*
 * Shows the state of the server's message index and offers one button that rebuilds it while the
 * search is on, or deletes what is left of it while the search is off. An effect asks for the
 * status again and again until it agrees with the switch and no backfill runs. The same POST
 * serves both actions; its answer is dropped, and the change of isBusy starts the effect anew to
 * read the outcome. The last status is then put into words for the row.
 */
import { useEffect, useState } from 'react'
import { explainFailure } from '../../../sessions/describe-failure'
import { messageIndexStatusSchema, type MessageIndexStatus } from '../../../contract/message-search'
import { formatFileSize } from '../../../i18n/file-size'
import { useI18n } from '../../../i18n/i18n-provider'
import type { Translate } from '../../../i18n/translate'
import { pause } from '../../../lib/pause'
import { callServer } from '../../../runtime/call-server'
import { Button } from '../../../ui/button'
import { toast } from '../../../ui/toast'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { useSetting } from '../../../kit/preferences/setting-values'

const address = '/api/morvalen/message-search/index'
/** While the server reads, or has yet to hear of a switch. */
const betweenLooks = 1_000

type Known = MessageIndexStatus | 'loading' | 'error'

/** What the server keeps for the search in messages, and how to be rid of it. */
export function SearchIndexRow() {
  const { t } = useI18n()
  const [isOn = false] = useSetting('messageSearchEnabled')
  const [known, setKnown] = useState<Known>('loading')
  const [isBusy, setBusy] = useState(false)

  // One reading loop per combination of isOn and isBusy. The cleanup aborts the request under way,
  // and no loop runs during maintenance, so a status read before the POST cannot replace a later
  // one.
  useEffect(() => {
    const leaving = new AbortController()
    const { signal } = leaving
    const follow = async () => {
      while (!signal.aborted && !isBusy) {
        const status = await callServer(address, messageIndexStatusSchema, { signal }).catch(() => 'error' as const)
        // After an abort the catch yields 'error' too; without this check a cancelled read would
        // be shown as a failure.
        if (signal.aborted) return
        setKnown(status)
        // A failed read ends the loop; while the row stays mounted, the next one comes with a
        // change of isOn or isBusy.
        if (status === 'error' || isSettled(status, isOn)) return
        await pause(betweenLooks)
      }
    }
    void follow()
    return () => leaving.abort()
  }, [isOn, isBusy])

  const maintain = async () => {
    setBusy(true)
    await callServer(address, messageIndexStatusSchema, { method: 'POST' }).catch((error: unknown) => {
      toast.error(t('settings.morvalen.messageSearch.actions.failed'), { description: explainFailure(error, '') })
    })
    setBusy(false)
  }
  // Needs a status that agrees with the switch. Switched on but still 'off' on the server: no
  // rebuild yet. Switched off, state 'off' and 4096 bytes left: delete is possible; with 0 bytes
  // there is nothing to delete.
  const canMaintain = typeof known === 'object' && (isOn ? known.state !== 'off' : known.state === 'off' && known.sizeBytes > 0)
  const action = isBusy ? 'working' : isOn ? 'rebuild' : 'delete'
  return (
    <SettingsCardRow
      label={t('settings.morvalen.messageSearch.field.index')}
      description={<span role="status">{describe(known, isOn, t)}</span>}
      settingsItem="chat.message-search-index"
    >
      <Button variant="outline" size="sm" disabled={isBusy || !canMaintain} onClick={() => void maintain()}>
        {t(`settings.morvalen.messageSearch.actions.${action}`)}
      </Button>
    </SettingsCardRow>
  )
}

/**
 * Compares two booleans: state 'off' with isOn true gives false === true, so the reading goes on.
 * 'failed' counts as on and settles. Without an index no backfill is taken to be running.
 */
function isSettled({ state, index }: MessageIndexStatus, isOn: boolean): boolean {
  return (state !== 'off') === isOn && index?.backfill.state !== 'running'
}

function describe(known: Known, isOn: boolean, t: Translate): string {
  const say = (name: string & keyof typeof parameters) => t(`settings.morvalen.messageSearch.status.${name}`, parameters[name])
  const size = typeof known === 'object' ? formatFileSize(known.sizeBytes) : ''
  const { sessions = 0, messages = 0, backfill } = (typeof known === 'object' && known.index) || {}
  const parameters = {
    loading: {},
    error: {},
    off: {},
    failed: {},
    offWithFile: { size },
    indexing: { done: backfill?.done ?? 0, total: backfill?.total ?? 0 },
    ready: { sessions, messages, size },
  }
  // The order matters: a switched-off search is described by its file size alone, and 'failed'
  // comes before the look at the index.
  if (typeof known === 'string') return say(known)
  if (!isOn) return say(known.sizeBytes > 0 ? 'offWithFile' : 'off')
  if (known.state === 'failed') return say('failed')
  if (!known.index) return say('loading')
  return say(known.index.backfill.state === 'running' ? 'indexing' : 'ready')
}
