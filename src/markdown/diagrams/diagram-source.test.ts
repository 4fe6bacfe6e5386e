/*
 * Runs flowcharts and a sequence diagram through tidying, the real drawing library and bracket
 * restoring, then compares the complete label list, so a dropped or an extra label fails.
 */
import { renderMermaidSVG } from 'beautiful-mermaid'
import { expect, test } from 'vitest'
import { restoreBrackets, tidyDiagramSource } from './diagram-source'

/** The labels in the drawing, in order. */
function drawnLabels(source: string): string[] {
  const svg = restoreBrackets(renderMermaidSVG(tidyDiagramSource(source)))
  // Sorting by code unit frees the expected lists from drawing order but puts capitals first: `A`,
  // `B`, `End`, `one`. Tags inside a label go, while entities stay escaped, hence `a--&gt;b` for
  // `a-->b`.
  return Array.from(svg.matchAll(/<text[^>]*>(.*?)<\/text>/gs), ([, label = '']) => label.replace(/<[^>]*>/g, '')).toSorted()
}

test.each([
  ['arrows without spaces, statements with semicolons', 'graph TD;\n  A-->B;\n  B-->C; B-->D', ['A', 'B', 'C', 'D']],
  ['no direction', 'flowchart\n A --> B', ['A', 'B']],
  ['a title before and a link behind', '---\ntitle: Way\n---\nflowchart LR\n A --> B\n click A "https://example.com"', ['A', 'B']],
  ['brackets in quotes', 'flowchart LR\n A("Upload (again)") --> B["`a [b] | c`"]', ['Upload (again)', 'a [b] | c']],
  ['words on long lines', 'flowchart LR\n A --> |one| B\n B -- two ----> C[End]\n C -.->|x; y| A', ['A', 'B', 'End', 'one', 'two', 'x; y']],
  ['arrows in labels', 'flowchart LR\n A[a-->b] --> B{c==d}', ['a--&gt;b', 'c==d']],
  ['another kind of diagram', 'sequenceDiagram\n A->>B: upload(file); wait', ['A', 'B', 'upload(file); wait']],
])('draws %s', (_name, source, labels) => {
  expect(drawnLabels(source)).toEqual(labels)
})
