import { useEffect, useEffectEvent, useState, type ComponentType } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { Button } from '../ui/button'
import type { LoadAnyView, LoadView } from './layout-views'

/** What was fetched once is there at once the next time. */
const fetched = new WeakMap<object, unknown>()

/** Fetches a view ahead, so that it shows in the same picture as what is around it. A failure shows when it is drawn. */
export async function fetchViewAhead(load: LoadAnyView): Promise<void> {
  if (!fetched.has(load)) await load().then((loaded) => fetched.set(load, loaded), () => {})
}

type LazyViewProps<Props> = {
  load: LoadView<Props>
  props: Props
  /** For a view that can be left out. Without it a failure shows in the view's place, and can be tried again. */
  onFailure?: () => void
}

/** A view in a file of its own, fetched when it is first drawn. Until it is there, its place stays empty. */
export function LazyView<Props extends object>({ load, props, onFailure }: LazyViewProps<Props>) {
  const View = fetched.get(load) as ComponentType<Props> | undefined
  const [attempt, setAttempt] = useState(0)
  const [failedAttempt, setFailedAttempt] = useState(-1)
  const [, setFetched] = useState<object | null>(null)
  const reportFailure = useEffectEvent((error: unknown) => {
    console.error('A view could not be loaded:', error)
    if (onFailure) onFailure()
    else setFailedAttempt(attempt)
  })

  useEffect(() => {
    if (View) return
    let isCurrent = true
    load().then(
      (loaded) => {
        fetched.set(load, loaded)
        if (isCurrent) setFetched(() => load)
      },
      (error: unknown) => isCurrent && reportFailure(error),
    )
    return () => {
      isCurrent = false
    }
  }, [load, View, attempt])

  if (View) return <View {...props} />
  return failedAttempt === attempt && <LoadFailure onTryAgain={() => setAttempt(attempt + 1)} />
}

function LoadFailure({ onTryAgain }: { onTryAgain: () => void }) {
  const { t } = useI18n()
  return (
    <div role="alert" className="m-auto flex flex-col items-center gap-3 p-6 text-center text-muted-foreground">
      {t('layout.view.loadFailed')}
      <Button variant="outline" size="sm" onClick={onTryAgain}>
        {t('layout.view.tryAgain')}
      </Button>
    </div>
  )
}
