import { useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { findFirst } from '../lib/find-first'
import { estimateHeight } from './files/file-diff'
import { useFileHeaderHeight } from './files/file-section'
import type { ReviewFile } from './files/review-files'

/** Of more files only those around the screen are drawn, and those that somebody has opened there. */
const mostDrawn = 200
/** In pixels around the screen: where files are missing there, all are drawn up to the second distance. */
const [nearby, farAway] = [2_000, 4_000]

/** A file, or the room that others take up: `index` is the first of them. */
export type DrawnFile = { index: number; file: ReviewFile } | { index: number; height: number }

type Drawn = { first: number; last: number; kept: ReadonlySet<string> }

/** `wanted` are the places of files that somebody is led to. */
export function useFilesInSight(
  scroller: RefObject<HTMLElement | null>,
  files: readonly ReviewFile[],
  isOpen: (path: string) => boolean,
  wanted: readonly number[],
): readonly DrawnFile[] {
  const [drawn, setDrawn] = useState<Drawn>(() => {
    const first = Math.max(0, ...wanted) - mostDrawn / 2
    return { first, last: first + mostDrawn, kept: new Set() }
  })
  const headerHeight = useFileHeaderHeight()
  const heightOf = (file: ReviewFile) => headerHeight + (isOpen(file.path) ? estimateHeight(file) : 0)
  const isDrawn = (index: number) => {
    return (
      files.length <= mostDrawn ||
      (index >= drawn.first && index < drawn.last) ||
      wanted.includes(index) ||
      drawn.kept.has(files[index]!.path)
    )
  }
  const parts: DrawnFile[] = []
  for (const [index, file] of files.entries()) {
    const last = parts.at(-1)
    if (isDrawn(index)) parts.push({ index, file })
    else if (last && 'height' in last) last.height += heightOf(file)
    else parts.push({ index, height: heightOf(file) })
  }

  const look = () => {
    const area = scroller.current
    if (!area || area.clientHeight === 0 || files.length <= mostDrawn) return
    const elements = area.firstElementChild!.children
    const view = area.getBoundingClientRect()
    /** The place of the file that lies there. */
    const findFile = (top: number) => {
      const place = findFirst(elements, (element) => element.getBoundingClientRect().bottom > top)
      const part = parts[place]
      if (!part) return files.length
      let { index } = part
      if ('height' in part)
        for (let bottom = elements[place]!.getBoundingClientRect().top; (bottom += heightOf(files[index]!)) <= top;) index += 1
      return index
    }
    if (findFile(view.top - nearby) >= drawn.first && findFile(view.bottom + nearby) <= drawn.last) return
    const focused = document.activeElement?.closest<HTMLElement>('[data-review-file]')?.dataset.reviewFile
    const kept = files.filter(({ path }, index) => isDrawn(index) && (isOpen(path) || path === focused)).map(({ path }) => path)
    setDrawn({ first: findFile(view.top - farAway), last: findFile(view.bottom + farAway) + 1, kept: new Set(kept) })
  }
  const latestLook = useRef(look)
  useLayoutEffect(() => {
    latestLook.current = look
  })
  useEffect(() => {
    const area = scroller.current!
    const lookAgain = () => latestLook.current()
    area.addEventListener('scroll', lookAgain, { passive: true })
    const resizes = new ResizeObserver(lookAgain)
    for (const element of [area, area.firstElementChild!]) resizes.observe(element)
    return () => {
      area.removeEventListener('scroll', lookAgain)
      resizes.disconnect()
    }
  }, [scroller])
  return parts
}
