import { useState } from 'react'
import { useGitStore } from '../../git/state/git-store'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { noteAttention } from '../../sessions/attention'
import { describeFailure } from '../../sessions/describe-failure'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { toast } from '../../ui/toast'
import { useLastShown } from '../../ui/use-last-shown'
import { ModelChips } from '../composer/model-chips'
import { countAttempts, createParallelDraft } from '../composer/parallel-draft'
import { planLanes } from '../launch/plan-lanes'
import { askOtherModels } from './add-lane'
import { useAskedChat } from './asked-chat'

const close = () => useAskedChat.setState({ asked: null })

/** Which other models a chat's first prompt goes to. */
export function AskModelsDialog() {
  const { t } = useI18n()
  const { asked } = useAskedChat()
  const shown = useLastShown(asked)
  const isNoRepository = useGitStore(({ directories }) => directories.get(normalizePath(shown?.session.directory))?.isGitRepo === false)
  return (
    <Dialog open={asked !== null} onOpenChange={(isOpen) => !isOpen && close()}>
      <DialogContent className="max-w-lg">
        <DialogHeader>
          <DialogTitle>{t('multirun.ask.title')}</DialogTitle>
          <DialogDescription>{t(isNoRepository ? 'chat.parallel.settings.noRepository' : 'multirun.ask.description')}</DialogDescription>
        </DialogHeader>
        {shown && <ModelForm key={shown.promptId} {...shown} />}
      </DialogContent>
    </Dialog>
  )
}

function ModelForm({ session, promptId }: NonNullable<ReturnType<typeof useAskedChat.getState>['asked']>) {
  const { t } = useI18n()
  const [draft, setDraft] = useState(() => createParallelDraft(null))
  const [isBusy, setBusy] = useState(false)
  const count = countAttempts(draft)
  const start = async () => {
    setBusy(true)
    const attention = noteAttention()
    try {
      const runKey = await askOtherModels(
        session,
        promptId,
        planLanes(draft).map(({ model }) => model),
      )
      close()
      if (!attention.hasMoved()) useUIStore.getState().setRunOverviewKey(runKey)
    } catch (error) {
      toast.error(t('multirun.ask.failed'), { description: describeFailure(error) })
    } finally {
      setBusy(false)
    }
  }
  return (
    <>
      <div className="flex flex-wrap items-center gap-1.5">
        <ModelChips draft={draft} directory={session.directory} onChange={setDraft} />
      </div>
      <DialogFooter>
        <Button size="sm" variant="outline" onClick={close}>
          {t('multirun.overview.cancel')}
        </Button>
        <Button size="sm" disabled={count === 0 || isBusy} onClick={() => void start()}>
          {t('multirun.ask.start', { count })}
        </Button>
      </DialogFooter>
    </>
  )
}
