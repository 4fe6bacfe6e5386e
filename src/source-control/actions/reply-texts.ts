import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** What is being written to a host, by what it answers. It outlives the view: who looks elsewhere meanwhile goes on writing. */
const useReplyTexts = create<Readonly<Record<string, string>>>()(() => ({}))

export const useReplyText = (key: string): string => useReplyTexts((texts) => texts[key]) ?? ''

export function setReplyText(key: string, text: string): void {
  useReplyTexts.setState(({ [key]: _former, ...others }) => (text ? { ...others, [key]: text } : others), true)
}

/** What was written on since stays. */
export function endReply(key: string, sent: string): void {
  if (useReplyTexts.getState()[key] === sent) setReplyText(key, '')
}

registerRuntimeReset('change-request-context', () => useReplyTexts.setState({}, true))
