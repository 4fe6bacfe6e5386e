import { renderMermaidASCII, renderMermaidSVG, type RenderOptions } from 'beautiful-mermaid'
import { restoreBrackets, tidyDiagramSource } from './diagram-source'

export type DiagramRequest = { source: string; colors: RenderOptions; asText: boolean }

/** The source as it was understood, its drawing, and the same as text where that was asked for. */
export type LaidOutDiagram = { source: string; svg: string; text?: string }

// The layout engine takes a worker without a document for one of its own, and the library writes to `self` when it starts the engine.
Object.defineProperties(self, { document: { value: {} }, self: { value: self, writable: true } })

function layOut({ source, colors, asText }: DiagramRequest): LaidOutDiagram | null {
  try {
    const tidy = tidyDiagramSource(source)
    return {
      source: restoreBrackets(tidy),
      svg: restoreBrackets(renderMermaidSVG(tidy, { ...colors, font: 'Inter' })),
      ...(asText && { text: restoreBrackets(renderMermaidASCII(tidy, { colorMode: 'none' })) }),
    }
  } catch {
    return null
  }
}

self.onmessage = ({ data }: MessageEvent<DiagramRequest>) => self.postMessage(layOut(data))
// The time for a diagram begins when all of this is loaded.
self.postMessage('ready')
