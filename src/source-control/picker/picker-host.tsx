import { LateDialog } from '../../ui/late-view'
import { closePicker, usePickerTarget } from './open-picker'

const loadDialog = () => import('./picker-dialog').then((module) => module.PickerDialog)

/** Opens the list of issues and pull requests, whichever composer asks for it. */
export function PickerHost() {
  const target = usePickerTarget((state) => state.target)
  return target && <LateDialog load={loadDialog} props={{ target }} onFailure={closePicker} />
}
