/*
 * Centres a level-one heading over one muted paragraph, so children has to be content that fits
 * inside a p.
 */
import type { ReactNode } from 'react'

export function BootHeading({ title, children }: { title: string; children: ReactNode }) {
  return (
    <header className="flex flex-col gap-2 text-center">
      <h1 className="text-[1.25rem] leading-7 font-semibold text-balance">{title}</h1>
      <p className="text-ui text-pretty text-muted-foreground">{children}</p>
    </header>
  )
}
