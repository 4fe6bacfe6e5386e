import { create } from 'zustand'
import type { AttachTarget } from '../../shell/chat/attachables'

/** The chat that something is being picked for. */
export const usePickerTarget = create<{ target: AttachTarget | null }>()(() => ({ target: null }))

export const openPicker = (target: AttachTarget) => usePickerTarget.setState({ target })
export const closePicker = () => usePickerTarget.setState({ target: null })
