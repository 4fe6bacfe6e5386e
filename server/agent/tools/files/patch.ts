/*
 * Turns the text of a patch into planned changes and hands them to `carryOut`, which asks for
 * permission and writes. The text is first cut into sections, one for each file header, and each
 * section is then checked against the disk and worked out to the full new text of its file. An
 * update is cut once more into blocks, which are found by their old lines because a patch has no
 * line numbers. Planning writes nothing, so a section that fails leaves all files as they were.
 */
import { ToolFailure, type Tool } from '../tool'
import { writableInProject } from './project-path'
import { carryOut, readText, type PlannedChange } from './write-files'

// A patch names its files and shows changed places with a few lines around them, without line numbers:
//
//   *** Begin Patch
//   *** Update File: src/a.ts
//   *** Move to: src/b.ts
//   @@ function greet
//    kept line
//   -removed line
//   +added line
//   *** Add File: src/new.ts
//   +its lines
//   *** Delete File: src/old.ts
//   *** End Patch

type Section = { kind: 'Add' | 'Update' | 'Delete'; path: string; moveTo?: string; lines: string[] }

export const patch: Tool<{ patchText: string }> = async (input, call) => {
  const changes: PlannedChange[] = []
  for (const section of parsePatch(input.patchText)) changes.push(await plan(section, call.directory))
  // Both ends of a move count. Each section is planned from the disk as it was before the patch,
  // so two plans for one file would not know of each other and the later would overwrite the
  // earlier.
  const touched = changes.flatMap(({ place, movedTo }) => (movedTo ? [place.absolute, movedTo.absolute] : [place.absolute]))
  if (new Set(touched).size < touched.length) throw new ToolFailure('The patch names a file twice.', 'patch.invalid')
  return carryOut(changes, call)
}

function parsePatch(text: string): Section[] {
  const lines = text.trim().split(/\r?\n/)
  // `shift` and `pop` also take the two markers out, so that only the lines between them are left
  // for the loop.
  if (lines.shift() !== '*** Begin Patch' || lines.pop() !== '*** End Patch') {
    throw new ToolFailure('A patch begins with "*** Begin Patch" and ends with "*** End Patch".', 'patch.invalid')
  }
  const sections: Section[] = []
  for (const line of lines) {
    const header = /^\*\*\* (Add|Update|Delete) File: (.+)$/.exec(line)
    const current = sections.at(-1)
    // Only a line that starts with the stars is a header: "+*** Add File: x" stays content of the
    // current section.
    if (header) sections.push({ kind: header[1] as Section['kind'], path: header[2]!.trim(), lines: [] })
    else if (!current) throw new ToolFailure(`The patch has a line before its first file: ${line}`, 'patch.invalid')
    else if (line.startsWith('*** Move to: ') && current.kind === 'Update') current.moveTo = line.slice('*** Move to: '.length).trim()
    else current.lines.push(line)
  }
  if (sections.length === 0) throw new ToolFailure('The patch names no file.', 'patch.invalid')
  return sections
}

async function plan({ kind, path, moveTo, lines }: Section, directory: string): Promise<PlannedChange> {
  const place = await writableInProject(directory, path)
  const before = await readText(place)
  if (kind === 'Add') {
    if (before !== null) throw new ToolFailure(`${path} exists already.`, 'patch.conflict')
    if (lines.some((line) => !line.startsWith('+'))) {
      throw new ToolFailure(`Every line of the new file ${path} begins with "+".`, 'patch.invalid')
    }
    // Each line gets its own line break, so "+a" and "+b" become "a\nb\n". A section without lines
    // makes an empty file.
    return { place, before, after: lines.map((line) => `${line.slice(1)}\n`).join('') }
  }
  if (before === null) throw new ToolFailure(`There is no file named ${path}.`, 'file.missing')
  if (kind === 'Delete') return { place, before, after: null }

  const after = applyBlocks(before, lines, path)
  if (moveTo === undefined) return { place, before, after }
  const movedTo = await writableInProject(directory, moveTo)
  if ((await readText(movedTo)) !== null) throw new ToolFailure(`${moveTo} exists already.`, 'patch.conflict')
  return { place, before, after, movedTo }
}

/** Finds each block's old lines below the one before it and puts the new lines in their place. */
function applyBlocks(before: string, patchLines: string[], path: string): string {
  // `parsePatch` has taken "\r" off the patch lines, so the file has to be split at its own line
  // break for the two to compare equal. The same break joins it again.
  const lineBreak = before.includes('\r\n') ? '\r\n' : '\n'
  const lines = before.split(lineBreak)
  let from = 0
  for (const block of splitBlocks(patchLines)) {
    // Kept lines belong to both lists. For " a", "-b", "+x" the old lines are a, b and the new
    // ones a, x.
    const old = block.lines.filter((line) => !line.startsWith('+')).map((line) => line.slice(1))
    const now = block.lines.filter((line) => !line.startsWith('-')).map((line) => line.slice(1))
    if (block.anchor) {
      const anchor = lines.findIndex((line, index) => index >= from && line.includes(block.anchor))
      if (anchor === -1) throw new ToolFailure(`"${block.anchor}" does not occur in ${path}.`, 'patch.conflict')
      // The search goes on at the anchor line itself, not below it, so a block may repeat that
      // line among its own.
      from = anchor
    }
    const at = lines.findIndex((_, index) => index >= from && old.every((line, offset) => lines[index + offset] === line))
    if (at === -1) throw new ToolFailure(`The lines to change do not occur in ${path}.`, 'patch.conflict')
    lines.splice(at, old.length, ...now)
    // Continuing behind the new lines keeps the blocks in order and stops a later one from
    // matching what was just put in. If two lines at index 4 become three, the next search starts
    // at index 7.
    from = at + now.length
  }
  return lines.join(lineBreak)
}

function splitBlocks(lines: string[]): { anchor: string; lines: string[] }[] {
  const blocks: { anchor: string; lines: string[] }[] = []
  for (const line of lines) {
    if (line.startsWith('@@')) blocks.push({ anchor: line.slice(2).trim(), lines: [] })
    else {
      if (blocks.length === 0) blocks.push({ anchor: '', lines: [] })
      // Some writers leave the leading blank out of empty lines.
      blocks.at(-1)!.lines.push(line === '' ? ' ' : line)
    }
  }
  // A "@@" line with nothing under it changes nothing.
  return blocks.filter((block) => block.lines.length > 0)
}
