/** Several that become one. */
export function FusionIcon({ className = 'size-4 shrink-0' }: { className?: string }) {
  // The legs end at y 18 over x 4, 12 and 20, just above the circles, so the path and the list of
  // x values must change together.
  return (
    <svg
      aria-hidden="true"
      viewBox="0 0 24 24"
      className={className}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.65}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      <path d="M8 7l4-4 4 4M12 3v9M12 12c0 3-8 2-8 6M12 12c0 3 8 2 8 6M12 12v6" />
      {[4, 12, 20].map((x) => (
        <circle key={x} cx={x} cy={20} r={1.75} />
      ))}
    </svg>
  )
}
