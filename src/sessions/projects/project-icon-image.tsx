/*
 * Draws a project's image and shows the fallback while there is no URL or after the browser failed
 * to draw it. The hook builds a cache key, starts the load in an effect and reads the shared cache
 * while rendering; its own state is there to bring about the next render. The component keeps one
 * more piece of state, the image that broke.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { getRuntimeKey } from '../../runtime/endpoint'
import { getLoadedProjectIcon, loadProjectIcon } from './project-icon-cache'
import type { ProjectRecord } from './project-records'

type IconProject = Pick<ProjectRecord, 'id' | 'iconImage'>

/** An icon of one colour is drawn in the theme's own. */
export type ProjectIconOptions = { themeVariant?: 'light' | 'dark'; iconColor?: string }

/** The address of the project's image; null while it loads, and when there is none. */
function useProjectIconUrl(project: IconProject, { themeVariant, iconColor }: ProjectIconOptions = {}): string | null {
  const { id } = project
  const version = project.iconImage?.updatedAt
  // A part that isn't set becomes null in the JSON array, so the others keep their places.
  const cacheKey = JSON.stringify([getRuntimeKey(), id, version, themeVariant, iconColor])
  const [loaded, setLoaded] = useState<{ cacheKey: string; url: string | null } | null>(null)
  useEffect(() => {
    if (version === undefined || getLoadedProjectIcon(cacheKey)) return
    let isWanted = true
    const query = {
      v: String(version),
      ...(themeVariant && { theme: themeVariant }),
      ...(iconColor && { color: iconColor }),
    }
    void loadProjectIcon({ cacheKey, projectId: id, query }).then((url) => {
      if (isWanted) setLoaded({ cacheKey, url })
    })
    return () => {
      // The load itself goes on and fills the cache; just this outdated answer is ignored.
      isWanted = false
    }
  }, [cacheKey, id, version, themeVariant, iconColor])
  if (version === undefined) return null
  // The state carries its key, so that after a change of theme or version the former picture isn't
  // taken for the new one.
  return getLoadedProjectIcon(cacheKey) ?? (loaded?.cacheKey === cacheKey ? loaded.url : null)
}

type ProjectIconImageProps = {
  project: IconProject
  options?: ProjectIconOptions
  className?: string
  alt?: string
  draggable?: boolean
  /** Shown as long as there is no image. */
  fallback?: ReactNode
  onError?: () => void
}

export function ProjectIconImage(props: ProjectIconImageProps) {
  const { project, options, className, alt = '', draggable = false, fallback = null, onError } = props
  const url = useProjectIconUrl(project, options)
  // Tied to URL and version, the mark of a broken image lapses by itself when either changes.
  const image = JSON.stringify([project.id, url, project.iconImage?.updatedAt])
  const [brokenImage, setBrokenImage] = useState<string | null>(null)
  if (!url || brokenImage === image) return fallback
  const reportBroken = () => {
    setBrokenImage(image)
    onError?.()
  }
  return <img src={url} alt={alt} className={className} draggable={draggable} onError={reportBroken} />
}
