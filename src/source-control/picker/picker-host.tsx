import { LateDialog } from '../../ui/late-view'
import { closePicker, usePickerTarget } from './open-picker'

const dialogs = {
  repository: () => import('./picker-dialog').then((module) => module.PickerDialog),
  linear: () => import('../linear/linear-picker').then((module) => module.LinearPicker),
}

/** Opens the list of issues and pull requests, whichever composer asks for it. */
export function PickerHost() {
  const { target, source } = usePickerTarget()
  return target && <LateDialog key={source} load={dialogs[source]} props={{ target }} onFailure={closePicker} />
}
