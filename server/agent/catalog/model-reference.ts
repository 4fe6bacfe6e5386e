import type { ModelRef } from '@opencode/client'

/** Reads "provider/model" or "provider/model#variant". Nothing for any other text. */
export function parseModelReference(text: string | undefined): ModelRef | undefined {
  const match = /^([^/#]+)\/([^#]+)(?:#([^#]+))?$/.exec(text?.trim() ?? '')
  return match ? { providerID: match[1]!, id: match[2]!, ...(match[3] ? { variant: match[3] } : {}) } : undefined
}
