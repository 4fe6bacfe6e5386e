import { decodeAddress } from '../../lib/decode-address'
import type { FilePart, MessageRecord, PartRecord, TextPart } from '../../runtime/opencode/records'
import { isReferencePayload, readContextPayload, type ReferencePayload } from '../context/context-payload'

/** A text or a thought with nothing to read. */
export function isHiddenPart(part: PartRecord): boolean {
  return (part.type === 'text' || part.type === 'reasoning') && !/\S/.test(part.text) && !readContextPayload(part)
}

/** The parts as they are shown: of a prompt, linked issues as attachments, and no file that a comment already stands for. */
export function normalizeMessagePartsForDisplay(parts: readonly PartRecord[], role: MessageRecord['role']): readonly PartRecord[] {
  if (role !== 'user') return parts
  const commented = codeCommentFileUrls(parts)
  return parts
    .filter((part) => !isHiddenPart(part) && !(part.type === 'file' && commented.has(part.url)))
    .map((part) => (part.type === 'text' && linkedReferenceFilePart(part)) || part)
}

export type AgentMention = { name: string; token: string }

/** The agent that a prompt was addressed to, and the words that named it. */
export function findAgentMention(parts: readonly PartRecord[]): AgentMention | undefined {
  const part = parts.find((candidate) => candidate.type === 'agent')
  return part && { name: part.name, token: part.source?.value || `@${part.name}` }
}

/** The addresses of attached lines that a comment of the same prompt is about. */
function codeCommentFileUrls(parts: readonly PartRecord[]): Set<string> {
  const comments = parts.map((part) => readContextPayload(part)).filter((payload) => payload?.kind === 'code-comment')
  const isCommented = (url: string) => {
    const [, start, end] = /[?&]start=(\d+)&end=(\d+)/.exec(url) ?? []
    if (!start) return false
    const path = fileUrlPath(url)
    return comments.some(({ fileLabel, startLine, endLine }) => {
      const label = fileLabel.replaceAll('\\', '/')
      return startLine === Number(start) && endLine === Number(end) && (path === label || path.endsWith(`/${label}`))
    })
  }
  return new Set(comments.length === 0 ? [] : parts.flatMap((part) => (part.type === 'file' && isCommented(part.url) ? part.url : [])))
}

/** The path that a file: address names, with forward slashes. */
export function fileUrlPath(url: string): string {
  return decodeAddress(url.replace(/^file:\/\/|\?.*$/gs, '')).replaceAll('\\', '/')
}

function linkedReferenceFilePart(part: TextPart): FilePart | null {
  const payload = readContextPayload(part)
  if (!payload || !isReferencePayload(payload)) return null
  const [kind, name] = describeReference(payload)
  const { id, sessionID, messageID } = part
  const mime = `application/vnd.${kind}-link`
  const extensionId = 'providerId' in payload ? payload.providerId : undefined
  return { id, sessionID, messageID, type: 'file', mime, filename: `${name}: ${payload.title}`, url: payload.url, extensionId }
}

function describeReference(payload: ReferencePayload): [kind: string, name: string] {
  switch (payload.kind) {
    case 'repository-issue':
      return [payload.provider === 'gitlab' ? 'morvalen.gitlab-issue' : 'github.issue', `Issue #${payload.number}`]
    case 'change-request':
      return ['github.pull-request', `${payload.provider === 'gitlab' ? 'MR !' : 'PR #'}${payload.number}`]
    case 'linear-issue':
      return ['morvalen.linear-issue', payload.identifier]
    case 'guest-issue':
      return ['morvalen.guest-issue', payload.id]
    case 'guest-pr':
      return ['morvalen.guest-pr', `PR ${payload.id}`]
  }
}
