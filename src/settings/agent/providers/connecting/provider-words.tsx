/**
 * Draws a framed alert in error or warning colours: a title and, unless words is null, undefined
 * or empty, a second paragraph whose text direction is isolated from the rest.
 */
type ProviderWordsProps = { id?: string; tone: 'error' | 'warning'; title: string; words?: string | null }

/** What went wrong, and what the provider itself says of it. */
export function ProviderWords({ id, tone, title, words }: ProviderWordsProps) {
  const frame = tone === 'error' ? 'border-error-border bg-error-background' : 'border-warning-border bg-warning-background'
  return (
    <div id={id} role="alert" className={`flex flex-col gap-0.5 rounded-md border px-3 py-2 text-ui wrap-anywhere ${frame}`}>
      <p className="font-medium">{title}</p>
      {words && (
        <p className="text-muted-foreground">
          <bdi>{words}</bdi>
        </p>
      )}
    </div>
  )
}
