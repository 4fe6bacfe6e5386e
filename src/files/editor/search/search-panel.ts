/*
 * Builds the panel for finding and replacing, and ties its fields to the search query in the
 * editor's state. A field or toggle doesn't change the panel's own `query`: `commit` dispatches a
 * new one, and `update` reads it back from the state, shows it and starts the count. A query that
 * is set elsewhere takes the same way, so the panel follows it too. `mount` and `destroy` belong
 * together: what one adds to the scroll position and listens for, the other takes back.
 */
import { closeSearchPanel, getSearchQuery, replaceAll, replaceNext, SearchQuery, selectMatches, setSearchQuery } from '@codemirror/search'
import { type Command, type EditorView, type Panel, runScopeHandlers, type ViewUpdate } from '@codemirror/view'
import { closeOnBackWhileShown } from '../../../ui/dialogs/use-close-on-back'
import { isImeComposing } from '../../../ui/ime-composing'
import { keepFocusInside } from '../../../ui/field-box'
import { findNextMatch, findPreviousMatch, showFirstMatch } from './find-match'
import { countMatches } from './match-counter'
import { createElement, createField, createIconButton, createTextButton, createToggle } from './panel-elements'

/** In milliseconds. Counting reads the whole text, which typing in it must not wait for. */
const countingDelay = 80

/**
 * Finds and replaces in an editor. These are plain elements, because the field has to be there when the key that opens it has been
 * handled: what is typed next would go into the text.
 */
