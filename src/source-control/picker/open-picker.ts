/*
 * Holds which chat a picker is open for and where its items come from. Opening sets both together;
 * closing clears only the target, so a source means something only beside a target.
 */
import { create } from 'zustand'
import type { AttachTarget } from '../../shell/chat/attachables'

type PickerState = {
  /** The chat that something is being picked for. */
  target: AttachTarget | null
  source: 'repository' | 'linear'
}

export const usePickerTarget = create<PickerState>()(() => ({ target: null, source: 'repository' }))

export const openPicker = (target: AttachTarget, source: PickerState['source'] = 'repository') =>
  usePickerTarget.setState({ target, source })
export const closePicker = () => usePickerTarget.setState({ target: null })
