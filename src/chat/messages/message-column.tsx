import type { ReactNode } from 'react'

/** A row of the transcript, as wide as its text. `className` replaces the space below it. */
export function MessageColumnWrapper({ children, className = 'pb-2' }: { children: ReactNode; className?: string }) {
  return (
    <div className={`w-full ${className}`}>
      <div className="chat-message-column">{children}</div>
    </div>
  )
}
