type Form = { title: string; fields: readonly { title?: string }[]; metadata?: Readonly<Record<string, unknown>> }

/** What a form asks, in one line. The title of the agent's questions is only a word or two above them. */
export function questionOfForm({ title, fields, metadata }: Form): string {
  return (metadata?.kind === 'question' && fields[0]?.title) || title.trim()
}
