import { bracketMatching, LanguageDescription } from '@codemirror/language'
import { type Extension, Prec } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { useEffect, useState } from 'react'
import { pathBaseName } from '../../lib/paths'
import { textOf } from '../../lib/editor-text'
import { getLanguageForPath } from '../../lib/languages'
import { createVariableTheme, variableThemeName } from '../../markdown/code/variable-theme'
import { usualStep } from './indentation'
import { lineDirection } from './line-direction'
import { typing } from './typing'
import { workerTokenHighlighting } from './worker-token-highlighting'

/** In characters. A longer text opens without colours, and without anything else that reads all of it at each change. */
export const longestColoredText = 1024 * 1024

/** In characters. Markdown's parser takes minutes for a long line of spaces, such as a file of a stranger may have. */
const longestMarkdownLine = 20_000

function canBeColored(path: string, text: string): boolean {
  if (text.length > longestColoredText) return false
  if (getLanguageForPath(path) !== 'markdown') return true
  for (let start = 0; text.length - start > longestMarkdownLine;) {
    const end = text.indexOf('\n', start)
    if (end < 0 || end - start > longestMarkdownLine) return false
    start = end + 1
  }
  return true
}

const plain: Extension = []
/** By file name, because an editor starts anew with another extension. */
const loaded = new Map<string, Extension>()

/** What an editor needs to know of the language that a file is written in. Plain until it is there. */
export function useFileLanguage(path: string, text: string): Extension {
  const name = pathBaseName(path)
  const isWanted = canBeColored(path, text)
  const [, setArrived] = useState('')
  useEffect(() => {
    if (!isWanted || loaded.has(name)) return
    let isCurrent = true
    // Without a network the text only stays without colours.
    loadLanguage(name).then(
      (extension) => {
        loaded.set(name, extension)
        if (isCurrent) setArrived(name)
      },
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [name, isWanted])
  return (isWanted && loaded.get(name)) || plain
}

/** Some languages would close a tag by themselves, and leave that behind what is typed in full. */
const nothingButWhatIsTyped = EditorView.inputHandler.of((view, _from, _to, _text, insert) => {
  view.dispatch(insert())
  return true
})

async function loadMarkdownKeys(): Promise<Extension> {
  const [{ insertNewlineContinueMarkupCommand }, { composerTypingAid }] = await Promise.all([
    import('@codemirror/lang-markdown'),
    import('../../kit/editor/typing-aid'),
  ])
  // Enter in an empty item ends the list, in the second one, too.
  const keys = keymap.of([{ key: 'Enter', run: insertNewlineContinueMarkupCommand({ nonTightLists: false }) }])
  // Whoever types the mark of a new item, which came with its line, has it once, as in a message.
  const joinListMarks = EditorView.inputHandler.of((view, from, to, text) => {
    const { state, composing } = view
    const isSecondWord = text === ' ' && !composing && /^\s*\S+ \S+$/.test(state.sliceDoc(state.doc.lineAt(from).from, from))
    const aid = isSecondWord && composerTypingAid(textOf(state), text, from, to)
    if (aid) view.dispatch(state.update({ changes: aid, selection: { anchor: aid.selectionStart }, userEvent: 'input.type' }))
    return Boolean(aid)
  })
  return Prec.high([keys, joinListMarks])
}

/** What an editor needs to know of the language that a file of this name is written in. */
export async function loadLanguage(fileName: string): Promise<Extension> {
  const { languages } = await import('@codemirror/language-data')
  const name = getLanguageForPath(fileName)
  const description =
    LanguageDescription.matchFilename(languages, fileName) ?? (name && LanguageDescription.matchLanguageName(languages, name, false))
  if (description) {
    const prose = description.name === 'Markdown' ? [lineDirection, await loadMarkdownKeys()] : []
    return [usualStep.of(name), nothingButWhatIsTyped, prose, await description.load(), bracketMatching(), typing]
  }
  // The editor's own catalogue is short. What else the chat can colour is coloured by its highlighter.
  if (!name || name === 'text') return lineDirection
  return [
    usualStep.of(name),
    typing,
    workerTokenHighlighting({ language: name, themeName: variableThemeName, theme: createVariableTheme() }),
  ]
}
