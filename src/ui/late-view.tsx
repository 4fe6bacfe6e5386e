import { createElement, useEffect, useEffectEvent, useState, type ComponentType, type ReactNode } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { callOffKeysAhead, useKeysAhead } from './keys-ahead'
import { lateModule, useLateModule, type LateModule } from './late-module'
import { LoadFailure } from './load-failure'
import { Spinner } from './spinner'
import { toast } from './toast'

// Views in files of their own. None of them suspends: one whose file is there is drawn in the same picture as what is around it.
// `LateView` and `LateDialog` are for what may never be opened, `lateView` for small parts that should be there before they are
// asked for. React's `lazy` is only for a view that needs a stand-in while it comes: it never tries a failed file again.

/** Fetches a view: `() => import('./my-view').then((module) => module.MyView)`. It is known by its identity, so make it once. */
export type LoadView<Props = object> = () => Promise<ComponentType<Props>>

/** For those who only fetch it, and don't care what it is given. */
export type LoadAnyView = () => Promise<unknown>

const modules = new WeakMap<LoadAnyView, LateModule<unknown>>()

function moduleOf<View>(load: () => Promise<View>): LateModule<View> {
  if (!modules.has(load)) modules.set(load, lateModule(load, { isOnDemand: true }))
  return modules.get(load) as LateModule<View>
}

/** Never fails: a failure shows when the view is drawn. */
export async function fetchViewAhead(load: LoadAnyView): Promise<void> {
  await moduleOf(load).load()
}

type LateViewProps<Props> = {
  load: LoadView<Props>
  props: Props
  /** For a view that can be left out. Without it a failure shows in the view's place, and can be tried again. */
  onFailure?: () => void
}

/** Fetches the view when it is first drawn. Until it is there, its place stays empty or holds `standIn`. */
export function LateView<Props extends object>({ load, props, onFailure, standIn }: LateViewProps<Props> & { standIn?: ReactNode }) {
  const { t } = useI18n()
  const late = moduleOf(load)
  const View = useLateModule(late)
  const [failed, setFailed] = useState<object | null>(null)
  const hasFailed = failed === late
  const reportFailure = useEffectEvent(() => {
    if (onFailure) return onFailure()
    setFailed(late)
    callOffKeysAhead()
  })

  useEffect(() => {
    if (View || hasFailed) return
    let isCurrent = true
    void late.load().then((loaded) => !loaded && isCurrent && reportFailure())
    return () => {
      isCurrent = false
    }
  }, [late, View, hasFailed])

  if (View) return createElement(View, props)
  return hasFailed ? <LoadFailure title={t('layout.view.loadFailed')} onTryAgain={() => setFailed(null)} /> : standIn
}

type LateDialogProps<Props> = Required<LateViewProps<Props>> & {
  /** For one that stays on the page while it is closed. */
  isOpen?: boolean
}

/**
 * A dialog that can't be fetched says so in a toast. `onFailure` takes it off the page, so that the next opening tries again.
 * What is typed meanwhile waits for it.
 */
export function LateDialog<Props extends object>({ load, props, onFailure, isOpen = true }: LateDialogProps<Props>) {
  const { t } = useI18n()
  const isFetched = useLateModule(moduleOf(load)) !== null
  const isOpening = isOpen && !isFetched
  useKeysAhead(isOpening, onFailure)
  const giveUp = () => {
    onFailure()
    toast.error(t('layout.view.loadFailed'))
  }
  return (
    <>
      <LateView load={load} props={props} onFailure={giveUp} />
      {isOpening && <Opening />}
    </>
  )
}

/** Shows only when it takes long (widgets.css). */
function Opening() {
  const { t } = useI18n()
  return (
    <div
      role="status"
      className="mv-opening mv-after-a-while fixed inset-x-0 top-[min(12vh,7rem)] z-50 mx-auto flex w-fit items-center gap-2 rounded-lg"
    >
      <Spinner />
      {t('layout.view.opening')}
    </div>
  )
}

/** For `onFailure`, where nobody has to be told. */
export const leaveOut = () => {}

/**
 * A view that is fetched once the start is over, or sooner when it is drawn. It is left out while it can't be fetched.
 * `isInFirstPicture`: being drawn is no reason to hurry, or its file would hold up the start. It comes first after that.
 */
export function lateView<Props extends object>(load: LoadView<Props>, { isInFirstPicture = false } = {}) {
  const late = lateModule(load, { isUrgent: isInFirstPicture })
  modules.set(load, late)
  const View = isInFirstPicture
    ? (props: Props) => <WhenFetched late={late} props={props} />
    : (props: Props) => <LateView load={load} props={props} onFailure={leaveOut} />
  return Object.assign(View, { load: late.load })
}

function WhenFetched<Props extends object>({ late, props }: { late: LateModule<ComponentType<Props>>; props: Props }) {
  const View = useLateModule(late)
  return View && createElement(View, props)
}
