import type { ComponentType } from 'react'

/**
 * What one file of this folder shows. A section's `render` is drawn as a component of its own, so it may use hooks.
 * The browser tests open every page in every theme: what stands here is also what they check.
 */
export type GalleryPage = {
  title: string
  sections: { title: string; render: ComponentType }[]
}
