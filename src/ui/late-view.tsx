import type { ComponentType } from 'react'
import { lateModule, useLateModule } from './late-module'

/** A view that the first screen seldom has. Drawn before its file has arrived, it fetches that at once and is empty till then. */
export function lateView<Props extends object>(importView: () => Promise<ComponentType<Props>>) {
  const late = lateModule(importView)
  function LateView(props: Props) {
    const View = useLateModule(late, true)
    return View && <View {...props} />
  }
  return Object.assign(LateView, { load: late.load })
}