export function createSearchPanel(view: EditorView): Panel {
  let query = getSearchQuery(view.state)
  let timer: ReturnType<typeof setTimeout> | undefined

  const searchField = createField('codeEditor.search.find')
  // The search library looks for this attribute to find the field that it focuses and selects.
  searchField.setAttribute('main-field', 'true')
  const replaceField = createField('codeEditor.search.replaceWith')
  replaceField.setAttribute('data-replace-field', '')
  const counter = document.createElement('span')
  counter.setAttribute('aria-live', 'polite')
  counter.className = 'mv-search-count'
  const options = {
    caseSensitive: createToggle('Aa', 'codeEditor.search.matchCase'),
    wholeWord: createToggle('ab', 'codeEditor.search.wholeWord'),
    regexp: createToggle('.*', 'codeEditor.search.regularExpression'),
  }
  // Makes a listener of a command. Whether the command did anything is of no interest here.
  const run = (command: Command) => () => void command(view)
  const selectAll = () => {
    selectMatches(view)
    // What is typed next takes the place of all of them.
    view.focus()
  }
  const findBox = createElement('div', 'mv-search-field', [searchField, counter, ...Object.values(options)])
  const findRow = createElement('div', 'mv-search-row', [
    findBox,
    createIconButton('arrow-up-s', 'codeEditor.search.previous', run(findPreviousMatch)),
    createIconButton('arrow-down-s', 'codeEditor.search.next', run(findNextMatch)),
    createIconButton('list-check-2', 'codeEditor.search.selectAll', selectAll),
    createIconButton('close', 'codeEditor.search.close', run(closeSearchPanel)),
  ])
  const replaceRow = createElement('div', 'mv-search-row', [
    createElement('div', 'mv-search-field', [replaceField]),
    createTextButton('codeEditor.search.replace', run(replaceNext)),
    createTextButton('codeEditor.search.replaceAll', run(replaceAll)),
  ])
  const dom = createElement('div', 'mv-search-panel', [findRow, replaceRow])
  dom.setAttribute('role', 'search')

  function showQuery(): void {
    // Written only where they differ: after a commit from the field itself it already has this
    // text, and is left alone while somebody types.
    if (searchField.value !== query.search) searchField.value = query.search
    if (replaceField.value !== query.replace) replaceField.value = query.replace
    for (const [name, toggle] of Object.entries(options)) toggle.setAttribute('aria-pressed', String(query[name as keyof typeof options]))
    // An empty query isn't valid either, but an empty field is no mistake.
    searchField.setAttribute('aria-invalid', String(query.search !== '' && !query.valid))
  }

  function commit(changed: Partial<SearchQuery> = {}): void {
    const { caseSensitive, wholeWord, regexp, literal } = query
    // The texts come from the fields, the options from the last query, and `changed` goes last so
    // that it wins. A click on `Aa` passes only `caseSensitive: true`, and all else stays.
    const spec = { caseSensitive, wholeWord, regexp, literal, search: searchField.value, replace: replaceField.value, ...changed }
    const next = new SearchQuery(spec)
    if (!next.eq(query)) view.dispatch({ effects: setSearchQuery.of(next) })
  }

  // Each call puts the count off again, so quick typing leads to one count after the last key.
  // State and query are read when the time is up, not when the call is made.
  function count(): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      const matches = countMatches(view.state, query)
      // The third of twelve matches reads `3/12`. Without a match the counter is empty and the box
      // is marked; where the count is null it is empty too, but nothing is marked.
      counter.textContent = matches?.total ? `${matches.current}/${matches.total}` : ''
      findBox.toggleAttribute('data-without-match', matches?.total === 0)
    }, countingDelay)
  }

  searchField.addEventListener('input', () => {
    // Has to come first: the dispatch is done when it returns, and `showFirstMatch` reads the
    // query from the state.
    commit()
    showFirstMatch(view)
  })
  replaceField.addEventListener('input', () => commit())
  for (const [name, toggle] of Object.entries(options)) {
    toggle.addEventListener('click', () => commit({ [name]: !query[name as keyof typeof options] }))
  }
  dom.addEventListener('mousedown', keepFocusInside)
  dom.addEventListener('keydown', (event) => {
    // While an input method is writing, Enter and Tab belong to it.
    if (isImeComposing(event)) return
    const isEnter = event.key === 'Enter' && (event.target === searchField || event.target === replaceField)
    // Whoever replaces types both texts, one after the other. The way back leads over the buttons.
    const leadsOn = event.key === 'Tab' && !event.shiftKey && event.target === searchField && !replaceRow.hidden
    // Enter counts only in the two fields, so on a button it still presses that button. Shift
    // turns the direction in the search field and means nothing in the other. A key that nobody
    // here handles returns early and keeps its usual effect, such as writing a letter.
    if (isEnter) run(event.target === replaceField ? replaceNext : event.shiftKey ? findPreviousMatch : findNextMatch)()
    else if (leadsOn) focusReplaceField(view)
    else if (!runScopeHandlers(view, event, 'search-panel')) return
    event.preventDefault()
    event.stopPropagation()
  })
  // Does nothing until `mount` puts the real one in its place.
  let leaveOverlays = () => {}
  const showEditability = () => (replaceRow.hidden = view.state.readOnly)

  showQuery()
  showEditability()
  return {
    dom,
    top: true,
    mount() {
      searchField.select()
      // Only now is the panel in the document and has a height.
      moveText(view, dom.offsetHeight)
      count()
      leaveOverlays = closeOnBackWhileShown(dom, run(closeSearchPanel))
    },
    update({ state, docChanged, selectionSet, transactions }: ViewUpdate) {
      const isNewQuery = transactions.some(({ effects }) => effects.some((effect) => effect.is(setSearchQuery)))
      if (isNewQuery) {
        query = getSearchQuery(state)
        showQuery()
      }
      // A moved cursor changes which match is the current one, even when the total stays.
      if (isNewQuery || docChanged || selectionSet) count()
      showEditability()
    },
    destroy() {
      // A count that is still due would otherwise run for a panel that is gone.
      clearTimeout(timer)
      leaveOverlays()
      // Measured anew, because the row for replacing may have been shown or hidden since `mount`.
      moveText(view, -dom.offsetHeight)
    },
  }
}

/**
 * Finds the field by its attribute, since a caller has only the view. Answers false when there is
 * no such field, as a command does that had nothing to do.
 */
export function focusReplaceField({ dom }: EditorView): boolean {
  const field = dom.querySelector<HTMLInputElement>('[data-replace-field]')
  field?.focus()
  field?.select()
  return field !== null
}

/** The text stays where it is on the screen while the panel comes and goes above it. */
function moveText({ scrollDOM }: EditorView, height: number): void {
  // From 300, a panel 70 high leads to 370, and back to 300 when it goes. At 0 nothing is added,
  // so the first line stays in sight below the panel.
  if (scrollDOM.scrollTop > 0) scrollDOM.scrollTop += height
}
