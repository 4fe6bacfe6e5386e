// Mentions inside a text are links to addresses that exist nowhere else: the views show them as chips.

const skillPrefix = '#morvalen-skill:'
const agentPrefix = '#morvalen-agent:'
const attachmentPrefix = '#morvalen-attachment:'

export type AttachmentMention = {
  /** The symbol of the file type's icon, without "#". */
  iconId: string
  filename: string
}

export function skillMentionHref(name: string): string {
  return skillPrefix + encodeURIComponent(name)
}

export function agentMentionHref(name: string): string {
  return agentPrefix + encodeURIComponent(name)
}

export function attachmentMentionHref({ iconId, filename }: AttachmentMention): string {
  return `${attachmentPrefix}${encodeStrictly(iconId)}:${encodeStrictly(filename)}`
}

export function parseSkillMentionHref(href: string | null | undefined): string | null {
  return decodeAfter(skillPrefix, href)
}

export function parseAgentMentionHref(href: string | null | undefined): string | null {
  return decodeAfter(agentPrefix, href)
}

export function parseAttachmentMentionHref(href: string | null | undefined): AttachmentMention | null {
  const [, iconPart, namePart] = /^([^:]+):(.+)$/s.exec(textAfter(attachmentPrefix, href) ?? '') ?? []
  const iconId = decode(iconPart)
  const filename = decode(namePart)
  return iconId && filename ? { iconId, filename } : null
}

/** What OpenCode's own documentation says about its agents. */
export function agentDocsHref(name: string): string {
  return `https://opencode.ai/docs/agents#${encodeURIComponent(name)}`
}

/** Brackets and quotes would end a link in markdown. */
function encodeStrictly(text: string): string {
  return encodeURIComponent(text).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`)
}

function textAfter(prefix: string, href: string | null | undefined): string | null {
  return href?.startsWith(prefix) ? href.slice(prefix.length) : null
}

function decodeAfter(prefix: string, href: string | null | undefined): string | null {
  const encoded = textAfter(prefix, href)
  return encoded === null ? null : decode(encoded)
}

function decode(encoded: string | undefined): string | null {
  if (encoded === undefined) return null
  try {
    return decodeURIComponent(encoded)
  } catch {
    return null
  }
}
