/** For those who go from heading to heading. Without text, so that nothing of it is copied along. */
export function MessageHeading({ label }: { label: string }) {
  return <h2 aria-label={label} className="sr-only" />
}
